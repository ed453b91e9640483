/*
 * Wraps a paged table of accounts and decides what takes its place: the member's status is checked
 * first, then a refusal, a failed first load and missing data, and after these come the rows or
 * the empty panel. The caller owns the page number and the query. The frame reports the query's
 * error, watches for a page that no longer exists, and passes page changes back.
 */
import { LockIcon } from "@phosphor-icons/react/Lock";
import { PlugsIcon } from "@phosphor-icons/react/Plugs";
import type { UseQueryResult } from "@tanstack/react-query";
import type { ReactNode } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { LoadingState } from "../../../shell/states/LoadingState.tsx";
import { Spinner } from "../../../ui-kit/brand/Spinner.tsx";
import { StatusPanel } from "../../../ui-kit/feedback/StatusPanel.tsx";
import { useDelayedFlag } from "../../../ui-kit/feedback/useDelayedFlag.ts";
import { Pagination } from "../../../ui-kit/navigation/Pagination.tsx";
import { AccountNotAssignedPanel } from "../access/AccountNotAssignedPanel.tsx";
import type { ApplicationDetail, UserAppStatus } from "../service/applicationRecords.ts";
import { isForbiddenError, useChannelErrorReport } from "../service/channelErrors.ts";
import { useExistingPage } from "./useExistingPage.ts";

/**
 * Shared by the tables' queries and the pager below, which must agree or the number of pages comes
 * out wrong.
 */
export const ACCOUNT_PAGE_SIZE = 10;
/**
 * Given as the delay, so that a quick refetch doesn't flash a spinner over the rows.
 */
const UNNOTICED_MS = 400;

/** What every table of accounts is given. */
export interface AccountsTableProps {
  detail: ApplicationDetail;
  canManageMyApps: boolean;
}

interface AccountsFrameProps {
  status: UserAppStatus;
  canManageMyApps: boolean;
  list: UseQueryResult<{ data: unknown[]; totalNum: number }>;
  pageNo: number;
  onPageChange(pageNo: number): void;
  failureText?: string;
  /** The table. It is shown only for a page that has rows. */
  children: ReactNode;
}

/** One page of accounts, or whatever stands in its place, with the way to the other pages. */
export function AccountsFrame({
  status,
  canManageMyApps,
  list,
  pageNo,
  onPageChange,
  failureText,
  children,
}: AccountsFrameProps) {
  const { t } = useTranslation("appstore");
  // The hooks stand before the early returns, since React needs them in the same order on each
  // render.
  useChannelErrorReport("http", list.error);
  useExistingPage({ pageNo, pageSize: ACCOUNT_PAGE_SIZE, totalNum: list.data?.totalNum, onPageChange });
  const isSlow = useDelayedFlag(list.isFetching, UNNOTICED_MS);

  if (status === "pending_authorization") return <AccountNotAssignedPanel canManageMyApps={canManageMyApps} />;
  if (status !== "authorized") return <StatusPanel icon={<PlugsIcon />} title={t("notConnectedTitle")} />;
  // Checked ahead of the loading error, so that a refusal gets a panel without a retry. It also
  // replaces rows that were loaded earlier.
  if (isForbiddenError(list.error)) return <StatusPanel icon={<LockIcon />} title={t("accessForbidden")} />;
  // True when the query failed without having any data. A failed refetch falls through, and the
  // rows from before stay.
  if (list.isLoadingError) {
    const title = failureText ?? t("loadFailed");
    return <FailedState title={title} isRetrying={list.isFetching} onRetry={list.refetch} />;
  }
  if (!list.data) return <LoadingState className="h-48" text={t("loadingAccounts")} />;
  return (
    <>
      {list.data.data.length === 0 ? (
        <StatusPanel icon={<PlugsIcon />} title={t("noAccounts")} />
      ) : (
        <div className="relative">
          {children}
          {isSlow && (
            <div
              role="status"
              aria-label={t("loadingAccounts")}
              className="absolute inset-0 grid place-items-center bg-background/60"
            >
              <Spinner />
            </div>
          )}
        </div>
      )}
      <Pagination
        className="mt-3 justify-end"
        pageSize={ACCOUNT_PAGE_SIZE}
        total={list.data.totalNum}
        pageNo={pageNo}
        onPageChange={onPageChange}
        showTotal={false}
      />
    </>
  );
}
