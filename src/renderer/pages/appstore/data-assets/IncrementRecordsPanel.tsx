/*
 * Loads and shows the increment records of one dataset, a page at a time. Page number and size
 * live here and feed the query, so every open dataset is paged independently. A failed load, a
 * pending one, an empty page and a filled one each have their own display.
 */
import { useState } from "react";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { Table, TableBody, TableCell, TableHead, TableHeader, TableRow } from "../../../ui-kit/display/Table.tsx";
import { StateMark, type StateTone } from "../StateMark.tsx";
import { DatasetPager } from "./DatasetPager.tsx";
import { useIncrementRecords } from "./dataAssetsQueries.ts";
import { formatDatasetCount, formatDatasetTime } from "./formatDataset.ts";

/**
 * RUNNING and PENDING read the same on purpose of display: both show as in progress, with the
 * warning tone.
 */
const STATES = new Map<string, { label: string; tone: StateTone }>([
  ["SUCCESS", { label: "成功", tone: "success" }],
  ["FAILED", { label: "失败", tone: "error" }],
  ["RUNNING", { label: "处理中", tone: "warning" }],
  ["PENDING", { label: "处理中", tone: "warning" }],
]);

/** The loads that have added rows to a dataset. */
export function IncrementRecordsPanel({ datasetUrn }: { datasetUrn: string }) {
  // Choosing another size also goes back to page 1, because the old page number may not exist
  // under it: 12 records make three pages of 5 but only one of 20.
  const [{ pageNo, pageSize }, setPage] = useState({ pageNo: 1, pageSize: 5 });
  const { data, isLoadingError, isFetching, refetch } = useIncrementRecords(datasetUrn, pageNo, pageSize);
  // Has to come before the check for data. A failed first load has no data either, and would
  // otherwise look as if it were still loading.
  if (isLoadingError) return <FailedState title="增量记录加载失败" isRetrying={isFetching} onRetry={refetch} />;
  if (!data) return <LoadingState text="增量记录加载中…" />;
  // The outer data is the page, the inner one its rows. The pager depends on the total and not on
  // the rows, so an empty page of a list that has records can still be left.
  return (
    <div className="space-y-3">
      {data.data.length === 0 ? (
        <p className="text-muted-foreground">暂无增量记录</p>
      ) : (
        <Table>
          <TableHeader>
            <TableRow>
              <TableHead>统计时间</TableHead>
              <TableHead className="text-right">新增条数</TableHead>
              <TableHead className="text-right">累计总量</TableHead>
              <TableHead>状态</TableHead>
            </TableRow>
          </TableHeader>
          <TableBody>
            {data.data.map(({ statAt, incrementRowCount, cumulativeRowCount, status }) => {
              // A status missing from the table is shown as its raw text in a neutral tone, so a
              // new one from the service stays readable.
              const { label, tone } = STATES.get(status) ?? { label: status, tone: "neutral" };
              // Time and status together make the key, which keeps records of the same time but
              // different status apart.
              return (
                <TableRow key={`${statAt}-${status}`}>
                  <TableCell>{formatDatasetTime(statAt)}</TableCell>
                  <TableCell className="text-right">{formatDatasetCount(incrementRowCount)} 条</TableCell>
                  <TableCell className="text-right">{formatDatasetCount(cumulativeRowCount)} 条</TableCell>
                  <TableCell>
                    <StateMark tone={tone} label={label} />
                  </TableCell>
                </TableRow>
              );
            })}
          </TableBody>
        </Table>
      )}
      {data.totalNum > 0 && (
        <DatasetPager
          total={data.totalNum}
          pageNo={pageNo}
          pageSize={pageSize}
          pageSizes={[5, 10, 20]}
          onPageChange={(next) => setPage({ pageNo: next, pageSize })}
          onPageSizeChange={(size) => setPage({ pageNo: 1, pageSize: size })}
        />
      )}
    </div>
  );
}
