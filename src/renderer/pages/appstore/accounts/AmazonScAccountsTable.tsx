/*
 * Lists Amazon seller accounts on two levels: the fetched page of shops is grouped into sellers,
 * and an authorized seller can be opened to show its shops. The page number lives here and drives
 * both the query and the pager. Which rows are open is kept by a hook that gets the list's data
 * and the keys of the authorized sellers.
 */
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { TableCell, TableRow } from "../../../ui-kit/display/Table.tsx";
import { useAmazonScAccounts } from "../service/appStoreQueries.ts";
import { AccountStatusBadge } from "./AccountStatusBadge.tsx";
import { ACCOUNT_PAGE_SIZE, AccountsFrame, type AccountsTableProps } from "./AccountsFrame.tsx";
import { AccountTable, InnerTable } from "./AccountTable.tsx";
import { RowToggle } from "./RowToggle.tsx";
import { SiteBadge } from "./SiteBadge.tsx";
import { groupSellerAccounts, type SellerGroup, sellerRegionOf } from "./sellerGroups.ts";
import { useOpenRows } from "./useOpenRows.ts";

/** Sellers, and under each its shops. */
export function AmazonScAccountsTable({ detail, canManageMyApps }: AccountsTableProps) {
  const { t } = useTranslation("appstore");
  const { appId, userAppStatus: status } = detail;
  const [pageNo, setPageNo] = useState(1);
  const query = { appId, currentPage: pageNo, pageSize: ACCOUNT_PAGE_SIZE };
  // For the other statuses nothing is fetched, and the frame shows a panel instead.
  const list = useAmazonScAccounts(query, { enabled: status === "authorized" });
  // Grouping sees just the page at hand, so the shops listed under a seller are those of this
  // page.
  const sellers = groupSellerAccounts(list.data?.data ?? []);
  // These sellers get a toggle. The state is checked once more for isOpen below, so a seller that
  // isn't authorized stays closed whatever the hook says.
  const authorized = sellers.filter(({ authState }) => authState === "authorized");
  // The keys name the rows that open by themselves. When the list changes they open again, even
  // one that the member had closed.
  const rows = useOpenRows(
    list.data?.data,
    authorized.map(({ key }) => key),
  );
  const heads = [t("accountName"), t("sellerSummary"), t("authorizationRegion"), t("authorizationStatus")];
  return (
    <AccountsFrame {...{ status, canManageMyApps, list, pageNo }} onPageChange={setPageNo}>
      <AccountTable heads={heads}>
        {sellers.map((seller) => (
          <SellerRows
            key={seller.key}
            seller={seller}
            isOpen={seller.authState === "authorized" && rows.isOpen(seller.key)}
            onToggle={() => rows.toggle(seller.key)}
          />
        ))}
      </AccountTable>
    </AccountsFrame>
  );
}

/**
 * Gives the seller's row and, while open, a second row with the shops, whose colSpan of 4 has to
 * match the number of heads. Without a toggle, an empty span of the same size keeps the names in
 * line.
 */
function SellerRows({ seller, isOpen, onToggle }: { seller: SellerGroup; isOpen: boolean; onToggle(): void }) {
  const { t } = useTranslation("appstore");
  // A text key, or nothing, in which case the cell shows a dash.
  const region = sellerRegionOf(seller);
  return (
    <>
      <TableRow className="bg-gray-50">
        <TableCell>
          <span className="flex items-center gap-1 font-medium">
            {seller.authState === "authorized" ? (
              <RowToggle isOpen={isOpen} onToggle={onToggle} />
            ) : (
              <span className="size-6" />
            )}
            {seller.name}
          </span>
        </TableCell>
        <TableCell className="select-text">{seller.platformId || "—"}</TableCell>
        <TableCell>{region ? t(region) : "—"}</TableCell>
        <TableCell>
          <AccountStatusBadge authState={seller.authState} />
        </TableCell>
      </TableRow>
      {isOpen && (
        <TableRow className="hover:bg-transparent">
          <TableCell colSpan={4} className="py-3 pl-10">
            <InnerTable heads={[t("shopAlias"), t("site")]}>
              {seller.accounts.map(({ accountId, aliasName, marketplaceId }) => (
                <TableRow key={accountId}>
                  <TableCell>{aliasName}</TableCell>
                  <TableCell>
                    <SiteBadge countryCode={marketplaceId} />
                  </TableCell>
                </TableRow>
              ))}
            </InnerTable>
          </TableCell>
        </TableRow>
      )}
    </>
  );
}
