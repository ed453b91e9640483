/*
 * Checks with real timers that a second click in the same place spares the next row, while a click
 * elsewhere works at once. The small list removes a row when its button is pressed, either
 * directly or after a delay that plays the part of a slow answer.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { expect, test } from "vitest";
import { useOneRowPerPress } from "./useOneRowPerPress.ts";

/** The answer that removes a row takes as long as `waitMs` says. */
function Rows({ waitMs }: { waitMs: number }) {
  const [rows, setRows] = useState(["first", "second", "third"]);
  const remove = (row: string) => setRows((now) => now.filter((it) => it !== row));
  return (
    <ul onClickCapture={useOneRowPerPress()}>
      {rows.map((row) => (
        <li key={row}>
          <button type="button" onClick={() => (waitMs ? setTimeout(remove, waitMs, row) : remove(row))}>
            {row}
          </button>
        </li>
      ))}
    </ul>
  );
}

// 700 ms is longer than the hook's span of 500 ms, so that run passes only if the span is counted
// from the row's removal and not from the first click.
test.each([0, 700])("a second click spares the row that has slid under the pointer, after %s ms", async (waitMs) => {
  render(<Rows waitMs={waitMs} />);
  // The 20 ms on top let the removal happen and the observer hear of it before the next click.
  const pass = () => act(() => new Promise((resolve) => setTimeout(resolve, waitMs + 20)));
  const click = (row: string, clientY: number) => fireEvent.click(screen.getByText(row), { clientY });
  const left = () => screen.getAllByRole("button").map(({ textContent }) => textContent);
  click("first", 10);
  await pass();
  click("second", 10);
  await pass();
  expect(left()).toEqual(["second", "third"]);
  // Somebody quick, who means another row.
  click("third", 60);
  await pass();
  expect(left()).toEqual(["second"]);
});
