/*
 * Turns the loose record of a query call into a paged grid of its rows. The record is first read
 * into a query with fixed fields; an empty result ends in a note, and otherwise the paged part
 * asks for one page of the query's file at a time. Rows, count and page total come from the file
 * once it is loaded, and from the record until then.
 */
import { lazy, Suspense, useMemo, useState } from "react";
import { asRecord, type LooseRecord } from "#shared/looseRecords.ts";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { DataSection, type DataViewProps } from "../data/DataSection.tsx";
import { formatDataValue, rowsOf } from "../data/dataValues.ts";
import { EmptyNote } from "../parts/texts.tsx";
import { keysOfRows, textsIn } from "../resultValues.ts";
import { pageCountOf, useCsvPage } from "./useCsvPage.ts";

// The grid's library is large, and most replays show no query.
const QueryResultGrid = lazy(async () => ({ default: (await import("./QueryResultGrid.tsx")).QueryResultGrid }));

type Query = ReturnType<typeof readQuery>;

/** A query's rows, page by page from its file. Without the file, its preview rows. */
export function QueryResultView({ record, ...heading }: DataViewProps) {
  const query = useMemo(() => readQuery(record), [record]);
  // The key remounts the paged part when the file changes, so the page number starts at 1 again
  // and no rows of the former file linger.
  if (!query.isEmpty) return <PagedQuery key={query.filePath} query={query} {...heading} />;
  return (
    <DataSection {...heading} count={query.total}>
      <EmptyNote>当前查询没有返回数据</EmptyNote>
    </DataSection>
  );
}

function PagedQuery({ query, ...heading }: Omit<DataViewProps, "record"> & { query: Query }) {
  const [page, setPage] = useState(1);
  const { canRead, loaded, isLoading } = useCsvPage(query.filePath, page);
  // The preview rows stand in while the first page loads, and also when the file can't be read;
  // the pager is held at one page if there is no way to read it.
  const rows = loaded?.rows ?? query.previewRows;
  // Without listed fields, the columns follow the keys of the rows at hand.
  const fields = useMemo(() => (query.fields.length > 0 ? query.fields : keysOfRows(rows)), [query, rows]);
  return (
    <DataSection {...heading} count={loaded?.totalRows ?? query.total} fill>
      <Suspense fallback={<LoadingState className="flex-1" />}>
        <QueryResultGrid
          fields={fields}
          rows={rows}
          fileName={query.fileName}
          page={page}
          totalPages={canRead ? (loaded?.totalPages ?? pageCountOf(query.total)) : 1}
          isLoading={isLoading}
          onPageChange={setPage}
        />
      </Suspense>
    </DataSection>
  );
}

function readQuery(record: LooseRecord) {
  const result = asRecord(record.result, record);
  const previewRows = rowsOf(result.previewRows ?? result.rows ?? result.data ?? record.previewRows);
  // A total that isn't a number gives way to the count of preview rows.
  const total = result.dataRowCount ?? result.totalRows ?? record.dataRowCount;
  return {
    previewRows,
    total: typeof total === "number" ? total : previewRows.length,
    filePath: formatDataValue(result.filePath ?? record.filePath),
    fileName: formatDataValue(result.fileName ?? record.fileName),
    fields: textsIn(result.fields ?? record.fields),
    isEmpty: result.emptyResult === true || record.emptyResult === true,
  };
}
