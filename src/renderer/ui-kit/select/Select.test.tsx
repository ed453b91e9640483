/*
 * Drives the select by keys and pointer and checks what is shown, reported to the callbacks and
 * submitted with a form. Tests that type into the popup open it through openWith first, because
 * keys sent before the focus has moved would land on the trigger. Most compare the whole list of
 * onChange calls, so a surplus call fails as surely as a missing one.
 */
import { act, fireEvent, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { createRef } from "react";
import { expect, test, vi } from "vitest";
import { Label } from "../controls/Label.tsx";
import type { MultiSelectHandle } from "./MultiSelect.tsx";
import { Select } from "./Select.tsx";

/**
 * Each option brings a case: one found by a search text that its label lacks, one disabled, one
 * whose label is an element, and two that begin with the same word.
 */
const options = [
  { value: "us", label: "United States", searchText: "America" },
  { value: "mx", label: "Mexico", disabled: true },
  { value: "de", label: <b>Germany</b> },
  { value: "uk", label: "United Kingdom" },
];
/**
 * The first one, since a search box in the popup can have the same role and comes later in the
 * document.
 */
const trigger = () => screen.getAllByRole("combobox")[0] as HTMLElement;
const optionNames = () => screen.queryAllByRole("option").map((option) => option.textContent);

async function openWith(keys: string) {
  trigger().focus();
  await userEvent.keyboard(keys);
  await waitFor(() => expect(trigger()).not.toHaveFocus());
}

// End and ArrowDown must stay on the last row and not wrap round. The space in "united k" must go
// on with the word instead of picking United States, and a lone "u" must move past United States
// to the next match.
test.each([
  ["{ArrowDown}{Enter}{ArrowDown}{Enter}", "de"],
  ["{End}{ArrowDown} ", "uk"],
  ["united k{Enter}", "uk"],
  ["u{Enter}", "uk"],
])("the keys %s choose %s, and never a disabled option", async (keys, value) => {
  const onChange = vi.fn();
  render(<Select options={options} onChange={onChange} />);
  await openWith("{Enter}");
  await userEvent.keyboard(keys);
  expect(onChange.mock.calls).toEqual([[value]]);
  expect(trigger()).toHaveFocus();
  expect(trigger()).toHaveAttribute("aria-expanded", "false");
});

test("a choice goes when its owner's value goes back to undefined", async () => {
  const { rerender } = render(<Select options={options} />);
  await openWith("{Enter}");
  await userEvent.click(screen.getByText("Germany"));
  // The owner takes up the choice and then withdraws it. Germany, chosen while the select had no
  // value from its owner, must not come back.
  rerender(<Select options={options} value="de" />);
  rerender(<Select options={options} value={undefined} />);
  expect(trigger()).toHaveTextContent("Select...");
});

test("searching filters without touching the value, and ends with the popup", async () => {
  const [onChange, onSearch] = [vi.fn(), vi.fn()];
  render(<Select showSearch options={options} defaultValue="de" onChange={onChange} onSearch={onSearch} />);
  await openWith("{ArrowDown}");
  // Only "America" in the search text contains this, and only if case is ignored.
  await userEvent.keyboard("AMER");
  expect(optionNames()).toEqual(["United States"]);
  expect(onSearch).toHaveBeenLastCalledWith("AMER");
  await userEvent.keyboard("{ArrowDown}");
  // This Enter belongs to an input method that is still composing, so it must not pick the
  // highlighted row.
  fireEvent.keyDown(screen.getByPlaceholderText("Search"), { key: "Enter", isComposing: true });
  // The search becomes "AMERx", which matches nothing, so Enter has no row to take.
  await userEvent.keyboard("x{Enter}");
  expect(screen.getByText("No options")).toBeInTheDocument();
  await userEvent.keyboard("{Escape}");
  await waitFor(() => expect(screen.queryByPlaceholderText("Search")).toBeNull());
  expect(onSearch).toHaveBeenLastCalledWith("");
  await openWith("{Enter}");
  expect(optionNames()).toHaveLength(4);
  expect(onChange).not.toHaveBeenCalled();
});

test.each([
  [false, "us"],
  [true, ["us"]],
])("Enter after a search takes the first match that can be taken (multiple: %s)", async (multiple, value) => {
  const onChange = vi.fn();
  // Reversed, Mexico stands before United States, and "me" matches both, the latter through
  // "America". Mexico is disabled and so sorted last, which leaves "us" as the first match.
  render(<Select showSearch multiple={multiple as false} options={options.toReversed()} onChange={onChange} />);
  await openWith("{Enter}");
  await userEvent.keyboard("me{Enter}");
  expect(onChange.mock.calls).toEqual([[value]]);
});

test("a value stays when its option goes", async () => {
  const onChange = vi.fn();
  const { rerender } = render(<Select options={options} value="uk" onChange={onChange} />);
  await openWith("{Enter}");
  rerender(<Select options={options.slice(0, 2)} value="us" onChange={onChange} />);
  // Now the option of the current value "us" is missing from the list. A primitive that reset the
  // value by itself would show up as a call of onChange.
  rerender(<Select options={options.slice(1)} value="us" onChange={onChange} />);
  await waitFor(() => expect(optionNames()).toHaveLength(3));
  expect(onChange).not.toHaveBeenCalled();
});

test("a label around a multi-select names it, and a click on it removes no tag", async () => {
  const onChange = vi.fn();
  render(
    <Label>
      Markets
      <Select multiple options={options} value={["us"]} onChange={onChange} />
    </Label>,
  );
  // A click on a label goes to the first labelable control inside it, which could be the cross of
  // a tag.
  await userEvent.click(screen.getByText("Markets"));
  expect(screen.getByRole("combobox", { name: /^Markets/ })).toHaveFocus();
  expect(onChange).not.toHaveBeenCalled();
});

test("a multi-select keeps the order of choosing, stays open and clears its search", async () => {
  const onChange = vi.fn();
  render(<Select multiple showSearch options={options} defaultValue={["uk"]} onChange={onChange} />);
  await openWith("{Enter}");
  await userEvent.keyboard("ger");
  // Picking Germany has to clear "ger", or the other rows couldn't be found. Mexico is disabled
  // and adds no call, "us" is appended, and "uk", chosen from the start, is taken out.
  for (const name of ["Germany", "Mexico", "United States", "United Kingdom"])
    await userEvent.click(screen.getByRole("option", { name }));
  expect(onChange.mock.calls).toEqual([[["uk", "de"]], [["uk", "de", "us"]], [["de", "us"]]]);
});

test("tags go by their cross or by Backspace without opening the popup, and the form follows", async () => {
  render(
    <form aria-label="Filter">
      <Select multiple name="country" options={options} defaultValue={["gone", "us", "de"]} />
    </form>,
  );
  const submitted = () => new FormData(screen.getByRole<HTMLFormElement>("form")).getAll("country");
  // A value without an option gets no cross, yet it is still submitted.
  expect(screen.queryByRole("button", { name: /gone/ })).toBeNull();
  await userEvent.click(screen.getByRole("button", { name: "Remove Germany" }));
  expect(submitted()).toEqual(["gone", "us"]);
  trigger().focus();
  await userEvent.keyboard("{Backspace}{Delete}{Backspace}");
  // An empty select still submits its name, with an empty string.
  expect(submitted()).toEqual([""]);
  expect(trigger()).toHaveAttribute("aria-expanded", "false");
});

test("the clear button is there only under the pointer, and leaves the popup as it was", async () => {
  const onChange = vi.fn();
  render(<Select multiple showClear options={options} value={["us"]} onChange={onChange} />);
  expect(screen.queryByRole("button", { name: "Clear" })).toBeNull();
  // One user for both clicks, so that the pointer stays over the frame and the clear button shows.
  const user = userEvent.setup();
  await user.click(trigger());
  await screen.findByRole("listbox");
  await user.click(screen.getByRole("button", { name: "Clear" }));
  expect(onChange.mock.calls).toEqual([[[]]]);
  expect(trigger()).toHaveAttribute("aria-expanded", "true");
});

test("a disabled select opens neither by click, key nor handle", async () => {
  const [handle, onChange] = [createRef<MultiSelectHandle>(), vi.fn()];
  render(<Select ref={handle} multiple disabled options={options} value={["us"]} onChange={onChange} />);
  await userEvent.click(trigger());
  // The handle may set state outside an event, which act has to flush before the check.
  act(() => handle.current?.open());
  handle.current?.focus();
  await userEvent.keyboard("{Enter}{ArrowDown}{Backspace}");
  expect([optionNames(), onChange.mock.calls, handle.current?.control?.tabIndex]).toEqual([[], [], -1]);
});
