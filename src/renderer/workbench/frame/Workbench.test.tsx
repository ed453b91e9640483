/*
 * Runs the whole workbench against a scripted page, with the real navigation but mocks for the
 * chat and the session list. The tests act through the props those mocks last received, through
 * buttons and through events from the main process, then check the next props or the screen.
 * Stores are shared between tests, so showWorkbench resets the layout, assistant and tab stores
 * before it renders.
 */
import { QueryClientProvider } from "@tanstack/react-query";
import { act, fireEvent, render, screen } from "@testing-library/react";
import type { PropsWithChildren } from "react";
import { expect, onTestFinished, test, vi } from "vitest";
import { followChatContext } from "../../shell/chat-environment/followChatContext.ts";
import { queryClient } from "../../shell/operations/queryClient.ts";
import { ACME, BETA, beSignedIn, scriptPage } from "../../shell/scriptedPage.fixture.tsx";
import { useShellSlots } from "../../shell/slots/shellSlots.ts";
import { useAppStateStore } from "../../shell/state/useAppStateStore.ts";
import { useAssistantPanelStore } from "../assistant/useAssistantPanelStore.ts";
import { useWorkbenchLayoutBoundStore } from "../layout/useWorkbenchLayoutBoundStore.ts";
import { NavigationSidebar } from "../navigation/NavigationSidebar.tsx";
import { emptyPages } from "../registry/emptyPages.fixture.ts";
import { registerWorkspacePages } from "../registry/registerWorkspacePages.ts";
import { useWorkspaceTabsStore, workspaceTabs } from "../tabs/useWorkspaceTabsStore.ts";
import { type ChatPanelHostProps, type SessionHistoryPanelProps, useRegionSlots } from "./regionSlots.ts";
import { Workbench } from "./Workbench.tsx";

/**
 * Gives null for a missing button, so absence can be asserted; click throws instead, and so also
 * proves that the button is there.
 */
const button = (name: string) => screen.queryByRole("button", { name });
const click = (name: string) => fireEvent.click(screen.getByRole("button", { name }));
const setContextReady = (ready: boolean) => act(async () => useAppStateStore.getState().setContextReady(ready));

const wrapper = (props: PropsWithChildren) => <QueryClientProvider client={queryClient} {...props} />;

/**
 * The order matters: globals and stores first, then the regions, then sign-in and a ready context,
 * and only then the render, which finds all of it in place.
 */
async function showWorkbench({ width = 1920, platform = "linux" } = {}) {
  const page = scriptPage();
  const windowControls = { close: vi.fn(), minimize: vi.fn(), toggleFullScreen: vi.fn() };
  // These win over the scripted desktopAPI; whatever isn't named here falls through to it.
  const own: Record<string, unknown> = { platform, windowControls };
  vi.stubGlobal(
    "desktopAPI",
    new Proxy(window.desktopAPI, { get: (api, name: string) => own[name] ?? Reflect.get(api, name) }),
  );
  // Makes every look at a file fail, which the test of file opening relies on.
  vi.stubGlobal("filePreviewAPI", { stat: () => Promise.reject(new Error("The disk is gone")) });
  const folders: object[] = [];
  vi.stubGlobal("chatProjectHistoryAPI", {
    // A copy, so that a later record doesn't alter a list already handed out.
    list: async () => [...folders],
    record: async (_account: string, companyId: string, path: string) => void folders.push({ companyId, path }),
  });
  vi.stubGlobal("innerWidth", width);
  useWorkbenchLayoutBoundStore.setState(useWorkbenchLayoutBoundStore.getInitialState());
  useAssistantPanelStore.setState(useAssistantPanelStore.getInitialState());
  useWorkspaceTabsStore.setState(useWorkspaceTabsStore.getInitialState());

  // Records the props of each drawing. The input gives the chat something whose survival can be
  // checked.
  const Chat = vi.fn((_: ChatPanelHostProps) => <input aria-label="Draft" />);
  const List = vi.fn((_: SessionHistoryPanelProps) => null);
  registerWorkspacePages(emptyPages);
  useRegionSlots.setState({ NavigationSidebar, ChatPanelHost: Chat, SessionHistoryPanel: List });
  beSignedIn(ACME);
  await setContextReady(true);
  const { rerender } = await act(async () => render(<Workbench />, { wrapper }));
  return {
    ...page,
    windowControls,
    // Returns the props of the latest drawing, so call it again after each action instead of
    // keeping its result.
    chat: () => Chat.mock.lastCall?.[0] as ChatPanelHostProps,
    list: () => List.mock.lastCall?.[0] as SessionHistoryPanelProps,
    drawings: () => Chat.mock.calls.length + List.mock.calls.length,
    // The new key makes React mount the workbench afresh. A second call would pass the same key
    // and merely redraw it.
    rebuild: () => act(async () => rerender(<Workbench key="next agent context" />)),
  };
}

