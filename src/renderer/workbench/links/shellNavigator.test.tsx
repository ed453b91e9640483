/*
 * Checks that links wait until the window is ready, that they are replayed then, and how pages,
 * chats and bad links differ. Each test runs the real navigator over the real stores, with
 * PendingNavigationReplay mounted to open what was held. `reach` meets the readiness conditions
 * one at a time, so a test can stop at any point between them and look at the tabs and the pending
 * slots.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { beforeEach, expect, test } from "vitest";
import type { AgentTrouble } from "#shared/agent/agentStates.ts";
import { ACME, beSignedIn, scriptPage } from "../../shell/scriptedPage.fixture.tsx";
import { getAppState, useAppStateStore } from "../../shell/state/useAppStateStore.ts";
import { useAssistantPanelStore } from "../assistant/useAssistantPanelStore.ts";
import { useWorkbenchLayoutBoundStore } from "../layout/useWorkbenchLayoutBoundStore.ts";
import { useWorkspaceTabsStore, workspaceTabs } from "../tabs/useWorkspaceTabsStore.ts";
import { AppLink } from "./AppLink.tsx";
import { PendingNavigationReplay } from "./PendingNavigationReplay.ts";
import { shellNavigator } from "./shellNavigator.ts";

/**
 * Hands back the navigator's result, so a test can compare it as well as wait for it.
 */
const follow = (url: string) => act(() => shellNavigator.openEntry({ source: "deeplink", url }));
const openKinds = () => workspaceTabs().tabs.map(({ kind }) => kind);
const STEPS = {
  signIn: () => beSignedIn(ACME),
  agent: () => useAppStateStore.getState().setContextReady(true),
  tabs: () => useWorkspaceTabsStore.setState({ hydrated: true }),
  layout: () => useWorkbenchLayoutBoundStore.getState().initialize(ACME),
};
async function reach(...steps: (keyof typeof STEPS)[]) {
  // Each step has its own `act`, so the effects of one condition have run before the next one is
  // met.
  for (const step of steps) await act(async () => STEPS[step]());
}

beforeEach(() => {
  scriptPage();
  useWorkspaceTabsStore.setState(useWorkspaceTabsStore.getInitialState());
  useAssistantPanelStore.setState(useAssistantPanelStore.getInitialState());
  // The stores outlive a test, so they are put back before the replay mounts. With the null scope
  // the layout does not count as restored for ACME until the `layout` step.
  useWorkbenchLayoutBoundStore.getState().initialize(null);
  useAppStateStore.getState().completeBootstrap();
  render(<PendingNavigationReplay />);
});

// Each of the three conditions comes last once, which shows that each can hold the links back
// alone.
test.each([
  ["agent", "tabs", "layout"],
  ["layout", "agent", "tabs"],
  ["tabs", "layout", "agent"],
] as const)("after %s and %s, the last link of each channel still waits for %s", async (first, second, last) => {
  // Skills and inbox are both workspace links, and that channel holds one: the later link replaces
  // the earlier. The conversation has a slot of its own and survives both.
  await follow("korvane://skills");
  await follow("korvane://conversation?sessionId=s");
  await reach("signIn", first, second);
  expect(await follow("korvane://inbox")).toEqual({ ok: false, reason: "workbench-not-ready" });
  expect([openKinds(), useAssistantPanelStore.getState().selectedSessionId]).toEqual([[], null]);

  await reach(last);
  expect(openKinds()).toEqual(["inbox"]);
  expect(useAssistantPanelStore.getState()).toMatchObject({ selectedSessionId: "s", newSessionKey: 1 });
  expect(useWorkbenchLayoutBoundStore.getState().pinnedZone).toBe("assistant");
  expect(getAppState().pendingNavigation).toEqual({ workspace: null, assistant: null });
});

test("once the agent is in trouble, pages open from outside and chats wait for it", async () => {
  const setTrouble = (trouble: AgentTrouble | null) => useAppStateStore.getState().setAgentTrouble(trouble);
  await reach("signIn", "tabs", "layout");
  await follow("korvane://settings");
  // The agent is neither ready nor in trouble yet, so even a page has to wait.
  expect(openKinds()).toEqual([]);
  await act(async () => setTrouble({ kind: "exited", detail: "" }));
  expect(openKinds()).toEqual(["settings"]);
  await follow("korvane://appstore");
  await follow("korvane://conversation?sessionId=s");
  expect([openKinds(), useAssistantPanelStore.getState().selectedSessionId]).toEqual([["settings", "appstore"], null]);
  // The chat is released by the agent's context becoming ready; the test takes the trouble away
  // after that.
  await reach("agent");
  expect(useAssistantPanelStore.getState().selectedSessionId).toBe("s");
  act(() => setTrouble(null));
});

test("a link that opens nothing stays held; one that can't be read or isn't allowed opens an error page", async () => {
  // This link can be read but opens no page, so it must still be in the workspace slot once all
  // conditions are met.
  await follow("korvane://starred?resourceId=r");
  expect(await follow("korvane://nowhere")).toEqual({ ok: false, reason: "parse-failed" });
  await reach("signIn", "agent", "tabs", "layout");
  expect(getAppState().pendingNavigation.workspace?.target.kind).toBe("starred");

  await follow("korvane://nowhere");
  const target = { kind: "erp", params: { url: "https://elsewhere.example", name: "Orders" } } as const;
  // `openRoute` takes a finished route, so the refusal comes from the access check and not from
  // parsing.
  await act(() => shellNavigator.openRoute({ channel: "workspace", target }));
  expect(openKinds()).toEqual(["error/404", "error/403"]);
});

test("a plain click on a link opens its page also while the agent is down; other clicks are left alone", async () => {
  // Nothing but the sign-in has happened, and the plain click at the end must open its page all
  // the same.
  await reach("signIn");
  // The scheme is in capitals, and the link still has to be recognized as an internal one.
  const href = "APP://workspace/settings";
  render(
    <>
      <AppLink href={href} target="_blank" />
      <AppLink href={href} download />
      <AppLink href={href} onClick={(event) => event.preventDefault()} />
      <AppLink href={href}>Settings</AppLink>
    </>,
  );
  // The first three links have no text, so the empty name finds them and leaves out "Settings".
  for (const link of screen.getAllByRole("link", { name: "" })) fireEvent.click(link);
  fireEvent.click(screen.getByText("Settings"), { ctrlKey: true });
  expect(openKinds()).toEqual([]);

  // `fireEvent.click` returns false when a handler prevented the default, so false means the
  // application took the click over.
  const isLeftToBrowser = fireEvent.click(screen.getByText("Settings"));
  expect([isLeftToBrowser, openKinds()]).toEqual([false, ["settings"]]);
});
