/*
 * Drives the sidebar by roles and labels, as a user would, and checks the tabs that open, the rows
 * that are marked and the messages shown. `prepare` puts the stores back and signs in, and
 * `showSidebar` or a direct render then mounts the part under test. The bridge calls are scripted,
 * so a test sets an answer before the step that asks for it.
 */
import { QueryClientProvider } from "@tanstack/react-query";
import { act, fireEvent, render, screen, within } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import type { PropsWithChildren } from "react";
import { expect, test } from "vitest";
import { useInboxBadgeStore } from "../../shell/inbox/useInboxBadgeStore.ts";
import { queryClient } from "../../shell/operations/queryClient.ts";
import { ACME, BETA, beSignedIn, scriptPage } from "../../shell/scriptedPage.fixture.tsx";
import { useAppStateStore } from "../../shell/state/useAppStateStore.ts";
import { type BoardTreeNavProps, useRegionSlots } from "../frame/regionSlots.ts";
import { useWorkbenchLayoutBoundStore } from "../layout/useWorkbenchLayoutBoundStore.ts";
import { openWorkspaceTarget } from "../open/openWorkspaceTarget.ts";
import { activeTabOf } from "../tabs/model/WorkspaceTabsState.ts";
import { useWorkspaceTabsStore, workspaceTabs } from "../tabs/useWorkspaceTabsStore.ts";
import { AiSidebar } from "./AiSidebar.tsx";
import { NavigationSidebar } from "./NavigationSidebar.tsx";
import { sidebarItems } from "./sidebarItems.ts";

const wrapper = (props: PropsWithChildren) => <QueryClientProvider client={queryClient} {...props} />;
/**
 * Waits for the element to appear, so it also works for menu items and dialogs that an earlier
 * press brings up.
 */
const press = async (role: string, name: string | RegExp) => userEvent.click(await screen.findByRole(role, { name }));
/**
 * Lists the link texts in document order. Left out, `current` filters nothing; with "page" it
 * keeps the links marked as the current page.
 */
const links = (current?: "page") => screen.queryAllByRole("link", { current }).map((link) => link.textContent);

/**
 * Fills the board tree's slot: its text reveals which node it was given, and a press on it asks
 * the column to close.
 */
function Tree({ selectedNodeId, onClose }: BoardTreeNavProps) {
  return (
    <button type="button" onClick={onClose}>
      Tree at {selectedNodeId}
    </button>
  );
}

function prepare(access?: object) {
  const page = scriptPage();
  useWorkspaceTabsStore.setState(useWorkspaceTabsStore.getInitialState());
  // The fixed width keeps the layout independent of the test environment's own window size.
  useWorkbenchLayoutBoundStore.setState({ ...useWorkbenchLayoutBoundStore.getInitialState(), viewportWidth: 1920 });
  useInboxBadgeStore.getState().reset();
  useAppStateStore.getState().completeBootstrap();
  // Comes after the resets, which would otherwise undo what signing in sets up. `access` lets a
  // test choose apps, roles or resource codes.
  beSignedIn(ACME, access);
  return page;
}

function showSidebar() {
  const frame = { isMac: false, isMacFullScreen: false, showCollapsedToggle: false, onToggleMode() {} };
  // The async `act` also lets promises that are already settled, such as scripted bridge answers,
  // take effect before the test goes on.
  return act(async () => render(<NavigationSidebar mode="expanded" {...frame} />, { wrapper }));
}

async function choose(item: string | RegExp): Promise<void> {
  await press("button", /Open account menu/);
  await press("menuitem", item);
}

test("the pages open from the rail, which marks the one in front and counts the inbox", async () => {
  prepare();
  await showSidebar();
  // 150 is above the badge's limit of 99, so the link's text becomes "Inbox" followed directly by
  // "99+".
  act(() => useInboxBadgeStore.getState().setUnreadCount(150));
  expect(links()).toEqual(["Home", "AI Browser", "Inbox99+", "Analysis", "Scheduled tasks", "Skills", "App Store"]);
  expect(links("page")).toEqual(["Home"]);
  await press("link", "Scheduled tasks");
  expect(links("page")).toEqual(["Scheduled tasks"]);
  // The detail page has no link of its own, so the mark goes to the App Store link.
  act(() => void openWorkspaceTarget({ kind: "appstore-detail", params: { appCode: "shop" } }));
  expect(links("page")).toEqual(["App Store"]);
  await choose("Settings");
  // No link in the list stands for the settings page, so none may be marked.
  expect(links("page")).toEqual([]);
  await press("link", "Home");
  expect(links("page")).toEqual(["Home"]);
});

test("a group with visible pages folds in the column, and is a menu in the rail", async () => {
  prepare();
  // Copies the groups with their items forced visible, so the test does not depend on which are
  // hidden and the shared list stays as it is.
  const groups = sidebarItems.groups.map((group) => ({
    ...group,
    children: group.children.map((item) => ({ ...item, hiddenInSidebar: false })),
  }));
  const items = { main: [], groups, topLevel: [] };
  const { rerender } = render(<AiSidebar collapsed={false} items={items} />);
  expect(links()).toEqual(["Product management", "Finance management"]);
  await press("button", "Collapse Workhub");
  expect(links()).toEqual([]);
  // Rendering the same place collapsed replaces the folded heading with a menu button, so the fold
  // has no effect on the items offered.
  rerender(<AiSidebar collapsed items={items} />);
  await press("button", "Workhub");
  await press("menuitem", "Finance management");
  expect(activeTabOf(workspaceTabs())?.kind).toBe("workhub/finance-management");
});

