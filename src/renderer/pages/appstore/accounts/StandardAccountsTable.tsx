/*
 * Lists vendor and advertising accounts in one table whose columns depend on the application's
 * code. The code also goes into the query, and the frame decides whether the fetched rows are
 * shown. One flag chooses both the headings and the cells of a row, so the two must be changed
 * together.
 */
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { TableCell, TableRow } from "../../../ui-kit/display/Table.tsx";
import type { ClientAccount } from "../service/accountRecords.ts";
import { useApplicationAccounts } from "../service/appStoreQueries.ts";
import { normalizeAppCode } from "../service/standardAccounts.ts";
import { AccountStatusBadge } from "./AccountStatusBadge.tsx";
import { ACCOUNT_PAGE_SIZE, AccountsFrame, type AccountsTableProps } from "./AccountsFrame.tsx";
import { AccountTable } from "./AccountTable.tsx";
import { SiteBadge } from "./SiteBadge.tsx";

/** Vendor and advertising accounts. */
export function StandardAccountsTable({ detail, canManageMyApps }: AccountsTableProps) {
  const { t } = useTranslation("appstore");
  const { appCode, userAppStatus: status } = detail;
  const [pageNo, setPageNo] = useState(1);
  const query = { appCode, currentPage: pageNo, pageSize: ACCOUNT_PAGE_SIZE };
  const list = useApplicationAccounts(query, { enabled: status === "authorized" });
  // The code is normalized for this comparison, while the query gets it as it stands in the
  // detail.
  const isForAds = normalizeAppCode(appCode) === "AMAZON_ADS";
  // With the two shared headings added below, advertising accounts have six columns and the others
  // five. A row must give its cells in the same order.
  const heads = isForAds
    ? [t("accountProfileName"), t("accountType"), t("site"), t("entityId")]
    : [t("accountName"), t("site"), t("accountEmail")];
  return (
    <AccountsFrame {...{ status, canManageMyApps, list, pageNo }} onPageChange={setPageNo}>
      <AccountTable heads={[...heads, t("authorizationStatus"), t("dataSync")]}>
        {list.data?.data.map((account) => (
          <StandardAccountRow key={account.accountCode} account={account} isForAds={isForAds} />
        ))}
      </AccountTable>
    </AccountsFrame>
  );
}

/**
 * For vendor accounts the type cell is left out and not just empty, or the cells after it would
 * slip one heading to the right. One cell serves the entity id or the e-mail. The badge is calm,
 * so an expired account looks neutral and no info icon appears.
 */
function StandardAccountRow({ account, isForAds }: { account: ClientAccount; isForAds: boolean }) {
  const { t } = useTranslation("appstore");
  // accountCode stands in for an empty alias. It is also the row's key, so it has to be unique
  // within the page.
  const { accountCode, aliasName, accountTypeTag, entityId, accountEmail, marketplaceCode } = account;
  return (
    <TableRow>
      <TableCell className="font-medium">{aliasName || accountCode}</TableCell>
      {isForAds && <TableCell>{accountTypeTag || "—"}</TableCell>}
      <TableCell>{marketplaceCode && <SiteBadge countryCode={marketplaceCode} />}</TableCell>
      <TableCell className="select-text">{(isForAds ? entityId : accountEmail) || "—"}</TableCell>
      <TableCell>
        <AccountStatusBadge authState={account.authState} isCalm />
      </TableCell>
      <TableCell className={cn(account.initialSyncEnabled ? "text-success" : "text-muted-foreground")}>
        {t(account.initialSyncEnabled ? "dataReady" : "dataNotReady")}
      </TableCell>
    </TableRow>
  );
}
