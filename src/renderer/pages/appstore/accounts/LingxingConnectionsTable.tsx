/*
 * Shows Lingxing connections on three levels: a row for each connection, under an open one a card
 * for each seller, and in the card a table of the seller's stores. One fetched page carries all
 * three levels, so opening a row asks the service for nothing more. The table holds the page
 * number and gets the open rows from a hook, and the parts below it draw what they are given.
 */
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { InfoIcon } from "@phosphor-icons/react/Info";
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { TableCell, TableRow } from "../../../ui-kit/display/Table.tsx";
import type { LingxingConnection, LingxingSellerAccount, LingxingStore } from "../service/accountRecords.ts";
import { useLingxingAccounts } from "../service/appStoreQueries.ts";
import { AccountStatusBadge } from "./AccountStatusBadge.tsx";
import { ACCOUNT_PAGE_SIZE, AccountsFrame, type AccountsTableProps } from "./AccountsFrame.tsx";
import { AccountTable, InnerTable } from "./AccountTable.tsx";
import { formatUtc8DateTime } from "./formatUtc8DateTime.ts";
import { RowToggle } from "./RowToggle.tsx";
import { SiteBadge } from "./SiteBadge.tsx";
import { useOpenRows } from "./useOpenRows.ts";

/**
 * The keys are in upper case, and the lookup raises the service's region to match.
 */
const REGION_KEYS = new Map<string, "lingxingRegionNA" | "lingxingRegionEU" | "lingxingRegionFE">([
  ["NA", "lingxingRegionNA"],
  ["EU", "lingxingRegionEU"],
  ["FE", "lingxingRegionFE"],
]);

/** By the service's number for it. */
const STORE_STATES = [
  { key: "lingxingStoreStatusStopped", className: "text-muted-foreground" },
  { key: "lingxingStoreStatusNormal", className: "" },
  { key: "lingxingStoreStatusAuthError", className: "text-destructive" },
  { key: "lingxingStoreStatusSuspended", className: "text-destructive" },
] as const;

/** The company's connections to the ERP, the sellers that each manages, and their stores. */
export function LingxingConnectionsTable({ detail, canManageMyApps }: AccountsTableProps) {
  const { t } = useTranslation("appstore");
  const { userAppStatus: status } = detail;
  const [pageNo, setPageNo] = useState(1);
  // Names no application: the connections are asked for by page alone.
  const query = { currentPage: pageNo, pageSize: ACCOUNT_PAGE_SIZE };
  const list = useLingxingAccounts(query, { enabled: status === "authorized" });
  // Without data the fallback is a new array on each render, so the hook below is given the list's
  // own data instead.
  const connections = list.data?.data ?? [];
  // These open by themselves. A connection without sellers starts closed, but can be opened by
  // hand and then says that it has no accounts.
  const withSellers = connections.filter(({ scAccounts }) => scAccounts.length > 0);
  const rows = useOpenRows(
    list.data?.data,
    withSellers.map(({ credentialId }) => credentialId),
  );
  // The failure text takes the place of the frame's general one when the first load fails.
  const frame = { status, canManageMyApps, list, pageNo, failureText: t("accountsLoadFailed") };
  // The column of the toggles has no heading, and the class on the table keeps it narrow.
  const heads = [null, t("accountName"), t("authorizationStatus"), t("connectionTime")];
  return (
    <AccountsFrame {...frame} onPageChange={setPageNo}>
      <AccountTable heads={heads} className="min-w-0 [&>thead>tr>th:first-child]:w-12">
        {connections.map((connection) => (
          <LingxingConnectionRow
            key={connection.credentialId}
            connection={connection}
            isOpen={rows.isOpen(connection.credentialId)}
            onToggle={() => rows.toggle(connection.credentialId)}
          />
        ))}
      </AccountTable>
    </AccountsFrame>
  );
}

/**
 * Whether a row is open is held by the table. The row can only ask for a change.
 */
interface LingxingConnectionRowProps {
  connection: LingxingConnection;
  isOpen: boolean;
  onToggle(): void;
}

