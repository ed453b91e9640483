/*
 * Draws a result as rows when parseSearchResultItems finds items in its text and otherwise prints
 * the text itself; a running call without text shows a waiting note.
 */
import { parseSearchResultItems } from "./parseSearchResultItems.ts";
import { ResultListItem } from "./parts/ResultListItem.tsx";
import { Rows } from "./parts/Rows.tsx";
import { CodeText, Waiting } from "./parts/texts.tsx";
import type { ResultViewProps } from "./ResultViewProps.ts";

export function FallbackResultView({ resultContent, isRunning }: ResultViewProps) {
  if (isRunning && !resultContent) return <Waiting text="running" />;
  const items = parseSearchResultItems(resultContent);
  return items ? (
    <Rows items={items}>{(item) => <ResultListItem {...item} />}</Rows>
  ) : (
    <CodeText>{resultContent}</CodeText>
  );
}
