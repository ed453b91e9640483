/*
 * Picks the table for an application's accounts, by provider first and by code second, and hands
 * it the props unchanged.
 */
import { normalizeAppCode } from "../service/standardAccounts.ts";
import type { AccountsTableProps } from "./AccountsFrame.tsx";
import { AmazonScAccountsTable } from "./AmazonScAccountsTable.tsx";
import { ComposioAccountsTable } from "./ComposioAccountsTable.tsx";
import { LingxingConnectionsTable } from "./LingxingConnectionsTable.tsx";
import { StandardAccountsTable } from "./StandardAccountsTable.tsx";
import { TikTokShopsTable } from "./TikTokShopsTable.tsx";

const TABLES = new Map([
  ["AMAZON_VC", StandardAccountsTable],
  ["AMAZON_ADS", StandardAccountsTable],
  ["TIKTOK", TikTokShopsTable],
  ["AMAZON_SC", AmazonScAccountsTable],
  ["LINGXING", LingxingConnectionsTable],
]);

/** Each kind of account has a table of its own. */
export function AppAccountsTab(props: AccountsTableProps) {
  const { appCode, authProvider } = props.detail;
  // The provider wins: AMAZON_VC with "composio" gets ComposioAccountsTable.
  const Table = authProvider === "composio" ? ComposioAccountsTable : TABLES.get(normalizeAppCode(appCode));
  // A code without an entry leaves Table undefined, and the tab stays empty.
  return Table && <Table {...props} />;
}