/**
 * A press anywhere on the row toggles it, and so does the button inside. The button keeps its
 * click from reaching the row, or one press would call onToggle twice. The opened part has an
 * empty cell under the toggle and one that spans 3, which makes up the four columns.
 */
function LingxingConnectionRow({ connection, isOpen, onToggle }: LingxingConnectionRowProps) {
  const { t } = useTranslation("appstore");
  const { credentialName, authState, lastVerifiedAt, scAccounts } = connection;
  return (
    <>
      <TableRow className="cursor-pointer" onClick={onToggle}>
        <TableCell>
          <RowToggle isOpen={isOpen} onToggle={onToggle} />
        </TableCell>
        <TableCell className="font-medium">{credentialName}</TableCell>
        <TableCell>
          <AccountStatusBadge authState={authState} />
        </TableCell>
        <TableCell className="text-muted-foreground">{formatUtc8DateTime(lastVerifiedAt)}</TableCell>
      </TableRow>
      {isOpen && (
        <TableRow className="hover:bg-transparent">
          <TableCell />
          <TableCell colSpan={3} className="space-y-3 py-3">
            {scAccounts.map((seller) => (
              <LingxingSellerCard key={seller.sellerAccountId} seller={seller} />
            ))}
            {scAccounts.length === 0 && <span className="text-muted-foreground">{t("noAccounts")}</span>}
          </TableCell>
        </TableRow>
      )}
    </>
  );
}

/**
 * Draws a line about the seller, then its stores. Without stores the inner table is left out, so
 * no headings stand over nothing.
 */
function LingxingSellerCard({ seller }: { seller: LingxingSellerAccount }) {
  const { t } = useTranslation("appstore");
  const { accountName, sellerId, stores } = seller;
  // Kept in the service's own spelling because an unknown region is shown as it came: "fe" finds
  // FE and gets its text, "Moon" finds nothing and stays "Moon", and null or blanks end as a dash.
  const region = seller.region?.trim() ?? "";
  const regionKey = REGION_KEYS.get(region.toUpperCase());
  // Heads may be any node, which lets this one carry a button with a hint beside its text.
  const storeStatusHead = (
    <span className="flex items-center gap-1">
      {t("lingxingStoreStatus")}
      <IconButton label={t("lingxingStoreStatusHint")} aria-label={t("lingxingStoreStatus")}>
        <InfoIcon size={14} />
      </IconButton>
    </span>
  );
  return (
    <div className="space-y-2">
      <div className="flex flex-wrap gap-x-8 gap-y-1 rounded-md bg-gray-50 px-3 py-2">
        <span>
          {t("scAccountName")}: {accountName || "—"}
        </span>
        <span className="flex items-center gap-1.5">
          <GlobeIcon aria-hidden size={14} className="text-gray-500" />
          {regionKey ? t(regionKey) : region || "—"}
        </span>
        <span className="select-text">
          {t("sellerId")}: {sellerId || "—"}
        </span>
      </div>
      {stores.length > 0 && (
        <InnerTable heads={[t("store"), t("site"), storeStatusHead]}>
          {stores.map((store) => (
            <LingxingStoreRow key={store.accountId} store={store} />
          ))}
        </InnerTable>
      )}
    </div>
  );
}

/**
 * An empty store name falls back to the code and then to a dash. The country goes to the badge as
 * its label and is shown even when marketplaceId is empty.
 */
function LingxingStoreRow({ store }: { store: LingxingStore }) {
  const { t } = useTranslation("appstore");
  const { storeName, storeCode, marketplaceId, country, platformStatus } = store;
  // The number is the place in the array, so the order of STORE_STATES matters: 0 is stopped and 3
  // suspended. A missing number becomes -1, where the array has nothing, and a number past the end
  // finds nothing either, so both show a dash. With || in place of ??, 0 would be lost.
  const state = STORE_STATES[platformStatus ?? -1];
  return (
    <TableRow>
      <TableCell>{storeName || storeCode || "—"}</TableCell>
      <TableCell>
        <SiteBadge countryCode={marketplaceId} label={country} />
      </TableCell>
      <TableCell className={state ? state.className : "text-muted-foreground"}>{state ? t(state.key) : "—"}</TableCell>
    </TableRow>
  );
}