test("in a narrow window the buttons act on what is on screen", async () => {
  const { chat, rebuild } = await showWorkbench({ width: 1280 });
  expect([button("Expand navigation"), button("Collapse navigation"), chat().visible]).toEqual([null, null, true]);

  act(chat().actions.toggleAssistantHistory);
  expect(chat()).toMatchObject({ visible: true, historyOpen: true });
  // After the new mount the button still has to say "Hide" and close the history, so it must go by
  // what is shown.
  await rebuild();
  click("Hide assistant history");
  expect(chat()).toMatchObject({ visible: true, historyOpen: false });
});

test("the chat isn't drawn for a step of the divider, and keeps its state while it is hidden", async () => {
  const { chat, drawings } = await showWorkbench();
  const draft = screen.getByRole("textbox");
  const before = drawings();
  // Changes the layout as a drag of the divider would; the count of drawings, chat and list
  // together, must stay put.
  act(() => useWorkbenchLayoutBoundStore.getState().resizeWorkspaceAssistant({ workspaceWidth: 8, assistantWidth: 6 }));
  expect(drawings()).toBe(before);

  act(chat().actions.toggleAssistant);
  // Queries by role skip what is hidden from assistive technology, so null doesn't mean that the
  // input has left the document.
  expect(screen.queryByRole("textbox")).toBeNull();
  expect(screen.getByRole("region", { name: "Workspace" }).style.getPropertyValue("--launcher-room")).toBe("40px");
  click("Expand assistant");
  // Compares the element itself: a chat mounted anew would bring a different input.
  expect(screen.getByRole("textbox")).toBe(draft);
});

test("the chat follows the session list, and leaves its session when the company changes", async () => {
  const { chat, list, emit } = await showWorkbench();
  useShellSlots.setState({ useAssistantPanelStore });
  // Stops following once the test is over, so that it doesn't reach into the next one.
  onTestFinished(followChatContext(window.agentAPI.onContextReady));
  await emit("onContextReady", { ready: true, agentContext: ACME, contextLifecycleGeneration: 1 });
  act(() => list().onSelectSession("a"));
  act(() => list().onRenameSession("a", "Lanterns"));
  // "b" isn't the shown session, so "a" has to survive this, and also the loss and return of the
  // same context that follow.
  act(() => list().onDeleteSession("b"));
  await setContextReady(false);
  await setContextReady(true);
  expect(chat()).toMatchObject({ sessionId: "a", title: "Lanterns" });
  // Now it is the shown one, so the chat moves to a new session without a title.
  act(() => list().onDeleteSession("a"));
  expect(chat()).toMatchObject({ sessionId: null, title: undefined });

  act(() => list().onSelectSession("c"));
  await act(async () => chat().onProjectUsed({ path: "/shop", name: "shop" }));
  expect(chat().projectHistory).toEqual([{ companyId: "c1", path: "/shop" }]);
  act(() => beSignedIn(BETA));
  // Checked before the new context is announced: signing in to the other company is enough to
  // empty the project history.
  expect(chat().projectHistory).toEqual([]);
  await emit("onContextReady", { ready: true, agentContext: BETA, contextLifecycleGeneration: 2 });
  // The selected session "c" is gone only after the ready event for the other company.
  expect(chat()).toMatchObject({ sessionId: null, newSessionKey: 4 });
});

test("a plan from the main process opens as a tab, and a file that can't be opened is told", async () => {
  const { chat, emit, toasts } = await showWorkbench();
  await emit("onPlanOpen", { sessionId: "s", sourceMessageId: "m", title: "Restock" });
  expect(workspaceTabs().tabs).toMatchObject([
    { kind: "plan", title: "Restock", payload: { markdown: "", editable: true, readSessionPlanDocument: true } },
  ]);
  await emit("onFilePreviewOpen", "/a.pdf");
  await act(async () => chat().onOpenFile("/b.pdf"));
  // One for the main process's file and one for the chat's, as both fail; opening the plan adds
  // none.
  expect(toasts).toHaveLength(2);
});

test("on macOS the navigation holds the window's buttons, except in full screen", async () => {
  const { emit, windowControls } = await showWorkbench({ platform: "darwin" });
  expect(screen.queryByText("Korvane")).toBeNull();
  click("Minimize window");
  expect(windowControls.minimize).toHaveBeenCalledOnce();
  click("Collapse navigation");
  // Each click throws if its button is missing, so the pair shows that the navigation can be
  // collapsed and brought back.
  click("Expand navigation");

  await emit("onFullScreenChanged", true);
  click("Collapse navigation");
  // In full screen the window's buttons are gone, but the way to expand the navigation must
  // remain.
  expect([button("Close window"), button("Expand navigation")]).toEqual([null, expect.anything()]);
});
