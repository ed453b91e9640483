/*
 * Lists the hits of a web search under a heading. The source is reduced to uniform results by
 * parseWebSearchResults, and each becomes a row that WebSearchResultItem makes clickable when its
 * address is a web one. When no result can be read, the raw text is printed instead.
 */
import type { MouseEvent } from "react";
import { asRecord, recordsIn } from "#shared/looseRecords.ts";
import { parseJson, textOf } from "../../chat/runtime/tools/toolArguments.ts";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { openLinkUrl } from "../../markdown/openLinkUrl.ts";
import { ResultListItem } from "./parts/ResultListItem.tsx";
import { Rows } from "./parts/Rows.tsx";
import { CodeText, Waiting } from "./parts/texts.tsx";
import type { ResultViewProps } from "./ResultViewProps.ts";
import { asText } from "./resultValues.ts";

interface WebSearchResult {
  title: string;
  url: string;
  snippet: string;
  favicon?: string;
}

export function WebSearchResultView({ resultContent, resultData, isRunning }: ResultViewProps) {
  const { t } = useTranslation("chat");
  // The text is parsed just when resultData is undefined; a null there is passed on and does not
  // bring the text back in.
  const results = parseWebSearchResults(resultData === undefined ? parseJson(resultContent) : resultData);
  return (
    <>
      <h3 className="font-semibold">{t("tool.search")}</h3>
      {isRunning && !resultContent && <Waiting text="searching" />}
      <Rows items={results}>{(result) => <WebSearchResultItem {...result} />}</Rows>
      {results.length === 0 && <CodeText>{resultContent}</CodeText>}
    </>
  );
}

/**
 * The first field that is neither null nor undefined wins, so a hit without a title goes by its
 * URL and a snippet may come from description or content. Hits whose title is still empty are
 * dropped, since their row would have nothing to show.
 */
function parseWebSearchResults(source: unknown): WebSearchResult[] {
  return recordsIn(asRecord(source).results)
    .map(({ title, url, snippet, description, content, favicon }) => ({
      title: textOf(title ?? url),
      url: textOf(url),
      snippet: textOf(snippet ?? description ?? content),
      favicon: asText(favicon),
    }))
    .filter(({ title }) => title);
}

function WebSearchResultItem({ title, url, snippet, favicon }: WebSearchResult) {
  const icon = favicon ? <img src={favicon} alt="" referrerPolicy="no-referrer" className="size-3.5" /> : undefined;
  const row = <ResultListItem icon={icon} title={title} description={snippet} />;
  // Strangers wrote these addresses: none but a web page is opened.
  if (!/^https?:\/\//i.test(url)) return row;
  // Without preventDefault the renderer would follow href itself; openLinkUrl takes over the
  // opening, and its failure is ignored.
  const open = (event: MouseEvent) => {
    event.preventDefault();
    openLinkUrl(url).catch(() => {});
  };
  return (
    <a href={url} title={url} className="focus-ring block rounded-sm hover:text-primary" onClick={open}>
      {row}
    </a>
  );
}
