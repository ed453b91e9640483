/*
 * Checks the drop zone hook through a small component that spreads its `dropProps` on a div and
 * shows a status element during a drag. One test plays enter and leave events to see when the
 * notice comes and goes; the other nests two zones and looks at whose callback a drop reaches.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import type { ReactNode } from "react";
import { expect, test, vi } from "vitest";
import { type FileDropZoneOptions, useFileDropZone } from "./useFileDropZone.ts";

const file = new File([], "prices.csv");
const withFile = { dataTransfer: { types: ["Files"], files: [file] } };

function Zone({ children, ...options }: FileDropZoneOptions & { children: ReactNode }) {
  const { isDragging, dropProps } = useFileDropZone(options);
  return (
    <div {...dropProps}>
      {children}
      {isDragging && <p role="status" />}
    </div>
  );
}

test("files, not text, show the notice; it stays between the zone's elements and goes with the drag", () => {
  render(
    <Zone enabled onFiles={() => {}}>
      <p>first</p>
      <p>second</p>
    </Zone>,
  );
  const [first, second] = [screen.getByText("first"), screen.getByText("second")];
  const isShown = () => screen.queryByRole("status") !== null;
  fireEvent.dragEnter(first, { dataTransfer: { types: ["text/plain"] } });
  expect(isShown()).toBe(false);

  // As in a browser, the second element is entered before the first is left, so one leave must not
  // hide the notice.
  fireEvent.dragEnter(first, withFile);
  fireEvent.dragEnter(second, withFile);
  fireEvent.dragLeave(first, withFile);
  expect(isShown()).toBe(true);
  fireEvent.dragLeave(second, withFile);
  expect(isShown()).toBe(false);

  fireEvent.dragEnter(first, withFile);
  fireEvent.blur(window);
  expect(isShown()).toBe(false);
});

test.each([true, false])("only the innermost enabled zone takes a drop (inner one enabled: %s)", (enabled) => {
  const [outer, inner, element] = [vi.fn(), vi.fn(), vi.fn()];
  render(
    <Zone enabled onFiles={outer}>
      <Zone enabled={enabled} onFiles={inner}>
        <p>target</p>
      </Zone>
    </Zone>,
  );
  screen.getByText("target").addEventListener("drop", element);
  fireEvent.drop(screen.getByText("target"), withFile);
  const [taker, other] = enabled ? [inner, outer] : [outer, inner];
  // The taker is called once, with a list of the one file. The target's own listener hears
  // nothing, as the zone stops the drop on its way down.
  expect([taker.mock.calls, other.mock.calls, element.mock.calls]).toEqual([[[[file]]], [], []]);
});
