/*
 * Drives useVisibleTaskSteps through one sequence of states on a fake clock. Each expectation
 * starts from what the previous rerender left, so their order is part of the test.
 */
import type { TodoItem } from "@korvane/protocol";
import { act, renderHook } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { type ChatRuntimeState, initialChatRuntimeState } from "../state/ChatRuntimeState.ts";
import { useVisibleTaskSteps } from "./useVisibleTaskSteps.ts";

/**
 * Describes a running session with a live card of a single step; the given fields go last and
 * override the rest.
 */
function running(status: TodoItem["status"], fields: Partial<ChatRuntimeState> = {}): ChatRuntimeState {
  const items = [{ id: "1", subject: "Check", description: null, status }];
  return {
    ...initialChatRuntimeState,
    control: { ...initialChatRuntimeState.control, sessionStatus: "in_progress" },
    todoCard: { listId: "list", goal: "Review", status: "active", currentTodoId: null, items },
    hasLiveTodoCard: true,
    ...fields,
  };
}

test("steps show while one is open, and for a second after the last is done", () => {
  vi.useFakeTimers();
  // Registered before the first assertion, so that a failing one still gives the real timers back.
  onTestFinished(() => void vi.useRealTimers());
  const { result, rerender } = renderHook(useVisibleTaskSteps, { initialProps: running("completed") });
  const shownFor = (state: ChatRuntimeState) => {
    rerender(state);
    return result.current.map(({ status }) => status);
  };
  // Already completed at mount, the step was never seen open and doesn't linger.
  expect(result.current).toEqual([]);
  expect(shownFor(running("in_progress", { hasLiveTodoCard: false }))).toEqual([]);
  expect(shownFor(running("in_progress"))).toEqual(["running"]);
  expect(shownFor(running("completed"))).toEqual(["completed"]);
  // The act call lets React apply the timer's update before the result is read.
  act(() => vi.advanceTimersByTime(1000));
  expect(result.current).toEqual([]);
  expect(shownFor(running("pending"))).toEqual(["pending"]);
  // The step was showing as pending, yet a completed card of another turn gets no extra second.
  expect(shownFor(running("completed", { todoCardTurnId: "another" }))).toEqual([]);
});
