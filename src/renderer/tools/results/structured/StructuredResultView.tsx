/*
 * Picks a way to draw a normalized tool result from its status and from the kind and form of its
 * data. Failures go straight to the error panel. A table is tried before the other forms, since
 * lists and key-value data may hold records too; what isn't one goes on to a list, to definitions
 * or to a receipt, and data that fits none of these leaves the result's content, shown as code.
 */
import { isPlainObject } from "@korvane/protocol";
import { asRecord, recordsIn } from "#shared/looseRecords.ts";
import type { NormalizedToolResult } from "../../../chat/runtime/tools/normalizeToolResult.ts";
import { Rows } from "../parts/Rows.tsx";
import { Caption, CodeText, EmptyNote, PlainText } from "../parts/texts.tsx";
import { keysOfRows, textsIn } from "../resultValues.ts";
import { type ResultTable, ResultTableView } from "./ResultTableView.tsx";
import { DefinitionList, ResultValueView } from "./ResultValueView.tsx";
import { ToolErrorPanel } from "./ToolErrorPanel.tsx";

const MAX_FIELDS = 12;
const MAX_ITEMS = 50;

/** For a failure, and for a tool without a view of its own: the form of the data decides. */
export function StructuredResultView({ result }: { result: NormalizedToolResult }) {
  if (result.status === "error") return <ToolErrorPanel result={result} />;
  const { summary, content, presentation } = result;
  // Without a presentation both are undefined, no form matches, and the content is shown.
  const { kind, data } = presentation ?? {};
  const table = tableOf(kind, data);
  if (table) return <ResultTableView table={table} summary={summary} />;
  if (kind === "list" && Array.isArray(data)) return <ResultListView items={data} summary={summary} />;
  if (kind === "key-value" && isPlainObject(data)) {
    return (
      <>
        <Caption>{summary}</Caption>
        <DefinitionList entries={Object.entries(data).slice(0, MAX_FIELDS)} depth={0} />
      </>
    );
  }
  // Also reached when the data hasn't the form that its kind promises, such as a "list" that isn't
  // an array.
  if (kind !== "receipt") return <CodeText>{content}</CodeText>;
  return (
    <>
      <PlainText className="font-semibold">{summary}</PlainText>
      <ResultValueView value={data} />
    </>
  );
}

function tableOf(kind: string | undefined, data: unknown): ResultTable | undefined {
  if (kind === "list") return tableOfList(data);
  // The first member that makes a table wins: {note: "x", rows: [{id: 1}]} gives a table with the
  // column id, and note isn't drawn.
  if (kind === "key-value") return Object.values(asRecord(data)).map(tableOfList).find(Boolean);
  const { fields: listed, previewRows, totalRows } = asRecord(data);
  const fields = textsIn(listed);
  if (kind !== "table" || fields.length === 0 || !Array.isArray(previewRows)) return undefined;
  // Left undefined, the total falls back to the number of rows in the table view.
  const total = typeof totalRows === "number" && totalRows >= 0 ? totalRows : undefined;
  return { fields, rows: recordsIn(previewRows), total };
}

function tableOfList(list: unknown): ResultTable | undefined {
  // One item that isn't an object rules out a table. An empty list passes here but has no keys, so
  // it ends up as undefined below.
  if (!Array.isArray(list) || !list.every(isPlainObject)) return undefined;
  const fields = keysOfRows(list).slice(0, MAX_FIELDS);
  return fields.length > 0 ? { fields, rows: list } : undefined;
}

/**
 * Gets the lists that make no table, such as [1, {a: 2}] or an empty one.
 */
function ResultListView({ items, summary }: { items: unknown[]; summary: string | null }) {
  return (
    <>
      <Caption>{summary}</Caption>
      {items.length === 0 && <EmptyNote>无结果</EmptyNote>}
      <Rows items={items.slice(0, MAX_ITEMS)}>{(item) => <ResultValueView value={item} />}</Rows>
      {items.length > MAX_ITEMS && <Caption>{`仅展示前 ${MAX_ITEMS} 项，共 ${items.length} 项`}</Caption>}
    </>
  );
}
