/*
 * Checks the pager, the tabs and the breadcrumb through what a user does and sees: keys and clicks
 * go in, and callbacks, focus and shown text are compared. The pager tests share a helper that
 * records every callback in one list, so their order is checked as well. Most elements are found
 * by role, which makes the roles part of what is tested.
 */
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { Breadcrumb, BreadcrumbItem, BreadcrumbSeparator } from "./Breadcrumb.tsx";
import { Pagination, type PaginationProps } from "./Pagination.tsx";
import { Tabs } from "./Tabs.tsx";

/**
 * Starts on page 5 of 6, as 101 items at 20 each need six pages. Nothing feeds the callbacks back
 * into the props, so the page stays 5 whatever is asked for. A test's own props come last and win.
 */
function showPagination(props: Partial<PaginationProps>) {
  const calls: string[] = [];
  render(
    <Pagination
      total={101}
      pageNo={5}
      pageSize={20}
      onPageChange={(page) => calls.push(`page ${page}`)}
      onPageSizeChange={(size) => calls.push(`size ${size}`)}
      onChange={(page, size) => calls.push(`both ${page} ${size}`)}
      {...props}
    />,
  );
  return calls;
}

// An accepted number is shown as it was used: 9 becomes 6, and 2.5 becomes 2. A refused one stays
// until Tab leaves the box, which brings back 5. Without Enter the 4 stays in the box, but nobody
// is called.
test.each([
  ["9{Enter}", ["page 6", "both 6 20"], 6],
  ["2.5{Enter}", ["page 2", "both 2 20"], 2],
  ["0.5{Enter}{Tab}", [], 5],
  ["-3{Enter}{Tab}", [], 5],
  ["{Enter}{Tab}", [], 5],
  ["4{Tab}", [], 4],
])("typing %s into the page box", async (keys, expected, shown) => {
  const calls = showPagination({});
  // Clearing also puts the focus in the box, so the keys that follow land there.
  await userEvent.clear(screen.getByRole("spinbutton"));
  await userEvent.keyboard(keys);
  expect(calls).toEqual(expected);
  expect(screen.getByRole("spinbutton")).toHaveValue(shown);
});

// Size 50 leaves 3 pages, so page 5 moves to 3; size 10 makes 11, and page 5 stays.
test.each([
  ["50 items/page", ["size 50", "page 3", "both 3 50"]],
  ["10 items/page", ["size 10", "both 5 10"]],
])("choosing %s moves the page only when it no longer exists", async (name, expected) => {
  const calls = showPagination({ showPageSizeChange: true });
  await userEvent.click(screen.getByRole("combobox"));
  await userEvent.click(await screen.findByRole("option", { name }));
  expect(calls).toEqual(expected);
});

test("without items there is one page and nowhere to go", () => {
  showPagination({ total: 0, pageNo: 1 });
  // The texts join without a space between elements; the last 1 is the plain number that stands in
  // for the page box.
  expect(screen.getByRole("navigation")).toHaveTextContent(/^Total 0 items,20 items\/page1$/);
  for (const button of screen.getAllByRole("button")) expect(button).toBeDisabled();
});

test.each([false, true])(
  "tabs start on the first enabled one and follow the arrow keys (destroyOnHidden: %s)",
  async (destroyOnHidden) => {
    const onValueChange = vi.fn();
    const items = ["a", "b", "c"].map((value) => ({
      value,
      label: value,
      content: `Panel ${value}`,
      disabled: value === "a",
    }));
    render(<Tabs items={items} destroyOnHidden={destroyOnHidden} onValueChange={onValueChange} />);
    expect(screen.getByRole("tabpanel")).toHaveTextContent("Panel b");
    // A panel that is only hidden is still found by its text, whereas a search by role would pass
    // over it.
    expect(screen.queryByText("Panel c") === null).toBe(destroyOnHidden);
    await userEvent.keyboard("{Tab}{ArrowRight}");
    // Starting on "b" was nobody's choice, so only the arrow key's move to "c" is told.
    expect(onValueChange.mock.calls).toEqual([["c"]]);
    expect(screen.getByRole("tab", { selected: true })).toHaveFocus();
  },
);

test("a crumb with an action is a button, unless it is the current one", async () => {
  const onClick = vi.fn();
  render(
    <Breadcrumb separator="/">
      <BreadcrumbItem onClick={onClick}>Boards</BreadcrumbItem>
      <BreadcrumbSeparator />
      <BreadcrumbItem current onClick={onClick}>
        Sales
      </BreadcrumbItem>
    </Breadcrumb>,
  );
  // Enter and Space each press the first crumb, which makes the two calls. The second Tab and
  // Enter must add none, as the current crumb is no button.
  await userEvent.keyboard("{Tab}{Enter} {Tab}{Enter}");
  expect(onClick).toHaveBeenCalledTimes(2);
  expect(screen.getByRole("navigation")).toHaveTextContent("Boards/Sales");
  expect(screen.getByText("Sales")).toHaveAttribute("aria-current", "page");
});
