/*
 * Tests the date helpers directly and the pickers through what a user can see and press. Days are
 * found by their number within a panel, and chosen days by their pressed state. Most dates lie in
 * March 2025, whose grid needs six weeks and borders on days of February and April.
 */
import { render, screen, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { isDayDisabled, monthGrid } from "./calendarDays.ts";
import { DatePicker } from "./DatePicker.tsx";
import { DateRangePicker } from "./DateRangePicker.tsx";
import { formatDate } from "./formatDate.ts";
import { RangeCalendar } from "./RangeCalendar.tsx";

/**
 * Months count from 0, so 2 is March.
 */
const march = (day: number, hours = 0, minutes = 0) => new Date(2025, 2, day, hours, minutes);
const button = (name: string) => screen.getByRole("button", { name });
/**
 * `queryAllByRole` gives an empty list where `getAllByRole` would throw, so "nothing pressed" can
 * be tested.
 */
const pressedDays = () => screen.queryAllByRole("button", { pressed: true }).map((day) => day.textContent);

/**
 * Panel 0 is the left or only month, 1 the right. Days of neighbouring months are left out by
 * their `data-outside`, since a number such as 1 can occur twice in a grid, for 1 March and 1
 * April.
 */
function dayButton(day: number, panel = 0) {
  const grid = screen.getAllByRole("group", { name: "Calendar" })[panel] ?? document.body;
  return within(grid).getByText(String(day), { selector: ":not([data-outside])" });
}

// February 2026 begins on a Sunday and fills just four weeks, but still gets 35 cells. March 2025
// begins on a Saturday: 6 leading days and 31 of its own make 37, hence 42.
test.each([
  [new Date(2026, 1), 35, "01/02/2026", "07/03/2026"],
  [march(1), 42, "23/02/2025", "05/04/2025"],
  [new Date(2025, 11), 35, "30/11/2025", "03/01/2026"],
])("the grid of %s has %i days from %s to %s", (month, length, first, last) => {
  const days = monthGrid(month).map((cell) => formatDate(cell.date, "DD/MM/YYYY"));
  expect([days.length, days[0], days.at(-1)]).toEqual([length, first, last]);
});

// The limits carry times on purpose: 10 March at midnight comes before a `minDate` of 10 March
// 18:00, yet is enabled. In the last case 9 March is a Sunday.
test.each([
  [{ minDate: march(10, 18), maxDate: march(11, 6) }, [10, 11]],
  [{ disabledDates: [march(9, 23), march(12)] }, [10, 11]],
  [{ disabledDates: (date: Date) => date.getDay() === 0 }, [10, 11, 12]],
])("limits compare whole days: %j", (limits, enabled) => {
  expect([9, 10, 11, 12].filter((day) => !isDayDisabled(march(day), limits))).toEqual(enabled);
});

test("a picked day keeps the time of the value, and clearing doesn't open the popup", async () => {
  const onChange = vi.fn();
  render(<DatePicker allowClear defaultValue={march(1, 14, 30)} onChange={onChange} />);
  // The first Enter opens the popup and the second must not close it, or the day below couldn't be
  // found.
  await userEvent.keyboard("{Tab}{Enter}{Enter}");
  await userEvent.click(dayButton(5));
  expect(screen.getByRole("combobox", { expanded: false })).toHaveValue("2025-03-05");
  await userEvent.click(button("Clear date"));
  expect(screen.getByRole("combobox", { expanded: false })).toHaveValue("");
  expect(onChange.mock.calls).toEqual([[march(5, 14, 30)], [null]]);
});

test("the calendar offers no month before the earliest day, and a hundred and one years", async () => {
  render(<DatePicker value={march(12)} minDate={march(10)} />);
  await userEvent.click(screen.getByRole("combobox"));
  expect(button("Previous month")).toBeDisabled();
  await userEvent.click(button("Mar"));
  expect(
    screen
      .getAllByRole<HTMLButtonElement>("option")
      .filter((month) => month.disabled)
      .map((month) => month.textContent),
  ).toEqual(["Jan", "Feb"]);
  await userEvent.click(button("2025"));
  const years = screen.getAllByRole("option").map((year) => year.textContent);
  // Fifty years on either side of 2025, and 2025 itself.
  expect([years.length, years[0], years.at(-1)]).toEqual([101, "1975", "2075"]);
  await userEvent.click(screen.getByText("2026"));
  expect(button("Previous month")).toBeEnabled();
});

test("two clicks make a range in either order, a third begins anew, and the pointer previews the end", async () => {
  const onChange = vi.fn();
  render(<RangeCalendar defaultValue={{ start: march(10), end: null }} onChange={onChange} />);
  // A start without an end or a hovered day marks nothing.
  expect(pressedDays()).toEqual([]);
  await userEvent.hover(dayButton(14));
  expect(pressedDays()).toEqual(["10", "14"]);
  // The 3rd completes the range begun on the 10th, backwards. The first 20 begins a new one, and
  // the second ends it on the same day.
  for (const day of [3, 20, 20]) await userEvent.click(dayButton(day));
  expect(onChange.mock.calls.flat()).toEqual([
    { start: march(3), end: march(10) },
    { start: march(20), end: null },
    { start: march(20), end: march(20) },
  ]);
});

test("a range picker's months stand still between its clicks; it closes when complete, and reports only being left", async () => {
  const onBlur = vi.fn();
  render(<DateRangePicker allowClear defaultValue={{ start: march(1), end: march(2) }} onBlur={onBlur} />);
  await userEvent.click(screen.getByRole("combobox"));
  // 8 April is picked in the right panel, and March must still be on the left afterwards.
  await userEvent.click(dayButton(8, 1));
  expect(screen.getByRole("combobox", { expanded: true })).toHaveTextContent("2025-04-08 - End date");
  expect(screen.getByRole("dialog")).toHaveTextContent(/March 2025.*April 2025/);
  await userEvent.click(dayButton(10, 1));
  expect(screen.getByRole("combobox", { expanded: false })).toHaveTextContent("2025-04-08 - 2025-04-10");
  await userEvent.click(button("Clear date range"));
  expect(screen.getByRole("combobox")).toHaveTextContent(/^Start date$/);
  // Neither completing a range nor clearing it counts as leaving; the press on the body below
  // does.
  expect(onBlur).not.toHaveBeenCalled();

  await userEvent.click(screen.getByRole("combobox"));
  await userEvent.click(document.body);
  expect(onBlur).toHaveBeenCalledOnce();
});
