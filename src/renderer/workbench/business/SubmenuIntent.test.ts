/*
 * Drives SubmenuIntent with made-up rectangles and a faked clock, without any DOM. `crossAt` plays
 * the start of a pointer's way and hands back the intent with a probe, which moves the clock on
 * and then reads the branch last shown. The tests differ in what the pointer does next.
 */
import { afterEach, expect, test, vi } from "vitest";
import { type Branch, SubmenuIntent } from "./SubmenuIntent.ts";

const PANEL = { left: 224, top: 36, right: 394, bottom: 600 };

const branchAt = (id: string, top: number): Branch => ({
  id,
  trigger: { getBoundingClientRect: () => ({ left: 8, top, right: 216, bottom: top + 32 }) as never },
});
const UPPER = branchAt("upper", 200);
const LOWER = branchAt("lower", 234);

afterEach(() => void vi.useRealTimers());

/** The pointer has left the upper branch downwards, in its middle, and has come onto the lower one at `x`. */
function crossAt(x: number) {
  vi.useFakeTimers();
  let shown: string | undefined;
  const intent = new SubmenuIntent({
    measure: () => ({ panel: PANEL, content: PANEL }),
    show: (branch) => {
      shown = branch?.id;
    },
  });
  intent.enterBranch(UPPER, { x: 100, y: 220 });
  intent.leaveBranch("upper", { x: 100, y: 232 });
  intent.enterBranch(LOWER, { x, y: 240 });
  const shownAfter = (ms: number) => {
    vi.advanceTimersByTime(ms);
    return shown;
  };
  return { intent, shownAfter };
}

test("a pointer that keeps moving towards the panel may take its time over another branch", () => {
  const { intent, shownAfter } = crossAt(110);
  // Each move falls inside the safe area and starts the 200 ms wait afresh, so 199 ms after it the
  // switch is still one short.
  for (const x of [140, 170, 200]) {
    intent.movePointer({ x, y: 250 });
    expect(shownAfter(199)).toBe("upper");
  }
  intent.leaveBranch("lower", { x: 216, y: 255 });
  intent.movePointer({ x: 230, y: 260 });
  expect(shownAfter(5000)).toBe("upper");
});

test("it gets the other branch by resting there, by turning away, or by never heading for the panel", () => {
  expect(crossAt(110).shownAfter(200)).toBe("lower");
  const { intent, shownAfter } = crossAt(110);
  // From a source at x 100, x 60 is away from the panel, so the waiting branch opens without its
  // delay.
  intent.movePointer({ x: 60, y: 250 });
  expect(shownAfter(0)).toBe("lower");
  expect(crossAt(70).shownAfter(0)).toBe("lower");
});

test("the panel closes soon after it is left, however the pointer wanders, unless it comes back", () => {
  const { intent, shownAfter } = crossAt(70);
  intent.closeSoon();
  shownAfter(100);
  intent.movePointer({ x: 300, y: 300 });
  expect(shownAfter(5000)).toBe("lower");

  intent.closeSoon();
  shownAfter(100);
  // This move must not restart the running 120 ms timer: 100 + 19 still shows the branch, one more
  // closes it.
  intent.movePointer({ x: 500, y: 300 });
  expect([shownAfter(19), shownAfter(1)]).toEqual(["lower", undefined]);
});
