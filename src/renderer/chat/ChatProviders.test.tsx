/*
 * Renders a conversation inside the shell's chat environment, with a played transport in place of
 * the real agent, and feeds it recorded turns. One test checks that a returning agent gets fresh
 * runtimes, the other that a question from the agent counts as a pause.
 */
import { recordedTurns, SESSION_ID } from "@korvane/protocol/testing";
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { act, render } from "@testing-library/react";
import { StrictMode } from "react";
import { expect, onTestFinished, test, vi } from "vitest";
import { useAgentPauses } from "../files/useAgentPauses.ts";
import { ChatEnvironmentProvider } from "../shell/chat-environment/ChatEnvironmentProvider.tsx";
import { useChatEnvironmentStore } from "../shell/chat-environment/useChatEnvironmentStore.ts";
import { useShellSlots } from "../shell/slots/shellSlots.ts";
import { ChatProviders } from "./ChatProviders.tsx";
import { useChatRuntimeRegistry } from "./runtime/ChatRuntimeProvider.tsx";
import type { ChatRuntimeHandle } from "./runtime/registry/ChatRuntimeHandle.ts";
import { createPlayedTransport } from "./runtime/registry/playedTransport.fixture.ts";

/**
 * Collects the runtime at each render. StrictMode renders twice, but the set keeps a handle once,
 * so a second entry means a new runtime.
 */
function Conversation({ runtimes }: { runtimes: Set<ChatRuntimeHandle> }) {
  runtimes.add(useChatRuntimeRegistry().getOrCreateSessionRuntime(SESSION_ID));
  return null;
}

function showConversation() {
  const { onChatEvent, onChatError, onCancelResult, deliver } = createPlayedTransport();
  // Has to be in place before the render, because ChatProviders picks its transport when it first
  // renders.
  vi.stubGlobal("agentAPI", {
    chat: { onEvent: onChatEvent, onError: onChatError, onCancelResult, onResync: () => () => {} },
  });
  vi.spyOn(console, "debug").mockImplementation(() => {});
  onTestFinished(() => void vi.unstubAllGlobals().restoreAllMocks());
  useShellSlots.setState({ ChatProviders });

  const runtimes = new Set<ChatRuntimeHandle>();
  render(
    <StrictMode>
      <QueryClientProvider client={new QueryClient()}>
        {" "}
        <ChatEnvironmentProvider>
          <Conversation runtimes={runtimes} />
        </ChatEnvironmentProvider>
      </QueryClientProvider>
    </StrictMode>,
  );
  return { deliver, runtimes };
}

test("an agent that comes back starts with empty runtimes, and the old ones hear no more", () => {
  const { deliver, runtimes } = showConversation();
  const statuses = () => [...runtimes].map((runtime) => runtime.getSnapshot().state.control.sessionStatus);
  // Three events leave the turn unfinished, so the first runtime stands at "in_progress".
  deliver(...recordedTurns.plain().slice(0, 3));
  act(() => useChatEnvironmentStore.setState({ arrivals: 2 }));
  expect(statuses()).toEqual(["in_progress", "pending"]);
  deliver(...recordedTurns.plain());
  // The whole turn completes only the second runtime. Had the first still been listening, it would
  // have completed as well.
  expect(statuses()).toEqual(["in_progress", "completed"]);
});

test("open files are looked at again as the agent asks, which may be about them", () => {
  const { deliver } = showConversation();
  const turn = recordedTurns.question();
  // The store outlives a single test, so the count is compared with its value beforehand and not
  // with a fixed number.
  const { count } = useAgentPauses.getState();
  // The 1 takes in the waiting event itself: found at index 4, it makes a slice of five events. If
  // it were missing, -1 + 1 would deliver nothing and the test would fail.
  deliver(...turn.slice(0, turn.findIndex(({ event }) => event.type === "WAITING_REQUESTED") + 1));
  expect(useAgentPauses.getState().count).toBe(count + 1);
});
