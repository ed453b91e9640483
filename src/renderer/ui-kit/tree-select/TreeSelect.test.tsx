/*
 * Checks the tree select on one small tree, first through the functions for selection and search,
 * then through the rendered component with simulated clicks and keys. Values double as labels, so
 * values, row names and tag texts are the same strings. Within a component test each step starts
 * from the state that the one before left, so the steps depend on their order.
 */
import { render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { TreeSelect } from "./TreeSelect.tsx";
import { type TreeNode, TreeSelectIndex } from "./TreeSelectIndex.ts";
import { normalizeSelection } from "./treeSelection.ts";
import { flattenRows, visibleRows } from "./visibleRows.ts";

const node = (value: string, more: Partial<TreeNode> = {}) => ({ value, label: value, ...more });
/**
 * Depth first this is A, A1, A2, A3, X, X1, H, H1, H2, H21, B. The second A1, under H2, is a
 * duplicate without an entry, which leaves H21 as H2's only child.
 */
const options = [
  node("A", { children: [node("A1"), node("A2"), node("A3", { disabled: true })] }),
  node("X", { disabled: true, children: [node("X1")] }),
  node("H", { selectable: false, children: [node("H1"), node("H2", { children: [node("H21"), node("A1")] })] }),
  node("B"),
];
const trigger = () => screen.getByRole("combobox");
const row = (name: string) => screen.getByRole("treeitem", { name });
const tags = () =>
  screen.queryAllByRole("button", { name: /^remove / }).map((cross) => cross.parentElement?.textContent);

// A3 is disabled, so A1 and A2 suffice to cover A. H21 completes H2 in the same way, but H is a
// heading and can't join. An unknown value, a disabled node, a child of a disabled node and a
// heading add nothing.
test.each([
  [["A"], ["A", "A1", "A2"]],
  [
    ["B", "A2", "A1", "B"],
    ["A", "A1", "A2", "B"],
  ],
  [["gone", "A3", "X1", "H"], []],
  [
    ["H21", "H1"],
    ["H1", "H2", "H21"],
  ],
])("%j stands for the selection %j", (values, selection) => {
  expect(normalizeSelection(new TreeSelectIndex(options), values)).toEqual(selection);
});

// No parent is expanded here, so children appear through the query alone. Blanks alone count as no
// query and leave the roots, but the trailing space in the last query counts, and no label
// contains it.
test.each([
  ["a1", ["A", "A1"]],
  ["h2", ["H", "H2", "H21"]],
  ["a", ["A", "A1", "A2", "A3"]],
  ["  ", ["A", "X", "H", "B"]],
  ["a ", []],
])("the query %j shows %j", (query, shown) => {
  expect(flattenRows(visibleRows(new TreeSelectIndex(options), [], query)).map(({ meta }) => meta.value)).toEqual(
    shown,
  );
});

test("checks spread down and up, and a checked parent is one tag", async () => {
  const { container } = render(<TreeSelect multiple name="stores" options={options} />);
  const state = () => [
    container.querySelector<HTMLInputElement>("[name=stores]")?.value,
    tags(),
    row("A").getAttribute("aria-checked"),
  ];
  await userEvent.click(trigger());
  await userEvent.click(row("A"));
  expect(state()).toEqual(["A,A1,A2", ["A"], "true"]);
  // A1 is on screen although no caret was clicked: choosing A brought A1 into the selection, and
  // that unfolded A.
  await userEvent.click(row("A1"));
  await userEvent.click(row("A3"));
  expect(state()).toEqual(["A2", ["A2"], "mixed"]);
  await userEvent.click(row("A1"));
  expect(state()).toEqual(["A,A1,A2", ["A"], "true"]);
  await userEvent.click(screen.getByRole("button", { name: "remove A" }));
  expect(state()).toEqual(["", [], "false"]);
});

test("the keyboard walks enabled rows, folds parents, chooses, and comes back to the trigger", async () => {
  const [onChange, onExpandedKeysChange, onBlur] = [vi.fn(), vi.fn(), vi.fn()];
  render(<TreeSelect {...{ options, onChange, onExpandedKeysChange, onBlur }} />);
  await userEvent.keyboard("{Tab}{ArrowUp}");
  await waitFor(() => expect(row("B")).toHaveFocus());
  // ArrowDown goes from A to H because X is disabled. Enter on the heading H unfolds it, so the
  // ArrowRight after it already enters.
  const steps = [
    ["{Home}", "A"],
    ["{ArrowUp}", "A"],
    ["{ArrowDown}", "H"],
    ["{Enter}{ArrowRight}", "H1"],
    ["{ArrowLeft}", "H"],
    ["{ArrowLeft}{ArrowDown}", "B"],
    ["{Home}{ArrowRight}{ArrowRight}", "A1"],
  ] as const;
  for (const [keys, focused] of steps) {
    await userEvent.keyboard(keys);
    expect(row(focused)).toHaveFocus();
  }
  await userEvent.keyboard(" ");
  expect(screen.getByRole("combobox", { expanded: false })).toHaveFocus();
  // H unfolded, H folded, A unfolded: one call for each toggle, with the whole list of expanded
  // parents.
  expect(onExpandedKeysChange.mock.calls).toEqual([[["H"]], [[]], [["A"]]]);
  expect(onBlur).not.toHaveBeenCalled();

  await userEvent.click(screen.getByRole("button", { name: "clear" }));
  expect(onChange.mock.calls).toEqual([["A1"], [undefined]]);
  await userEvent.click(document.body);
  expect(onBlur).toHaveBeenCalledOnce();
});

test("the chosen node's ancestors open with the popup, can be folded, and a search locks the folding", async () => {
  render(<TreeSelect showSearch options={options} defaultValue="A2" />);
  await userEvent.click(trigger());
  expect(row("A2")).toHaveAttribute("aria-selected", "true");
  await userEvent.click(screen.getByRole("button", { name: "Collapse" }));
  expect(screen.queryByRole("treeitem", { name: "A2" })).toBeNull();
  await userEvent.keyboard("{Escape}");
  // Closing made the revealed values empty, so A2 counts as new at this opening and unfolds A
  // again.
  await userEvent.click(trigger());
  expect(row("A2")).toBeInTheDocument();
  await userEvent.type(screen.getByPlaceholderText("Search..."), "h1");
  expect(screen.getByRole("button", { name: "Collapse" })).toBeDisabled();
});

test("a stored value is dropped for good when its node goes", () => {
  const { rerender } = render(<TreeSelect multiple expandAll options={options} defaultValue={["A1", "B"]} />);
  rerender(<TreeSelect multiple expandAll options={[node("B")]} />);
  // A1 is on offer again here but must stay unselected.
  rerender(<TreeSelect multiple expandAll options={options} />);
  expect(tags()).toEqual(["B"]);
});
