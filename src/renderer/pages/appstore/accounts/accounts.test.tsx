/*
 * Runs the accounts tab with its real tables against made-up answers of the service, and checks
 * the time and country helpers by themselves. A test mounts the tab through showAccounts, whose
 * answer function is asked on each fetch. Several tests change a variable that this function reads
 * and then refetch through the shared queryClient, which plays a list that changes on the service.
 */
import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { range } from "es-toolkit";
import { expect, onTestFinished, test } from "vitest";
import { changeLanguage } from "../../../i18n/i18n.ts";
import { queryClient } from "../../../shell/operations/queryClient.ts";
import { renderPage } from "../appStorePage.fixture.tsx";
import { makeApplicationDetail } from "../service/applicationDetail.fixture.ts";
import { AppAccountsTab } from "./AppAccountsTab.tsx";
import { formatUtc8DateTime } from "./formatUtc8DateTime.ts";
import { resolveSiteCountry } from "./SiteBadge.tsx";

/**
 * A shop that suits both the Amazon and the TikTok table. The given fields come last and override
 * the defaults. Shops share a platformId unless a test changes it, so the Amazon table takes them
 * for one seller.
 */
const seller = (accountId: number, fields: object) => ({
  accountId,
  name: "Acme",
  aliasName: `Shop ${accountId}`,
  accountCode: `S${accountId}`,
  platformId: "P",
  marketplaceId: "UK",
  authState: "authorized",
  storeApiAuthState: "",
  initialSyncEnabled: true,
  initialSyncStatus: null,
  ...fields,
});
/**
 * The total can be set apart from the rows, so that a page can claim a longer list behind it. The
 * other paging fields are fixed.
 */
const pageOf = (rows: unknown[], totalNum = rows.length) => ({
  data: rows,
  totalNum,
  currentPage: 1,
  isMore: false,
  pageSize: 10,
  startIndex: 0,
  totalPage: 1,
});

/**
 * The answer gets the request and can tell pages apart by currentPage. A Response in place of data
 * plays a refusal or a failure.
 */
function showAccounts(appCode: string, answer: (request: Record<string, unknown>) => unknown, detail: object = {}) {
  const tab = <AppAccountsTab detail={makeApplicationDetail({ appCode, ...detail })} canManageMyApps={false} />;
  return renderPage(tab, { services: { "/list": answer } });
}

// A time without a zone is read as UTC, so 10:00 becomes 18:00. With +0530, 10:00 is 04:30 in UTC
// and 12:30 here. A bare date and impossible dates come back unchanged, and a blank gives a dash.
test.each([
  ["2024-03-01T16:30:00Z", "2024-03-02 00:30:00"],
  [" 2024-03-01 10:00:00 ", "2024-03-01 18:00:00"],
  ["2024-03-01T10:00:00+0530", "2024-03-01 12:30:00"],
  ["2024-12-31T23:59:59.123-05:00", "2025-01-01 12:59:59"],
  ["2024-03-01", "2024-03-01"],
  ["2024-02-30T10:00:00Z", "2024-02-30T10:00:00Z"],
  ["2024-13-01T10:00:00+99:99", "2024-13-01T10:00:00+99:99"],
  [" ", "—"],
])("%j reads %s in UTC+8", (given, shown) => {
  expect(formatUtc8DateTime(given)).toBe(shown);
});

// UK becomes GB before its flag is looked up, and a part of a country keeps its hyphen in the
// result. The name counts when the code has no flag.
test.each([
  [" uk ", "", "GB"],
  ["gb-eng", "", "GB-ENG"],
  ["", "英国", "GB"],
  ["X", "United Kingdom", "GB"],
  ["constructor", "", ""],
])("the site %j with the name %j has the flag of %j", (code, name, country) => {
  expect(resolveSiteCountry(code, name)).toBe(country);
});

test("a seller counts as authorized with one of its shops, opens by itself, and again when the list changes", async () => {
  // The first two form one seller, authorized thanks to Shop 2. The third has no platformId and
  // stands alone.
  const rows = [
    seller(1, { authState: "unauthorized" }),
    seller(2, {}),
    seller(3, { platformId: null, marketplaceId: "GB", authState: "expired" }),
  ];
  showAccounts("AMAZON_SC", () => pageOf(rows));
  await screen.findByText("Shop 2");
  // Matches come in document order, the region before the state.
  expect(screen.getAllByText(/^(authorized|expired|Europe)$/).map((cell) => cell.textContent)).toEqual(
    "Europe authorized expired".split(" "),
  );
  // getByRole fails on more than one match, so this also proves that the expired seller has no
  // toggle.
  fireEvent.click(screen.getByRole("button", { name: "Toggle account" }));
  expect(screen.queryByText("Shop 1")).toBeNull();
  // The answer reads this same array, so the refetch brings a changed list.
  rows.push(seller(4, {}));
  await act(() => queryClient.refetchQueries());
  for (const shop of ["Shop 1", "Shop 2", "Shop 4"]) await screen.findByText(shop);
});

