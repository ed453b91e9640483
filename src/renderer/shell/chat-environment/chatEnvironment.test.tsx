/*
 * Tests how the chat follows the agent and the session: remounting, resetting, tool presentation
 * and feedback. The agent's context events and the page's own readiness are separate signals that
 * may come in either order, so the tests send them one by one. Stores and the query client are
 * module-wide, which is why the tests set the parts they rely on first.
 */
import type { AppContext } from "@korvane/protocol";
import { act, render, renderHook } from "@testing-library/react";
import { useEffect } from "react";
import { expect, onTestFinished, test, vi } from "vitest";
import { setCurrentAccessToken } from "../http/heldSession.ts";
import { queryClient } from "../operations/queryClient.ts";
import { ACME, BETA, beSignedIn, scriptPage } from "../scriptedPage.fixture.tsx";
import { quietSlots } from "../slots/quietSlots.fixture.ts";
import { useShellSlots } from "../slots/shellSlots.ts";
import type { AssistantPanel } from "../slots/WorkbenchSlots.ts";
import { useAppStateStore } from "../state/useAppStateStore.ts";
import { ChatEnvironmentProvider } from "./ChatEnvironmentProvider.tsx";
import { followChatContext } from "./followChatContext.ts";
import { createFeedbackSyncHandler } from "./turnFeedback.ts";
import { useChatEnvironmentStore } from "./useChatEnvironmentStore.ts";
import { useToolPresentationSync } from "./useToolPresentationSync.ts";

/**
 * Renders nothing. The spy keeps its identity, so the effect runs once per mount and its calls
 * count mounts.
 */
const Chat = ({ onMount }: { onMount(): void }) => void useEffect(onMount, [onMount]);

test("pages wait for the agent as they are, and a company switch mounts them anew once, when both have arrived", async () => {
  const page = scriptPage();
  const [resetForNewContext, onMount] = [vi.fn(), vi.fn()];
  const panel = { resetForNewContext } as Partial<AssistantPanel> as AssistantPanel;
  useShellSlots.setState({
    useAssistantPanelStore: { getState: () => panel },
    chatQueryKeys: quietSlots.chatQueryKeys,
  });
  beSignedIn(ACME);
  onTestFinished(followChatContext(window.agentAPI.onContextReady));
  render(
    <ChatEnvironmentProvider>
      <Chat onMount={onMount} />
    </ChatEnvironmentProvider>,
  );
  // Stands for one company's cached chats, which must be gone after the switch.
  queryClient.setQueryData(["chat", "sessions"], []);

  const story: number[][] = [];
  // Sends the agent's event before the page's readiness and records the totals so far as [mounts,
  // resets].
  async function step(agentContext: AppContext | null, contextLifecycleGeneration: number, contextReady: boolean) {
    const ready = agentContext !== null;
    await page.emit("onContextReady", { ready, agentContext, contextLifecycleGeneration });
    act(() => useAppStateStore.getState().setContextReady(contextReady));
    story.push([onMount.mock.calls.length, resetForNewContext.mock.calls.length]);
  }
  // The provider was mounted before the agent was ready and has already taken the key of the next
  // arrival, so this first one doesn't remount it.
  await step(ACME, 1, true);
  // Losing the agent resets nothing, as it may come back to the same context.
  await step(null, 2, false);
  // The agent is at the new company while the page isn't ready: the chats are reset at once, but
  // the remount waits.
  await step(BETA, 3, false);
  act(() => beSignedIn(BETA));
  // The context is already known, so there is no second reset; the page's readiness counts as an
  // arrival and brings the second mount.
  await step(BETA, 3, true);
  expect(story).toEqual([
    [1, 0],
    [1, 0],
    [1, 1],
    [2, 1],
  ]);
  expect(queryClient.getQueryData(["chat", "sessions"])).toBeUndefined();

  // Whoever signs in next sees none of them, even before the agent has followed.
  act(() => beSignedIn(ACME));
  // The agent still belongs to the other company here. The change of session alone causes the
  // second reset.
  expect(resetForNewContext).toHaveBeenCalledTimes(2);
});

