/*
 * Tests the feed hook with fake timers and a feed that is worked by hand. The helper lets a test
 * choose the order in which live entries, a reset and the loaded history arrive, since that order
 * is what the hook must cope with. Live entries show only after the next frame.
 */
import { act, renderHook } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { ListenerSet } from "#shared/ListenerSet.ts";
import { useLogFeed } from "./useLogFeed.ts";

type Entry = { id: string; isDone?: boolean };

function followLog() {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const [entries, resets] = [new ListenerSet<[Entry]>(), new ListenerSet<[]>()];
  // Stays open until `answer`, so the history can come after live entries.
  const history = Promise.withResolvers<Entry[]>();
  const feed = {
    load: () => history.promise,
    subscribe: entries.add.bind(entries),
    subscribeReset: resets.add.bind(resets),
  };
  const draw = vi.fn(() => useLogFeed<Entry>(feed).entries);
  return {
    draw,
    shown: renderHook(draw).result,
    add: (...added: Entry[]) => {
      // Each entry gets its own `act`, so a hook that set its state per entry would be drawn for
      // each of them.
      for (const entry of added) act(() => entries.emit(entry));
    },
    reset: () => act(() => resets.emit()),
    answer: (held: Entry[]) => act(async () => history.resolve(held)),
    nextFrame: () => act(() => vi.advanceTimersByTimeAsync(100)),
  };
}

test("a burst of entries is drawn once, and only the newest thousand are kept", async () => {
  const { draw, shown, add, nextFrame } = followLog();
  // Forgets the first render, which would otherwise count.
  draw.mockClear();
  add(...Array.from({ length: 1200 }, (_, index) => ({ id: `e${index}` })));
  await nextFrame();
  expect(draw).toHaveBeenCalledOnce();
  expect([shown.current.length, shown.current[0], shown.current.at(-1)]).toEqual([
    1000,
    { id: "e1199" },
    { id: "e200" },
  ]);
});

test("an entry that ends moves to the top, and the history that comes late doesn't roll it back", async () => {
  const { shown, add, answer, nextFrame } = followLog();
  add({ id: "a" }, { id: "b" });
  await nextFrame();
  add({ id: "a", isDone: true });
  await nextFrame();
  // The old copy of "a" loses to the live one, and "old" goes below the live entries.
  await answer([{ id: "a" }, { id: "old" }]);
  expect(shown.current).toEqual([{ id: "a", isDone: true }, { id: "b" }, { id: "old" }]);
});

test("nothing from before a reset comes back", async () => {
  const { shown, add, reset, answer, nextFrame } = followLog();
  // No frame passes before the reset, so this entry is still waiting when it comes.
  add({ id: "waiting" });
  reset();
  add({ id: "new" });
  await answer([{ id: "old" }]);
  await nextFrame();
  expect(shown.current).toEqual([{ id: "new" }]);
});
