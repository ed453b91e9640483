import { asList, asRecord } from "#shared/looseRecords.ts";
import { parseJson, textOf } from "../../chat/runtime/tools/toolArguments.ts";

export interface SearchResultItem {
  title: string;
  description: string;
}

/** Undefined unless the text is a JSON list in which something has a title or a description. */
export function parseSearchResultItems(json: string | null | undefined): SearchResultItem[] | undefined {
  const items = asList(parseJson(json))
    .map((it) => asRecord(it))
    .map((item) => ({
      title: textOf(item.title ?? item.name ?? item.url ?? item.heading),
      description: textOf(item.description ?? item.content ?? item.text ?? item.snippet ?? item.summary),
    }))
    .filter(({ title, description }) => title || description);
  return items.length > 0 ? items : undefined;
}
