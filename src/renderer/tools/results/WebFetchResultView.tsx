/*
 * Shows fetched content as Markdown, preferring the content field of resultData to resultContent,
 * with a waiting note while a running call has no text.
 */
import { asRecord } from "#shared/looseRecords.ts";
import { MarkdownText, Waiting } from "./parts/texts.tsx";
import type { ResultViewProps } from "./ResultViewProps.ts";
import { asText } from "./resultValues.ts";

export function WebFetchResultView({ resultContent, resultData, isRunning }: ResultViewProps) {
  const text = asText(asRecord(resultData).content) ?? resultContent;
  return isRunning && !text ? <Waiting text="fetching" /> : <MarkdownText>{text}</MarkdownText>;
}