test("another page shows none of the last one's accounts; a refusal offers no retry", async () => {
  // Left pending, so that the time between the two pages can be looked at.
  const secondPage = Promise.withResolvers<unknown>();
  const shop = (accountId: number) => seller(accountId, { shopType: "crossborder", connectedAt: null });
  // A total of 11 at ten to a page makes two pages, though the first has just one row here.
  showAccounts("TIKTOK", ({ currentPage }) => (currentPage === 1 ? pageOf([shop(1)], 11) : secondPage.promise));
  await screen.findByText("Shop 1");
  screen.getByText("Cross-border shop");
  fireEvent.click(screen.getByRole("button", { name: "Go to next page" }));
  await waitFor(() => expect(screen.queryByText("Shop 1")).toBeNull());
  await act(async () => secondPage.resolve(new Response("", { status: 403 })));
  await screen.findByText("Access forbidden");
  expect(screen.queryByText("Retry")).toBeNull();
});

test("accounts stay on screen while they can't be read again", async () => {
  let isAway = false;
  showAccounts("TIKTOK", () => (isAway ? new Response("", { status: 400 }) : pageOf([seller(1, { shopType: null })])));
  await screen.findByText("Shop 1");
  // From here on the refetch fails while data is there, which is no loading error, so the frame
  // keeps the rows.
  isAway = true;
  await act(() => queryClient.refetchQueries());
  screen.getByText("Shop 1");
});

test("whoever stands on a page whose last account is gone is led back to the page before", async () => {
  const shop = (accountId: number) => seller(accountId, { shopType: null, connectedAt: null });
  let total = 11;
  // At a total of 11 the second page has range(1), one row; at 10 it has range(0), none.
  const rowsOf = (page: unknown) => (page === 1 ? [shop(1)] : range(total - 10).map(() => shop(11)));
  showAccounts("TIKTOK", ({ currentPage }) => pageOf(rowsOf(currentPage), total));
  await screen.findByText("Shop 1");
  fireEvent.click(screen.getByRole("button", { name: "Go to next page" }));
  await screen.findByText("Shop 11");
  // Ten accounts fill one page, so the second is gone, and Shop 1 can appear only if the table
  // turns back without a press.
  total = 10;
  await act(() => queryClient.refetchQueries());
  await screen.findByText("Shop 1");
});

test("English shows the service's own word for a state, Chinese a text, and both tell of a missing device", async () => {
  const account = (accountCode: string, authState: string) => ({
    accountCode,
    aliasName: "",
    accountEmail: null,
    marketplaceId: "uk",
    marketplaceCode: "uk",
    authState,
    initialSyncEnabled: false,
  });
  const rows = [account("V1", "expired"), account("V2", "pending_device_binding")];
  showAccounts("AMAZON_VC", () => pageOf(rows));
  await screen.findByText("V1");
  const states = () => [...document.querySelectorAll("[data-slot=badge]")].map((badge) => badge.textContent);
  expect(states()).toEqual(["expired", "Not connected"]);
  // Registered before the switch, so that English is restored for later tests even if an
  // expectation fails.
  onTestFinished(() => changeLanguage("en"));
  await act(() => changeLanguage("zh-CN"));
  expect(states()).toEqual(["授权过期", "未连接"]);
});

test("accounts of the integration platform have a table of their own, with a pager from the 21st on", async () => {
  const account = (number: number) => ({
    accountId: String(number),
    accountCode: `G${number}`,
    appId: 6,
    appCode: "AMAZON_VC",
    memberCount: 1,
    accountName: `team${number}@example.com`,
    authState: "expired",
    connectedAt: null,
  });
  let total = 20;
  const answer = () => pageOf(range(20).map(account), total);
  // The code alone would lead to the standard table; the provider overrides it.
  const { fetch } = showAccounts("AMAZON_VC", answer, { authProvider: "composio" });
  expect(await screen.findAllByText("Authorization expired")).toHaveLength(20);
  expect(fetch.mock.lastCall?.[0]).toContain("/composio/list");
  // Twenty accounts fit on one page, so there is no pager yet.
  expect(screen.queryByRole("navigation")).toBeNull();
  // 21 at twenty to a page makes two pages, though the answer still carries 20 rows.
  total = 21;
  await act(() => queryClient.refetchQueries());
  await screen.findByText("/ 2");
});

test("a Lingxing connection shows its sellers and their stores, and one without sellers stays closed", async () => {
  // With no marketplaceId, the site has to show the country's name, and 3 has to read as
  // suspended.
  const store = { accountId: 1, storeCode: "S", storeName: "", marketplaceId: "", country: "英国", platformStatus: 3 };
  const scAccounts = [
    { sellerAccountId: "1", accountName: "Acme", region: "fe", stores: [store] },
    { sellerAccountId: "2", accountName: "", region: "Moon", stores: [] },
  ];
  const connection = { credentialId: 1, credentialName: "Main", authState: "authorized", scAccounts };
  showAccounts("LINGXING", () =>
    pageOf([connection, { ...connection, credentialId: 2, credentialName: "New", scAccounts: [] }]),
  );
  // Found without a press, since the connection with sellers opens by itself.
  for (const text of ["Asia Pacific (Far East)", "Moon", "英国", "Service suspended"]) await screen.findByText(text);
  expect(screen.queryByText("No assigned accounts")).toBeNull();
  // The second toggle belongs to "New", which has no sellers.
  const [, toggle] = screen.getAllByRole("button", { name: "Toggle account" });
  fireEvent.click(toggle as HTMLElement);
  screen.getByText("No assigned accounts");
  // Presses the row and not the button, and closes what the button opened.
  fireEvent.click(screen.getByText("New"));
  expect(screen.queryByText("No assigned accounts")).toBeNull();
});
