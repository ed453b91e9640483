/*
 * Joins the tool calls stored in a session's history with those that arrive as chat events, and
 * keeps a cursor over the joined list. Two inner hooks hold the two sources, and the outer one
 * merges them whenever either changes. While the stored calls are loading or have failed, the live
 * ones are shown alone. The cursor is a call's id and not its place, so it stays on the same call
 * while the list grows.
 */
import { useEffect, useMemo, useState } from "react";
import type { ChatRuntimeEvents } from "../../chat/runtime/registry/ChatRuntimeHandle.ts";
import type { ChatTransport } from "../../chat/runtime/transport/ChatTransport.ts";
import { buildToolPanelCalls } from "./buildToolPanelCalls.ts";
import { applyToolEvent, joinStoredAndLiveCalls } from "./liveCalls.ts";
import type { ToolPanelCall } from "./ToolPanelCall.ts";

export type HistorySource = Pick<ChatTransport, "getHistory">;
export type ToolEventSource = Pick<ChatRuntimeEvents, "onChatEvent" | "getToolEventHistory">;

/** A session's calls and the one that is shown: the newest ("real time"), or the one the user stepped to. */
export function useToolPanel(transport: HistorySource, sessionId: string, events: ToolEventSource) {
  const { stored, reload } = useStoredCalls(transport, sessionId);
  const live = useLiveCalls(events);
  const toolCalls = useMemo(() => joinStoredAndLiveCalls(Array.isArray(stored) ? stored : [], live), [stored, live]);
  const [focusedId, setFocusedId] = useState<string>();

  const lastIndex = toolCalls.length - 1;
  // Without an id, or with one that the list doesn't hold, this is -1, which means real time. An
  // empty list then has an active index of -1 and no active call.
  const focusedIndex = toolCalls.findIndex(({ toolCallId }) => toolCallId === focusedId);
  const isRealTime = focusedIndex < 0;
  const activeIndex = isRealTime ? lastIndex : focusedIndex;
  const setActiveIndex = (index: number) => setFocusedId(toolCalls[index]?.toolCallId);
  const goToRealTime = () => setFocusedId(undefined);
  return {
    toolCalls,
    activeToolCall: toolCalls[activeIndex] ?? null,
    activeIndex,
    isRealTime,
    loading: stored === "loading",
    hasFailed: stored === "failed",
    reload,
    setActiveIndex,
    stepBack: () => setActiveIndex(Math.max(0, activeIndex - 1)),
    // Stepping onto the newest call returns to real time instead of pinning it. With five calls, a
    // step from index 2 pins index 3, and the next one finds 4 >= 4 and lets go.
    stepForward: () => (activeIndex + 1 >= lastIndex ? goToRealTime() : setActiveIndex(activeIndex + 1)),
    goToRealTime,
  };
}

function useStoredCalls(transport: HistorySource, sessionId: string) {
  const [stored, setStored] = useState<ToolPanelCall[] | "loading" | "failed">("loading");
  const [reading, setReading] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each reading asks anew
  useEffect(() => {
    setStored(sessionId ? "loading" : []);
    if (!sessionId) return;
    // The cleanup turns this off, so a late answer for an earlier session or reading can't replace
    // the current state.
    let isWanted = true;
    transport.getHistory({ type: "chat-history-get", sessionId }).then(
      ({ messages }) => {
        if (!isWanted) return;
        const built = buildToolPanelCalls(messages.toReversed());
        console.info("[useToolPanel] history loaded", { sessionId, toolCallCount: built.length });
        setStored(built);
      },
      (error: unknown) => {
        if (!isWanted) return;
        console.warn("[useToolPanel] history load failed", { sessionId, error });
        setStored("failed");
      },
    );
    return () => {
      isWanted = false;
    };
  }, [transport, sessionId, reading]);
  return { stored, reload: () => setReading(reading + 1) };
}

function useLiveCalls(events: ToolEventSource): readonly ToolPanelCall[] {
  const [calls, setCalls] = useState<readonly ToolPanelCall[]>([]);
  useEffect(() => {
    // The past is read and the listener added in one synchronous run, so no event falls between
    // the two.
    const past = events.getToolEventHistory().map(({ event }) => event);
    setCalls(past.reduce(applyToolEvent, []));
    return events.onChatEvent(({ event }) => {
      if (event.type.startsWith("TOOL_CALL_")) setCalls((before) => applyToolEvent(before, event));
    });
  }, [events]);
  return calls;
}
