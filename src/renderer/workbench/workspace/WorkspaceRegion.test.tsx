/*
 * Renders the whole region on the real tab store and follows it through failing pages, kept input,
 * keys and the home page. `showRegion` resets the store, registers the page loaders and renders,
 * and tabs are then opened either directly in the store or through the opener that pages use. The
 * store is shared by the tests here, so each of them has to begin with `showRegion`.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { use } from "react";
import { expect, test, vi } from "vitest";
import { showLanguage } from "../../i18n/showLanguage.fixture.ts";
import { scriptPage } from "../../shell/scriptedPage.fixture.tsx";
import { Dialog } from "../../ui-kit/overlays/Dialog.tsx";
import { openTab } from "../open/openTab.ts";
import { emptyPages } from "../registry/emptyPages.fixture.ts";
import { registerWorkspacePages, type WorkspacePageLoaders } from "../registry/registerWorkspacePages.ts";
import { makeTabInput } from "../tabs/model/tabsState.fixture.ts";
import type { TabInput } from "../tabs/model/WorkspaceTabsState.ts";
import { workspaceTabs } from "../tabs/useWorkspaceTabsStore.ts";
import { WorkspaceRegion } from "./WorkspaceRegion.tsx";

function showRegion(pages: Partial<WorkspacePageLoaders> = {}) {
  scriptPage();
  // Without a layout engine an element's width reads as 0. Here each one claims 800 pixels.
  vi.spyOn(HTMLElement.prototype, "offsetWidth", "get").mockReturnValue(800);
  workspaceTabs().reset({ hydrated: true });
  // Before the render, because `RegisteredPage` looks up its loader while rendering. The test's
  // own pages replace the empty ones.
  registerWorkspacePages({ ...emptyPages, ...pages });
  render(<WorkspaceRegion />);
}

/**
 * Goes straight to the store, so that a test can pass kinds and payloads that no opener would
 * build. The async `act` also lets the page's loader settle.
 */
const open = (id: string, fields: Partial<TabInput>) =>
  act(async () => workspaceTabs().openTab(makeTabInput(id, fields)));

test("a page whose code failed to load is fetched again by Retry", async () => {
  // React logs an error that a boundary catches, which would clutter the output.
  vi.spyOn(console, "error").mockImplementation(() => {});
  // Only the first call fails. `RegisteredPage` doesn't keep a failure in its map of arrived
  // pages, so mounting it again calls the loader a second time.
  const load = vi.fn(async () => () => "Three messages").mockRejectedValueOnce(new Error("Failed to fetch"));
  showRegion({ inbox: load });
  expect(load).not.toHaveBeenCalled();
  await act(() => openTab({ kind: "inbox" }));
  await userEvent.click(await screen.findByRole("button", { name: "Retry" }));
  expect(await screen.findByText("Three messages")).toBeVisible();
});

test("a page that waits, has a wrong payload or is unknown leaves only its own panel empty", async () => {
  // Never settles, so the page that reads it with `use` stays suspended.
  const never = new Promise<string>(() => {});
  showRegion({
    browser: async () => () => use(never),
    "action-results": async () => () => "Results",
    schedule: async () => () => "Tasks",
  });
  await open("waits", { kind: "browser" });
  await open("wrong", { kind: "action-results", payload: { sessionId: "s1", turnId: "t1", extra: 1 } });
  await open("unknown", { kind: "from-a-later-version" });
  await open("later", { kind: "schedule" });
  expect(screen.getAllByRole("tab")).toHaveLength(4);
  // The panels behind the active one are hidden, and a query by role skips those unless told
  // otherwise.
  const panels = screen.getAllByRole("tabpanel", { hidden: true });
  expect(panels.map(({ textContent }) => textContent)).toEqual(["", "", "Tasks"]);
});

test("a plan's page keeps its state through a new title, but not into the next plan", async () => {
  // The input is uncontrolled: its text lives in the element, and survives only as long as React
  // doesn't replace it.
  showRegion({ plan: async () => () => <input /> });
  const openPlan = (title: string, sourceMessageId: string) =>
    act(() => openTab({ kind: "plan", params: { sessionId: "s1", sourceMessageId, title, markdown: "" } }));
  await openPlan("Plan", "m1");
  await userEvent.type(await screen.findByRole("textbox"), "edited");
  await openPlan("Better plan", "m1");
  expect(screen.getByRole("textbox")).toHaveValue("edited");
  // Another message means another plan, so the field is a new element and empty.
  await openPlan("Better plan", "m2");
  expect(screen.getByRole("textbox")).toHaveValue("");
});

test("Ctrl+W and Command+W close the active tab unless a dialog covers it, and are left alone without one; no key reloads the window", async () => {
  showRegion();
  for (const id of ["a", "b"]) await open(id, { kind: "schedule" });
  const { unmount } = render(<Dialog open title="Half a form" />);
  // `fireEvent` returns false when the default was prevented: the dialog's presence takes the key
  // from the window, yet no tab closes.
  expect(fireEvent.keyDown(document.body, { key: "w", ctrlKey: true })).toBe(false);
  unmount();
  expect(workspaceTabs().tabs).toHaveLength(2);
  // A key given here overrides the "w" below. The capital W is left alone, the next two presses
  // close b and a, and the last finds no tab and goes through to the window.
  const keys = [{ key: "W", ctrlKey: true }, { ctrlKey: true }, { metaKey: true }, { ctrlKey: true }];
  const leftAlone = keys.map((key) => fireEvent.keyDown(document.body, { key: "w", ...key }));
  expect([leftAlone, workspaceTabs().tabs]).toEqual([[true, false, false, true], []]);

  // The plain "r" at the end must get through, or nobody could type it.
  const reloads = [{ key: "F5" }, { key: "R", ctrlKey: true }, { key: "r", metaKey: true }, { key: "r" }];
  expect(reloads.map((key) => fireEvent.keyDown(document.body, key))).toEqual([false, false, false, true]);
});

test("behind the home page the tabs keep what was typed, and are reached by keyboard, in the language of the moment", async () => {
  showRegion({ settings: async () => () => <input /> });
  await act(() => openTab({ kind: "settings" }));
  fireEvent.change(await screen.findByRole("textbox"), { target: { value: "half" } });
  act(() => workspaceTabs().showHomeFallback());
  await showLanguage("zh-CN");
  // The panel is still mounted but hidden, so the query by role doesn't find it.
  expect(screen.queryByRole("tabpanel")).toBeNull();
  await userEvent.keyboard("{Tab}{Tab}{Enter}");
  // The name is in the language that was switched to while the panel was hidden.
  expect(screen.getByRole("tabpanel", { name: "设置" })).toBeVisible();
  expect(screen.getByRole("textbox")).toHaveValue("half");
});