test("a chat that was opened before the agent was there is reset and mounted anew", async () => {
  const page = scriptPage();
  const onMount = vi.fn();
  // A selected session counts as a leftover when no context has been seen yet, which is what
  // triggers the reset.
  const panel = { selectedSessionId: "s1", resetForNewContext: () => {} } as Partial<AssistantPanel> as AssistantPanel;
  useShellSlots.setState({ useAssistantPanelStore: { getState: () => panel } });
  beSignedIn(ACME);
  onTestFinished(followChatContext(window.agentAPI.onContextReady));
  render(
    <ChatEnvironmentProvider>
      <Chat onMount={onMount} />
    </ChatEnvironmentProvider>,
  );
  // Readiness comes first this time. It uses up the arrival the provider waited for, so the second
  // mount must come from the event that follows.
  act(() => useAppStateStore.getState().setContextReady(true));
  await page.emit("onContextReady", { ready: true, agentContext: ACME, contextLifecycleGeneration: 1 });
  expect(onMount).toHaveBeenCalledTimes(2);
});

// The schema version marks which snapshot was kept: 1 is from the first event, 2 from the answer.
// An answer numbered 4 is older than the event's 5 and loses; one numbered 5 replaces it.
test.each([
  { answered: 4, kept: { snapshotGeneration: 5, snapshot: { schemaVersion: 1 } } },
  { answered: 5, kept: { snapshotGeneration: 5, snapshot: { schemaVersion: 2 } } },
])("events need a higher number of this context, an answer an equal one: $answered", async ({ answered, kept }) => {
  const page = scriptPage();
  const answer = Promise.withResolvers();
  page.bridge("control").mockReturnValue(answer.promise);
  useChatEnvironmentStore.setState({ generation: 4 });
  useAppStateStore.getState().setContextReady(true);
  renderHook(useToolPresentationSync);
  // The first event is accepted. The second repeats number 5 and is ignored, and the third is
  // ignored despite its 9 because it belongs to generation 3, not 4.
  for (const [contextLifecycleGeneration, snapshotGeneration, schemaVersion] of [
    [4, 5, 1],
    [4, 5, 2],
    [3, 9, 2],
  ]) {
    const payload = { contextLifecycleGeneration, snapshotGeneration, snapshot: { schemaVersion, entries: [] } };
    await page.emit("onToolPresentationUpdated", { payload });
  }
  // Answered after the events, so the answer meets a snapshot that is already stored.
  await act(async () =>
    answer.resolve({ ok: true, data: { schemaVersion: 2, entries: [], snapshotGeneration: answered } }),
  );
  expect(useChatEnvironmentStore.getState().toolPresentation).toMatchObject(kept);
});

test("feedback is copied with the token of the click, and not at all after a company switch", async () => {
  const { bridge, fetch } = scriptPage();
  beSignedIn(ACME);
  bridge("getAppIdentity").mockResolvedValue({ appVersion: "1.0.0", arch: "x64" });
  fetch.mockResolvedValue(Response.json({ success: true, data: { id: "f1", created: true, sync_status: "pending" } }));
  const feedback = {
    sessionId: "s1",
    turnId: "t1",
    value: "up",
    feedbackSurface: "turn_end",
    terminalStatus: "completed",
  } as const;
  const copy = createFeedbackSyncHandler();
  // Replaces the token after the handler was made. The request below must still carry the one held
  // when it was created.
  setCurrentAccessToken("token-2");
  await copy(feedback);
  // The same handler now belongs to a company that was left, so its second call must not reach
  // fetch.
  beSignedIn(BETA);
  await copy(feedback);

  expect(fetch).toHaveBeenCalledOnce();
  const { headers, body } = fetch.mock.lastCall?.[1] ?? {};
  expect(new Headers(headers).get("authorization")).toBe("Bearer token-1");
  expect(JSON.parse(String(body))).toMatchObject({
    company_name: "Company c1",
    display_name: "Ann Lee",
    tags: [],
    reason: null,
    error_code: null,
  });
});
