/*
 * Renders the App Store list page with answers given for the application service and for the
 * agent, and checks what a member sees. The tests cover sections and search, the merging of plugin
 * records, and what remains on the page when either source fails. Telemetry events and the tabs
 * store serve as evidence beside the drawn page.
 */
import { act, fireEvent, screen, waitFor, within } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { queryClient } from "../../../shell/operations/queryClient.ts";
import { useAppStateStore } from "../../../shell/state/useAppStateStore.ts";
import { workspaceTabs } from "../../../workbench/tabs/useWorkspaceTabsStore.ts";
import { makePlugin } from "../../plugins/service/pluginRecords.fixture.ts";
import { renderPage } from "../appStorePage.fixture.tsx";
import { AppStoreListPage } from "./AppStoreListPage.tsx";

const item = (appCode: string, appName: string, bizCategory: string, userAppStatus = "authorized") => ({
  appId: `id-${appCode}`,
  appCode,
  appType: "channel",
  appName,
  summary: "For Amazon",
  description: null,
  iconUrl: null,
  bizCategory,
  authProvider: null,
  isMine: true,
  userAppStatus,
  toolCount: 0,
  skillCount: 0,
  connection_status: "connected",
});
/**
 * Each record has a part: Amazon Ads isn't authorized, slack is on the list's excluded codes
 * although it is authorized, TikTok Shop has a category shown as it stands, and Notion is the one
 * that counts as the member's own.
 */
const APPLICATIONS = [
  item("AMAZON_ADS", "Amazon Ads", "ads", "pending_authorization"),
  item("slack", "Slack", "tool"),
  item("TIKTOK", "TikTok Shop", "9", "comingsoon"),
  item("NOTION", "Notion", "tool"),
];

/**
 * Goes from the title button up to its article, so that a text is looked for in one card and not
 * on the whole page.
 */
const cardOf = (name: string) => within(screen.getByRole("button", { name }).closest("article") as HTMLElement);

test("applications stand in their categories and among one's own, and are found by name", async () => {
  const onFiltersChange = vi.fn();
  const services = { "/app/list": () => APPLICATIONS };
  const page = <AppStoreListPage onFiltersChange={onFiltersChange} />;
  const { events } = renderPage(page, { services, agent: { "plugin.list": () => [] } });
  await screen.findByText("Amazon Ads");
  // Plugin cards are articles too but carry no data-app; the empty array makes flatMap drop them.
  const appsIn = (element: HTMLElement) =>
    within(element)
      .getAllByRole("article")
      .flatMap(({ dataset }) => dataset.app ?? []);
  // Categories come in order of first appearance after the excluded codes are gone. With slack
  // removed, "tool" first appears at Notion, hence after "9". Notion is listed twice, as the
  // member's own and in its category.
  expect(screen.getAllByRole("region").map((section) => [section.ariaLabel, ...appsIn(section)])).toEqual([
    ["My apps", "NOTION"],
    ["Marketing & Ads", "AMAZON_ADS"],
    ["9", "TIKTOK"],
    ["Productivity tools", "NOTION"],
  ]);

  // The spaces and capitals don't matter for matching, but the filter callback gets the text
  // exactly as typed.
  fireEvent.change(screen.getByLabelText("Search app name"), { target: { value: " AMAZON " } });
  expect(appsIn(document.body)).toEqual(["AMAZON_ADS"]);
  expect(screen.queryByRole("navigation")).toBeNull();
  expect(onFiltersChange).toHaveBeenCalledWith(expect.objectContaining({ search: " AMAZON " }));
  fireEvent.click(screen.getByText("Amazon Ads"));
  expect(events[0]).toEqual({ name: "appstore_app_open", properties: { app_id: "id-AMAZON_ADS" } });
  expect(workspaceTabs().tabs).toMatchObject([{ kind: "appstore-detail", payload: { appCode: "AMAZON_ADS" } }]);
  // Slack is in the service's answer, yet its excluded code keeps it out of the search as well.
  fireEvent.change(screen.getByLabelText("Search app name"), { target: { value: "slack" } });
  screen.getByText("No matching apps");
});

