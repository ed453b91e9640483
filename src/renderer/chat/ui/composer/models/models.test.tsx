/*
 * Runs three model selections side by side against a scripted agent and checks what they share and
 * what they keep apart. The agent's mocks answer the requests, Chat passes the catalog down
 * through ChatProvider, and both callbacks of the hooks write into one list, so that their order
 * can be checked too. The tests change mocks or call the hooks' methods, let fake time pass, and
 * compare the selections, that list or the calls that reached the agent.
 */
import type { ModelOption } from "@korvane/protocol";
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { act, renderHook } from "@testing-library/react";
import type { ReactNode } from "react";
import { expect, onTestFinished, test, vi } from "vitest";
import { pass } from "../../../../shell/scriptedPage.fixture.tsx";
import { ChatProvider } from "../../../runtime/ChatProvider.tsx";
import type { ChatTransport } from "../../../runtime/transport/ChatTransport.ts";
import { useModelCatalogQuery } from "./useModelCatalogQuery.ts";
import { useModelSelection } from "./useModelSelection.ts";

const model = (modelRef: string): ModelOption => ({
  modelRef,
  displayName: modelRef.toUpperCase(),
  availability: "unavailable",
});
const CHECK_FAILED = "Could not check or switch the model. Please try again.";

/** The composers of a session and of two new sessions, all on "deep". */
function setUp(prepare: (agent: ReturnType<typeof createAgent>) => void = () => {}) {
  // Timers are faked before anything renders, so that the catalog's refetch interval starts on the
  // fake clock. The prepare callback also runs before the render, because requests may go out as
  // soon as the hooks mount.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const agent = createAgent();
  prepare(agent);
  const transport = agent as Partial<ChatTransport> as ChatTransport;
  // A client for each test keeps a cached catalog from reaching the next one.
  const client = new QueryClient();
  const told: string[] = [];
  const onChanged = () => told.push("changed");
  const notify = (message: string) => told.push(message);
  const { result } = renderHook(
    () => ({
      session: useModelSelection(transport, "s1", "visit", onChanged, notify),
      panel: useModelSelection(transport, null, "visit", onChanged, notify),
      home: useModelSelection(transport, null, "home", onChanged, notify),
    }),
    {
      wrapper: ({ children }) => (
        <QueryClientProvider client={client}>
          <Chat transport={transport}>{children}</Chat>
        </QueryClientProvider>
      ),
    },
  );
  // In the order session, panel, home: ["deep", "swift", "swift"] means that only the two new
  // sessions have changed.
  const selected = () => Object.values(result.current).map(({ selectedModelRef }) => selectedModelRef);
  return { agent, result, told, selected };
}

function Chat({ transport, children }: { transport: ChatTransport; children: ReactNode }) {
  // This hook needs the QueryClientProvider above it, so it can't be called in setUp itself.
  const modelCatalog = useModelCatalogQuery(transport, "c1", true);
  return (
    <ChatProvider {...{ transport, modelCatalog }} revealLocalFile={() => {}}>
      {children}
    </ChatProvider>
  );
}

function createAgent() {
  return {
    listModels: vi.fn(async () => ["auto", "swift", "deep"].map(model)),
    getModelSelection: vi.fn(async (_sessionId?: string) => ({
      selectedModelRef: "deep",
      selectedModelDisplayName: "DEEP",
      autoModeEnabled: false,
    })),
    setModel: vi.fn(async (modelRef: string) => ({ modelRef, displayName: modelRef })),
  };
}

test("new sessions share a choice, a session has its own, and a refused change is taken back", async () => {
  const { agent, result, told, selected } = setUp();
  await pass();
  act(() => result.current.home.handleModelChange(model("swift")));
  expect(selected()).toEqual(["deep", "swift", "swift"]);
  // The refusal holds for one call: the panel's change to "auto" fails, both new sessions end on
  // "swift" again, and no second "changed" is told.
  agent.setModel.mockRejectedValueOnce(new Error("Not available"));
  await act(async () => result.current.panel.handleModelChange(model("auto")));
  expect([selected(), told]).toEqual([["deep", "swift", "swift"], ["changed"]]);
});

test("a session's change of model is told with one message only", async () => {
  const { result } = setUp();
  await pass();
  await act(result.current.session.loadModelList);
  await act(async () => result.current.session.handleModelChange(model("swift")));
  expect(result.current.session.pendingModelSwitch).toEqual({
    fromModelRef: "deep",
    toModelRef: "swift",
    fromDisplayName: "DEEP",
    toDisplayName: "SWIFT",
  });
  // The notice compares the last turn's model with the selected one. Once both are "swift" there
  // is nothing left to tell.
  act(() => result.current.session.setLastTurnModelRef("swift"));
  expect(result.current.session.pendingModelSwitch).toBeUndefined();
});

test("while the agent isn't ready the choice is asked for five times, and a message is held back", async () => {
  const notReady = Object.assign(new Error("Not ready"), { code: "AGENT_NOT_READY" });
  const { agent, result, told } = setUp(({ listModels, getModelSelection }) => {
    listModels.mockRejectedValue(notReady);
    getModelSelection.mockRejectedValue(notReady);
  });
  await pass(60_000);
  // New sessions ask without an id, so the filter leaves just the calls for "s1".
  expect(agent.getModelSelection.mock.calls.filter(([sessionId]) => sessionId)).toHaveLength(5);

  agent.listModels.mockResolvedValue(["auto", "deep"].map(model));
  const maySend = () => result.current.session.beforeSend({ modelRef: "deep" });
  expect([maySend(), told]).toEqual([false, [CHECK_FAILED]]);
  // Little more than a minute has passed by now, so it isn't the five-minute refetch that lets the
  // second try through.
  await pass(10);
  expect(maySend()).toBe(true);
});

test("a model that left the catalog holds the message and gives way to Auto, also for new sessions", async () => {
  const { agent, result, told, selected } = setUp();
  await pass();
  agent.listModels.mockResolvedValue(["auto", "swift"].map(model));
  // The refetch is due after five minutes, and the 10 ms more let its answer arrive. From then on
  // "deep" is missing from the catalog.
  await pass(5 * 60_000 + 10);
  const send = () => result.current.session.beforeSend({ modelRef: `${result.current.session.selectedModelRef}` });

  agent.setModel.mockRejectedValueOnce(new Error("The agent is away"));
  expect(send()).toBe(false);
  await pass();
  // Two sends in a row lead to one call of setModel. With the refused call before them, that makes
  // the 2 counted at the end.
  expect([send(), send()]).toEqual([false, false]);
  await pass();
  expect(told).toEqual([CHECK_FAILED, "Your selected model is being retired. We switched you to “Auto”."]);
  expect([selected(), send(), agent.setModel.mock.calls.length]).toEqual([["auto", "auto", "auto"], true, 2]);
});
