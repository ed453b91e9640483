import { act, render, renderHook } from "@testing-library/react";
import { useEffect } from "react";
import { expect, onTestFinished, test, vi } from "vitest";
import { setCurrentAccessToken } from "../http/heldSession.ts";
import { queryClient } from "../operations/queryClient.ts";
import { ACME, BETA, beSignedIn, scriptPage } from "../scriptedPage.fixture.tsx";
import { fillShellSlots } from "../slots/shellSlots.ts";
import type { AssistantPanel } from "../slots/WorkbenchSlots.ts";
import { useAppStateStore } from "../state/useAppStateStore.ts";
import { ChatEnvironmentProvider } from "./ChatEnvironmentProvider.tsx";
import { followChatContext } from "./followChatContext.ts";
import { createFeedbackSyncHandler } from "./turnFeedback.ts";
import { useChatEnvironmentStore } from "./useChatEnvironmentStore.ts";
import { useToolPresentationSync } from "./useToolPresentationSync.ts";

const Chat = ({ onMount }: { onMount(): void }) => void useEffect(onMount, [onMount]);

test("each new generation mounts the chat anew; only another company's also resets it", async () => {
  const page = scriptPage();
  const [resetForNewContext, onMount] = [vi.fn(), vi.fn()];
  const panel = { resetForNewContext } as Partial<AssistantPanel> as AssistantPanel;
  fillShellSlots({ useAssistantPanelStore: { getState: () => panel }, chatQueryKeys: { all: ["chat"] } });
  onTestFinished(followChatContext());
  render(
    <ChatEnvironmentProvider>
      <Chat onMount={onMount} />
    </ChatEnvironmentProvider>,
  );
  queryClient.setQueryData(["chat", "sessions"], []);

  const story = [];
  for (const [contextLifecycleGeneration, agentContext] of [
    [1, ACME],
    [2, ACME],
    [1, BETA],
    [3, BETA],
  ]) {
    await page.emit("onContextReady", { ready: true, agentContext, contextLifecycleGeneration });
    story.push([onMount.mock.calls.length, resetForNewContext.mock.calls.length]);
  }
  expect(story).toEqual([
    [2, 0],
    [3, 0],
    [3, 0],
    [4, 1],
  ]);
  expect(queryClient.getQueryData(["chat", "sessions"])).toBeUndefined();
});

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
  for (const [contextLifecycleGeneration, snapshotGeneration, schemaVersion] of [
    [4, 5, 1],
    [4, 5, 2],
    [3, 9, 2],
  ]) {
    const payload = { contextLifecycleGeneration, snapshotGeneration, snapshot: { schemaVersion, entries: [] } };
    await page.emit("onToolPresentationUpdated", { payload });
  }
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
  setCurrentAccessToken("token-2");
  await copy(feedback);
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
