/*
 * Lists the usage records of one range in a table, a page at a time. The page number is the only
 * state here; with the range it forms the key of the reading, so choosing a page starts a new one.
 * Meanwhile the previous rows stay, dimmed, and a failure, the first loading or an empty result
 * takes the place of the rows through `WideRow`.
 */
import { type ReactNode, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { cn } from "../../../ui-kit/cn.ts";
import { Table, TableBody, TableCell, TableHead, TableHeader, TableRow } from "../../../ui-kit/display/Table.tsx";
import { Pagination } from "../../../ui-kit/navigation/Pagination.tsx";
import { useReading } from "../useReading.ts";
import { readUsageRecords, USAGE_RECORDS_PAGE_SIZE, type UsageRange } from "./creditUsage.ts";

/**
 * Stands in only for null or undefined, so a usage of 0 still shows as 0.
 */
const NO_VALUE = "–";

/** A range's records, from their first page. The last page shown stays until the next is there. */
export function UsageRecords({ range }: { range: UsageRange }) {
  const { t } = useTranslation("settings");
  // Not reset when `range` changes. The parent has to give a new key with a new range, as
  // UsageDetailsCard does, or page 4 of the old range would be asked of the new one.
  const [page, setPage] = useState(1);
  const readPage = () => readUsageRecords(range, page);
  const { value, status, retry } = useReading(["usage-records", range, page], readPage, { keepsPrevious: true });
  const hasFailed = status === "failed";
  // False while a kept page is showing, so the loading row never joins its rows. It is also false
  // once null has been read, which leads to the notice that there are no records.
  const isFirstReading = status !== "read" && !value && !hasFailed;
  // A failure drops rows that were kept from before, so they don't stand beside its message. The
  // total of 0 below hides the pagination too, which leaves the retry as the way on.
  const records = hasFailed ? [] : (value?.data ?? []);
  const total = hasFailed ? 0 : (value?.totalNum ?? 0);
  return (
    <>
      <Table aria-busy={status === "reading"} className={cn(status === "reading" && value && "opacity-60")}>
        <TableHeader>
          <TableRow>
            <TableHead>{t("occurredAt")}</TableHead>
            <TableHead>{t("usageModel")}</TableHead>
            <TableHead className="text-right">{t("creditsUsed")}</TableHead>
          </TableRow>
        </TableHeader>
        <TableBody>
          {records.map(({ occurredAt, model, usage }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: records have no id, and a page is replaced as a whole
            <TableRow key={index}>
              <TableCell>{occurredAt}</TableCell>
              <TableCell>{model ?? NO_VALUE}</TableCell>
              <TableCell className="text-right">{usage ?? NO_VALUE}</TableCell>
            </TableRow>
          ))}
          {hasFailed && (
            <WideRow>
              <FailedState className="py-0 text-foreground" title={t("failedToLoadPleaseTryAgain")} onRetry={retry} />
            </WideRow>
          )}
          {isFirstReading && (
            <WideRow>
              <LoadingState className="py-0" />
            </WideRow>
          )}
          {!hasFailed && !isFirstReading && records.length === 0 && <WideRow>{t("noUsageRecords")}</WideRow>}
        </TableBody>
      </Table>
      {total > 0 && (
        <Pagination
          className="mt-4"
          total={total}
          pageNo={page}
          pageSize={USAGE_RECORDS_PAGE_SIZE}
          onPageChange={setPage}
          locale={{
            total: (count, ps) => t("paginationTotal", { total: count, ps }),
            itemsPerPage: (ps) => t("paginationItemsPerPage", { ps }),
          }}
        />
      )}
    </>
  );
}

/** Stands in the place of the rows, as high as five of them. */
function WideRow({ children }: { children: ReactNode }) {
  // The cell spans the three columns of the header above; a column added there must be counted
  // here as well.
  return (
    <TableRow className="hover:bg-transparent">
      <TableCell colSpan={3} className="h-50 text-center text-muted-foreground">
        {children}
      </TableCell>
    </TableRow>
  );
}
