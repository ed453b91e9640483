/*
 * Lists TikTok shops with their site, type and authorization. The table holds the page number and
 * fetches that page, and the frame decides whether the rows are shown. Each row settles its own
 * values, since the site and the type may sit on the shop itself or deeper in its extra record.
 */
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { TableCell, TableRow } from "../../../ui-kit/display/Table.tsx";
import type { TikTokShopAccount } from "../service/accountRecords.ts";
import { useTikTokAccounts } from "../service/appStoreQueries.ts";
import { AccountStatusBadge } from "./AccountStatusBadge.tsx";
import { ACCOUNT_PAGE_SIZE, AccountsFrame, type AccountsTableProps } from "./AccountsFrame.tsx";
import { AccountTable } from "./AccountTable.tsx";
import { formatUtc8DateTime } from "./formatUtc8DateTime.ts";
import { SiteBadge } from "./SiteBadge.tsx";

/**
 * Two spellings of the cross-border type lead to one text. The keys are in upper case, as the
 * row's lookup expects.
 */
const SHOP_TYPES = new Map<string, "shopTypeLocal" | "shopTypeCrossBorder">([
  ["LOCAL", "shopTypeLocal"],
  ["CROSS_BORDER", "shopTypeCrossBorder"],
  ["CROSSBORDER", "shopTypeCrossBorder"],
]);

/**
 * The five headings have to follow the order of the cells in TikTokShopRow.
 */
export function TikTokShopsTable({ detail, canManageMyApps }: AccountsTableProps) {
  const { t } = useTranslation("appstore");
  const { appId, userAppStatus: status } = detail;
  const [pageNo, setPageNo] = useState(1);
  const query = { appId, currentPage: pageNo, pageSize: ACCOUNT_PAGE_SIZE };
  const list = useTikTokAccounts(query, { enabled: status === "authorized" });
  const heads = [t("shopName"), t("site"), t("shopType"), t("authorizationStatus"), t("authorizationTime")];
  return (
    <AccountsFrame {...{ status, canManageMyApps, list, pageNo }} onPageChange={setPageNo}>
      <AccountTable heads={heads}>
        {list.data?.data.map((shop) => (
          <TikTokShopRow key={shop.accountId} shop={shop} />
        ))}
      </AccountTable>
    </AccountsFrame>
  );
}

function TikTokShopRow({ shop }: { shop: TikTokShopAccount }) {
  const { t } = useTranslation("appstore");
  const { accountCode, aliasName, name, marketplaceId, connectedAt, authState, extra } = shop;
  // Any step on this path may be missing. The site is then undefined, and the values read from it
  // fall back.
  const site = extra?.tiktok?.authorizationSite;
  // The nested type is read for null or undefined alone; an empty one on the shop stands.
  const shopType = shop.shopType ?? site?.shopType;
  // "crossborder" is raised to CROSSBORDER and gets its text. An unknown type is shown as it came,
  // and a missing one as a dash.
  const typeKey = SHOP_TYPES.get(shopType?.trim().toUpperCase() ?? "");
  return (
    <TableRow>
      <TableCell className="font-medium">{aliasName || name || accountCode}</TableCell>
      <TableCell>
        <SiteBadge countryCode={marketplaceId || site?.countryCode || ""} />
      </TableCell>
      <TableCell>{typeKey ? t(typeKey) : shopType || "—"}</TableCell>
      <TableCell>
        <AccountStatusBadge authState={authState} />
      </TableCell>
      <TableCell className="text-muted-foreground">{formatUtc8DateTime(connectedAt)}</TableCell>
    </TableRow>
  );
}