test("the agent's word on a plugin replaces ours, and each says where it stands", async () => {
  const plugins = [
    makePlugin({ state: "pending_auth" }),
    makePlugin({ name: "feishu", displayName: "Feishu", state: "pending_auth" }),
    makePlugin({ name: "dingtalk", displayName: "DingTalk", state: "not_installed", sortOrder: -1 }),
    makePlugin({ name: "teams", displayName: "Teams" }),
    makePlugin({ name: "sheets", displayName: "Sheets", pluginType: "office" }),
  ];
  renderPage(<AppStoreListPage />, { services: { "/app/list": () => [] }, agent: { "plugin.list": () => plugins } });
  await screen.findByText("Lark");
  // The office plugin is filtered out, and DingTalk's sort order of -1 puts it first. WeCom is the
  // built-in record, as the agent didn't name it.
  expect(screen.getAllByRole("article").map((card) => card.dataset.plugin)).toEqual(
    "dingtalk lark feishu teams wecom".split(" "),
  );
  // Lark has a wording of its own for this state, while Feishu in the same state gets the general
  // one.
  cardOf("Lark").getByText("Awaiting Lark authorization");
  cardOf("Feishu").getByText("Awaiting authorization");
  cardOf("DingTalk").getByText("Connect");
  cardOf("Teams").getByText("Coming soon");
  expect(screen.getByRole<HTMLButtonElement>("button", { name: "企业微信 CLI" }).disabled).toBe(true);
});

test("while no agent can say which plugins are connected, none is called coming soon", async () => {
  renderPage(<AppStoreListPage />, { services: { "/app/list": () => [] }, agent: { "plugin.list": () => [] } });
  act(() => useAppStateStore.getState().setAgentTrouble({ kind: "exited", detail: "" }));
  act(() => useAppStateStore.getState().setContextReady(false));
  // With the state unknown, DingTalk's card has no mark at all. WeCom isn't among the connectable
  // plugins, so its mark doesn't depend on the agent.
  expect(cardOf("钉钉 CLI").queryByText("Coming soon")).toBeNull();
  cardOf("企业微信 CLI").getByText("Coming soon");
  screen.getByText("Plugin connection status unavailable");
});

test("a list that is there stays while the service is away, and goes with the right to see it", async () => {
  const list = vi.fn((): unknown => APPLICATIONS);
  const services = { "/app/list": list };
  const { events } = renderPage(<AppStoreListPage />, { services, agent: { "plugin.list": () => [] } });
  await screen.findByText("Amazon Ads");
  // Swaps the service's answer for a bare status and refetches. Waiting for the telemetry code
  // makes sure the page has handled this failure and not the previous one.
  const readAgain = async (status: number) => {
    list.mockImplementation(() => new Response("", { status }));
    await act(() => queryClient.refetchQueries());
    // The page has drawn the failure once it has counted it.
    await waitFor(() => expect(events.at(-1)?.properties).toMatchObject({ code: `HTTP_${status}` }));
  };
  // A failed refetch leaves the earlier data in the query, so a 502 keeps the cards, whereas the
  // 403 below replaces them.
  await readAgain(502);
  screen.getByText("Amazon Ads");
  await readAgain(403);
  screen.getByText("Access forbidden");
});

test("a refused list says so; a plugin list that fails is counted once and takes nothing with it", async () => {
  const services = { "/app/list": () => new Response("", { status: 403 }) };
  const agent = { "plugin.list": () => new Error("Broken") };
  const { events } = renderPage(<AppStoreListPage />, { services, agent });
  await screen.findByText("Access forbidden");
  expect(screen.queryByText("Retry")).toBeNull();
  await screen.findByText("Plugin connection status unavailable");
  screen.getByText("钉钉 CLI");
  // Typing renders the page again with both errors still standing; the exact list of events shows
  // that neither is counted a second time.
  fireEvent.change(screen.getByLabelText("Search app name"), { target: { value: "n" } });
  await waitFor(() =>
    expect(events.map(({ properties }) => properties)).toEqual([
      { channel: "http", code: "HTTP_403" },
      { channel: "agent", code: "BROKEN" },
    ]),
  );
});
