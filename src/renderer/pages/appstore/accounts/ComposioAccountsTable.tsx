/*
 * Loads the accounts of an application by its code and lists them, twenty to a page. It does
 * without the shared frame and picks its own body: a failure, loading, an empty panel that depends
 * on the member's rights, or the table. The page number is held here and feeds the query, the page
 * check and the pager.
 */
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { TableCell, TableRow } from "../../../ui-kit/display/Table.tsx";
import { StatusPanel } from "../../../ui-kit/feedback/StatusPanel.tsx";
import { Pagination } from "../../../ui-kit/navigation/Pagination.tsx";
import { AccountNotAssignedPanel } from "../access/AccountNotAssignedPanel.tsx";
import { useComposioAccounts } from "../service/appStoreQueries.ts";
import { useChannelErrorReport } from "../service/channelErrors.ts";
import type { AccountsTableProps } from "./AccountsFrame.tsx";
import { AccountTable } from "./AccountTable.tsx";
import { useExistingPage } from "./useExistingPage.ts";

const PAGE_SIZE = 20;
/**
 * The cell looks its text up without a fallback, so each state that this list can have needs a key
 * here.
 */
const STATE_KEYS = {
  authorized: "accountAuthSucceeded",
  connecting: "accountAuthVerifying",
  expired: "accountAuthExpired",
  failed: "accountAuthFailed",
} as const;

/** Accounts of applications that were connected through the integration platform. Without any, an administrator adds one. */
export function ComposioAccountsTable({ detail, canManageMyApps }: AccountsTableProps) {
  const { t } = useTranslation("appstore");
  const { appCode, userAppStatus } = detail;
  const [pageNo, setPageNo] = useState(1);
  const query = { appCode, currentPage: pageNo, pageSize: PAGE_SIZE };
  const isAuthorized = userAppStatus === "authorized";
  const { data, error, isLoadingError, isFetching, refetch } = useComposioAccounts(query, { enabled: isAuthorized });
  useChannelErrorReport("http", error);
  useExistingPage({ pageNo, pageSize: PAGE_SIZE, totalNum: data?.totalNum, onPageChange: setPageNo });

  function body() {
    // Comes before the loading check, since a failed first load has no data either. After a failed
    // refetch the rows already there stay.
    if (isLoadingError)
      return <FailedState title={t("accountsLoadFailed")} isRetrying={isFetching} onRetry={refetch} />;
    // Until the member is authorized the query is disabled, and without isAuthorized this could
    // show loading for good. Such members fall through to the empty case.
    if (isAuthorized && !data) return <LoadingState className="h-40" text={t("loadingAccounts")} />;
    // Covers missing data as well as a page without rows.
    if (!data?.data.length) {
      return canManageMyApps ? <AccountNotAssignedPanel canManageMyApps /> : <StatusPanel title={t("noAccounts")} />;
    }
    return (
      <AccountTable heads={[t("accountName"), t("status"), t("connectionTime")]} className="min-w-0">
        {data.data.map(({ accountId, accountName, authState, connectedAt }) => (
          <TableRow key={accountId}>
            <TableCell className="font-medium">{accountName}</TableCell>
            <TableCell>{t(STATE_KEYS[authState])}</TableCell>
            <TableCell className="text-muted-foreground">{connectedAt || "—"}</TableCell>
          </TableRow>
        ))}
      </AccountTable>
    );
  }

  // The pager comes with the 21st account: at a total of 20 the comparison is false, as one page
  // holds them all. It depends on the total and not on the rows of the current page.
  return (
    <>
      {body()}
      {data && data.totalNum > PAGE_SIZE && (
        <Pagination
          className="mt-3"
          pageSize={PAGE_SIZE}
          total={data.totalNum}
          pageNo={pageNo}
          onPageChange={setPageNo}
        />
      )}
    </>
  );
}
