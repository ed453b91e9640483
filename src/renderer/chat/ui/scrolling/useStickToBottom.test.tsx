/*
 * Tests when the scrolling hook follows new content and when it holds still. A small thread
 * component takes its height as a prop, and the layout values that jsdom lacks are faked on its
 * element. Growing the thread redraws it with a new height, which is also the content the hook
 * watches.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { useStickToBottom } from "./useStickToBottom.ts";

const VIEW_HEIGHT = 400;

function Thread({ height }: { height: number }) {
  const { containerRef, atBottom, scrollToBottom } = useStickToBottom([height]);
  return (
    <div ref={containerRef} role="log" data-height={height}>
      <button type="button" aria-expanded={false}>
        Completed
      </button>
      {!atBottom && <input type="button" value="Latest" onClick={scrollToBottom} />}
    </div>
  );
}

function showThread() {
  const { rerender } = render(<Thread height={0} />);
  const log = screen.getByRole("log");
  let top = 0;
  Object.defineProperties(log, {
    clientHeight: { value: VIEW_HEIGHT },
    scrollHeight: { get: () => Number(log.dataset.height) },
    scrollTop: {
      get: () => top,
      set(wanted) {
        // Clamps as a browser does: at a height of 1000, a wish for 1000 ends at 1000 - 400 = 600.
        top = Math.min(wanted, log.scrollHeight - VIEW_HEIGHT);
      },
    },
  });
  const growTo = (height: number) => {
    rerender(<Thread height={height} />);
    return log.scrollTop;
  };
  const scrollTo = (scrollTop: number) => {
    log.scrollTop = scrollTop;
    fireEvent.scroll(log);
  };
  return { log, growTo, scrollTo };
}

test("the view follows new content until the user scrolls up, and again from near the end or on request", () => {
  const { growTo, scrollTo } = showThread();
  expect(growTo(1000)).toBe(600);
  // 1000 - 550 - 400 leaves 50 pixels to the end, within the hook's threshold of 80, so the view
  // goes on following.
  scrollTo(550);
  expect(growTo(1500)).toBe(1100);

  // Now 200 pixels are left, which counts as having scrolled up. At 1550 of 2000 it is 50 again,
  // and the following resumes.
  scrollTo(900);
  expect(growTo(2000)).toBe(900);
  scrollTo(1550);
  expect(growTo(2500)).toBe(2100);

  scrollTo(0);
  fireEvent.click(screen.getByText("Latest"));
  expect(growTo(3000)).toBe(2600);
  expect(screen.queryByText("Latest")).toBeNull();
});

test("a turn of the wheel upwards holds the view at once, unless there is nothing above", () => {
  const { log, growTo } = showThread();
  // The content just fills the view, so scrollTop is 0 and the wheel has nowhere to go.
  growTo(VIEW_HEIGHT);
  fireEvent.wheel(log, { deltaY: -10 });
  expect(growTo(1000)).toBe(600);
  fireEvent.wheel(log, { deltaY: -10 });
  expect(growTo(1500)).toBe(600);
});

test("a jump upwards counts before the browser has told of it", () => {
  const { log, growTo } = showThread();
  growTo(2000);
  // No scroll event is fired here: the hook has to notice by itself that 100 is less than the 1600
  // it last saw.
  log.scrollTop = 100;
  expect(growTo(2500)).toBe(100);
});

test("the view also follows when a line above the text goes as more comes below", () => {
  const { log, growTo } = showThread();
  growTo(1000);
  // So the browser keeps a text in place, unless it is told not to.
  if (log.style.overflowAnchor !== "none") log.scrollTop -= 28;
  // Had the view moved to 572, that would pass for scrolling up, and with 128 pixels left to the
  // end it would stay there.
  expect(growTo(1100)).toBe(700);
});

test("what the user unfolds doesn't push its heading out of view", () => {
  const { growTo } = showThread();
  growTo(1000);
  fireEvent.click(screen.getByText("Completed"));
  expect(growTo(1500)).toBe(600);
});
