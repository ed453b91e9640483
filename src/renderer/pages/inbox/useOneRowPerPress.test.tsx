import { fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { expect, test } from "vitest";
import { useOneRowPerPress } from "./useOneRowPerPress.ts";

function Rows() {
  const [rows, setRows] = useState(["first", "second", "third"]);
  return (
    <ul onClickCapture={useOneRowPerPress()}>
      {rows.map((row) => (
        <li key={row}>
          <button type="button" onClick={() => setRows(rows.filter((it) => it !== row))}>
            {row}
          </button>
        </li>
      ))}
    </ul>
  );
}

test("the second half of a double click spares the row that has slid under the pointer", () => {
  render(<Rows />);
  const click = (row: string, clientY: number) => fireEvent.click(screen.getByText(row), { clientY });
  const left = () => screen.getAllByRole("button").map(({ textContent }) => textContent);
  click("first", 10);
  click("second", 10);
  expect(left()).toEqual(["second", "third"]);
  // Somebody quick, who means another row.
  click("third", 60);
  expect(left()).toEqual(["second"]);
});
