/*
 * Drives the Cascader as a user would, by pointer and by key, and mostly compares the full list of
 * values given to onChange. The tests share one small tree: A with the leaves A1 and A2, a
 * disabled X, and the leaf B. X stands between A and B, so a walk from one to the other has to
 * skip it. Only the last test passes a `value`; in the others each choice builds on what the
 * component itself remembers.
 */
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { Cascader } from "./Cascader.tsx";

const option = (value: string, more = {}) => ({ value, label: value, ...more });
const options = [option("A", { children: [option("A1"), option("A2")] }), option("X", { disabled: true }), option("B")];
const trigger = () => screen.getByRole("combobox");
/**
 * The selector keeps out the trigger, where a chip can show the same label as a row.
 */
const row = (label: string) => screen.getByText(label, { selector: "[role=menuitem] > span" });
const checkbox = (label: string) => screen.getByRole("checkbox", { name: `Select ${label}` });

test("only a leaf is chosen; the columns open down to it again, where it can be cleared", async () => {
  const onChange = vi.fn();
  render(<Cascader showClear options={options} onChange={onChange} />);
  await userEvent.click(trigger());
  // The click on the disabled X does nothing, A only opens its column, and the leaf A2 is chosen
  // and closes the popup.
  for (const label of ["X", "A", "A2"]) await userEvent.click(row(label));
  expect(screen.getByRole("combobox", { expanded: false })).toHaveTextContent("A > A2");
  expect(screen.queryByRole("button", { name: "Clear" })).toBeNull();

  await userEvent.click(trigger());
  expect([...document.querySelectorAll("[data-highlighted]")].map((item) => item.textContent)).toEqual(["A", "A2"]);
  await userEvent.click(screen.getByRole("button", { name: "Clear" }));
  expect(screen.getByRole("combobox", { expanded: true })).toHaveTextContent("Please select");
  // Each entry is the argument list of one call, hence the extra brackets around the path.
  expect(onChange.mock.calls).toEqual([[["A", "A2"]], [[]]]);
});

test("the arrow keys walk the columns, past disabled options", async () => {
  const onChange = vi.fn();
  render(<Cascader options={options} onChange={onChange} />);
  await userEvent.keyboard("{Tab}{Enter}{ArrowDown}{ArrowRight}{ArrowLeft}{Enter}{ArrowDown}{Enter}");
  // Opened by key, the walk starts at the roots and not at the chosen A2: first A, then past X to
  // B.
  await userEvent.keyboard(" {ArrowDown}{ArrowDown} ");
  expect(onChange.mock.calls).toEqual([[["A", "A2"]], [["B"]]]);
  expect(trigger()).toHaveAttribute("aria-expanded", "false");
});

test("the value is the top-most checked paths", async () => {
  const values: string[] = [];
  render(
    <Cascader
      multiple
      options={options}
      onChange={(paths) => values.push(paths.map((path) => path.join("/")).join(" "))}
    />,
  );
  await userEvent.click(trigger());
  await userEvent.click(checkbox("A"));
  await userEvent.click(row("A"));
  await userEvent.click(row("A1"));
  expect(checkbox("A")).toBePartiallyChecked();
  await userEvent.click(checkbox("A1"));
  expect(checkbox("A")).toBeChecked();
  // Both leaves of A are checked by now, so the first click empties the value; X ignores its
  // click, then B and A are added in that order.
  for (const label of ["A", "X", "B", "A"]) await userEvent.click(checkbox(label));
  await userEvent.click(screen.getByRole("button", { name: "Remove A" }));
  expect(values).toEqual(["A", "A/A2", "A/A2 A/A1", "", "B", "B A", "B"]);
});

test("a value that leads nowhere shows the placeholder, and no options say so", async () => {
  render(<Cascader options={[]} value={["A", "A1"]} />);
  await userEvent.click(screen.getByText("Please select"));
  expect(screen.getByText("No options")).toBeInTheDocument();
});