test("a favorite opens its board beside the tree, can be removed, and never shows in another company", async () => {
  const { bridge } = prepare();
  useRegionSlots.setState({ BoardTreeNav: Tree });
  const sales = { itemId: "b1", data: { name: "Sales", url: "/bi/sales" } };
  // The second favorite has no data, and its row falls back to the item's id, as the "Remove b2"
  // button below shows.
  bridge("list").mockResolvedValue([sales, { itemId: "b2", data: null }]);
  await showSidebar();
  await press("button", "Sales");
  expect(activeTabOf(workspaceTabs())?.payload).toEqual({ nodeId: "b1", name: "Sales", url: "/bi/sales" });
  // This press closes the tree and leaves the edge button. The next one brings the tree back with
  // the same node selected.
  await press("button", "Tree at b1");
  await press("button", "Show boards");
  expect(screen.getByText("Tree at b1")).toBeVisible();

  // The list leaves out b2 only once `remove` has run, so fetching it too early would keep the
  // row.
  bridge("remove").mockImplementation(async () => bridge("list").mockResolvedValue([sales]));
  await press("button", "Remove b2 from favorites");
  expect(bridge("remove")).toHaveBeenCalledWith("dashboard", "b2");
  await expect.poll(() => screen.queryByText("b2")).toBeNull();

  // The list fails for the second company, so the empty text shows that the first company's
  // favorites are not carried over.
  bridge("list").mockRejectedValue(new Error("busy"));
  await act(async () => beSignedIn(BETA));
  expect(screen.getByText("No favorites yet")).toBeVisible();
});

test("the business rail follows the tab in front, hands icons down, and says what is missing", async () => {
  // Builds an app or menu node whose id, code and name are the same. It has no path unless
  // `fields` gives one.
  const named = (code: string, fields: object = {}) => ({ id: code, code, name: code, routingPath: null, ...fields });
  const disputes = named("Disputes", { routingPath: "/erp/disputes" });
  // The icon is set on Finance alone, two levels above Disputes, and the tab opened for Disputes
  // must still carry it.
  const finance = named("Finance", {
    icon: "https://a.example/f.png",
    children: [named("Invoices", { children: [disputes] })],
  });
  const bare = named("Bare");
  // Bare comes first and has no menus, so the business rail starts with the empty message.
  prepare({ businessApps: [bare, named("Vendor", { resourceTree: [finance] })] });
  await showSidebar();
  const selector = () => screen.getByRole("button", { name: /Select business app/ });
  await press("tab", "Business");
  expect(screen.getByRole("status")).toHaveTextContent(
    /^No menus availableContact an administrator for configuration.$/,
  );

  await userEvent.click(selector());
  await press("menuitem", "Vendor");
  fireEvent.click(screen.getByRole("button", { name: "Finance" }));
  fireEvent.click(within(screen.getByRole("menu", { name: "Finance menu" })).getByText("Disputes"));
  const tab = activeTabOf(workspaceTabs());
  const businessAccess = { menuIcon: "https://a.example/f.png", resourceId: "Disputes" };
  expect(tab).toMatchObject({ groupKey: "business:Vendor", payload: { url: "/erp/disputes", businessAccess } });

  // Leaves the Vendor tab before Bare is chosen, so that activating the tab again is what turns
  // the selector back to Vendor.
  act(() => workspaceTabs().showHomeFallback());
  await userEvent.click(selector());
  await press("menuitem", "Bare");
  act(() => workspaceTabs().activateTab(String(tab?.id)));
  expect(selector()).toHaveTextContent("Vendor");
  // Vendor is no longer among the apps, so the selector has to fall back to the one that is left.
  act(() => beSignedIn(ACME, { businessApps: [bare] }));
  expect(selector()).toHaveTextContent("Bare");
  // For an admin the empty message holds a button to the management pages, where the earlier user
  // was told to contact an administrator.
  act(() => beSignedIn(ACME, { roles: ["admin"] }));
  expect(within(screen.getByRole("status")).getByRole("button")).toHaveTextContent("Enterprise management");
});

test("the account menu tells what went wrong: an update check, the help pages, the console, a log-out", async () => {
  const { bridge, toasts } = prepare({ resourceCodes: ["role:manage"] });
  await showSidebar();
  // The one-time answers are used up in call order: a failure, then busy, up to date and
  // available, which gives the first four messages.
  bridge("check").mockRejectedValueOnce(new Error("No handler"));
  for (const status of ["busy", "not-available", "available"])
    bridge("check").mockResolvedValueOnce({ status, version: "2.0.0" });
  for (let round = 0; round < 4; round++) await choose("Check for Updates");
  bridge("openExternal").mockRejectedValue(new Error("No browser"));
  await choose("Help");
  // `openExternal` still rejects from the step before. Now the token call fails as well, and the
  // message is the same as for Help.
  bridge("getRefreshToken").mockRejectedValue(new Error("Locked"));
  await choose("Enterprise management");
  bridge("logout").mockRejectedValue(new Error("Refused"));
  await choose("Log out");
  await press("button", "Confirm log out");
  // Compares the whole list, so a message too many or in the wrong order fails as well.
  expect(toasts).toEqual([
    "Network error.",
    "Update is already in progress",
    "You're up to date",
    "New version 2.0.0 available",
    "Unable to open the browser",
    "Unable to open the browser",
    "Log out failed",
  ]);
  // After the failure the dialog is still there and its button can be pressed again.
  expect(screen.getByRole("button", { name: "Confirm log out" })).toBeEnabled();
});
