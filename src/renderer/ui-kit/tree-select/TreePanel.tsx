/*
 * Draws the tree's rows, with an optional search box above them, and turns clicks and keys into
 * two requests to the owner: choose a node, or fold or unfold one. Selection and expansion belong
 * to the owner. They and the query yield the visible rows, and these yield the flat list of
 * enabled rows that the keyboard walks. Rows are focused through their element ids, so drawing and
 * focusing must build an id the same way.
 */
import {
  Fragment,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
} from "react";
import { SearchInput } from "../controls/SearchInput.tsx";
import { withoutComposingKeys } from "../isComposingKey.ts";
import { NoOptions } from "../picker/NoOptions.tsx";
import { neighbourOf } from "../picker/neighbourOf.ts";
import { useLatest } from "../useLatest.ts";
import { type RowActions, TreeRow } from "./TreeRow.tsx";
import type { TreeNode, TreeNodeMeta, TreeSelectIndex, TreeValue } from "./TreeSelectIndex.ts";
import { checkMarkOf } from "./treeSelection.ts";
import { flattenRows, isSearch, type VisibleRow, visibleRows } from "./visibleRows.ts";

export type TreeEnd = "first" | "last";

export interface TreePanelHandle {
  /** Where the focus goes when the popup opens: the search box, else the row at `end`, else the chosen or first row. */
  entryElement(end?: TreeEnd): HTMLElement | null;
  /**
   * Passes over the search box, and does nothing while no row is enabled.
   */
  focusEnd(end: TreeEnd): void;
}

export interface TreePanelLook {
  showSearch?: boolean;
  searchPlaceholder?: string;
  notFoundContent?: ReactNode;
  optionRender?: (node: TreeNode) => ReactNode;
}

interface TreePanelProps extends TreePanelLook {
  ref: Ref<TreePanelHandle>;
  /**
   * The tree element's id and the prefix of its rows' ids, so it must be unique in the document.
   */
  id: string;
  index: TreeSelectIndex;
  multiple: boolean;
  selection: readonly TreeValue[];
  expansion: readonly TreeValue[];
  onChoose: (meta: TreeNodeMeta) => void;
  onToggleExpansion: (value: TreeValue) => void;
}

/** The inside of a tree select's popup. The query and the focused row live here, so they end with the popup. */
export function TreePanel({
  ref,
  id,
  index,
  multiple,
  selection,
  expansion,
  onChoose,
  onToggleExpansion,
  showSearch = false,
  searchPlaceholder,
  notFoundContent,
  optionRender,
}: TreePanelProps) {
  const [query, setQuery] = useState("");
  const [focused, setFocused] = useState<TreeNodeMeta>();
  const searchBox = useRef<HTMLInputElement>(null);
  const searching = isSearch(query);
  const roots = useMemo(() => visibleRows(index, expansion, query), [index, expansion, query]);
  // Disabled rows are drawn but missing here, which keeps the Tab stop and Enter in the search box
  // away from them.
  const enabledRows = useMemo(() => flattenRows(roots).filter((row) => !row.meta.effectivelyDisabled), [roots]);
  const selected = new Set(selection);

  const rowOf = (value: TreeValue | null | undefined) => enabledRows.find((row) => row.meta.value === value);
  const rowAt = (end: TreeEnd) => enabledRows.at(end === "first" ? 0 : -1);
  const rowId = (row: VisibleRow) => `${id}-node-${row.meta.value}`;
  const elementOf = (row: VisibleRow | undefined) => (row ? document.getElementById(rowId(row)) : null);
  // The row focused last stays the Tab stop until it is folded away or filtered out. Then the
  // first selected value takes over if its row is visible and enabled, else the first enabled row.
  const tabStop = rowOf(focused?.value) ?? rowOf(selection[0]) ?? enabledRows[0];

  // Without a dependency list the handle is renewed at each render, so it looks up the current
  // rows and not those of an earlier query.
  useImperativeHandle(ref, () => ({
    entryElement: (end) => searchBox.current ?? elementOf(end ? rowAt(end) : tabStop),
    focusEnd: (end) => elementOf(rowAt(end))?.focus(),
  }));

  function toggleExpansion(meta: TreeNodeMeta) {
    // Ignored for leaves and during a search, so the owner's expansion outlasts the query
    // unchanged.
    if (!searching && meta.childValues.length > 0) onToggleExpansion(meta.value);
  }

  function press(meta: TreeNodeMeta) {
    if (meta.effectivelyDisabled) return;
    // A heading can't be chosen, so a press folds or unfolds it instead.
    if (meta.selectable) onChoose(meta);
    else toggleExpansion(meta);
  }

  function handleRowKey(meta: TreeNodeMeta, event: KeyboardEvent) {
    // A click can focus a disabled row, which has no entry here: ArrowRight then does nothing,
    // while ArrowLeft still goes to an enabled parent.
    const row = rowOf(meta.value);
    let next = neighbourOf(enabledRows, row, event.key);
    // The first ArrowRight opens a folded parent, the second enters it. ArrowLeft folds an open
    // parent, then climbs to the one above; during a search, when folding is locked, it climbs at
    // once.
    if (event.key === "Enter" || event.key === " ") press(meta);
    else if (event.key === "ArrowRight" && row?.expanded)
      next = row.children.find((child) => !child.meta.effectivelyDisabled);
    else if (event.key === "ArrowLeft" && (!row?.expanded || searching)) next = rowOf(meta.parentValue);
    else if (event.key === "ArrowRight" || event.key === "ArrowLeft") row && toggleExpansion(meta);
    else if (!next) return;
    // Keys without a use here have returned already and travel on to the elements around.
    event.preventDefault();
    event.stopPropagation();
    elementOf(next)?.focus();
  }

  function handleSearchKey(event: KeyboardEvent) {
    if (event.key === "ArrowDown" || event.key === "Enter") event.preventDefault();
    if (event.key === "ArrowDown") elementOf(enabledRows[0])?.focus();
    if (event.key !== "Enter" || !searching) return;
    // Headings are passed over even if they are `found`, since Enter has to choose something.
    const match = enabledRows.find((row) => row.found && row.meta.selectable);
    if (match) onChoose(match.meta);
  }

  const actions = useLatest<RowActions>({ press, toggleExpansion, focused: setFocused, key: handleRowKey });

  const draw = (rows: readonly VisibleRow[]): ReactNode =>
    rows.map((row) => (
      <Fragment key={row.meta.order}>
        <TreeRow
          id={rowId(row)}
          meta={row.meta}
          mark={multiple ? checkMarkOf(row.meta, selected) : selected.has(row.meta.value)}
          expanded={row.expanded}
          tabStop={row === tabStop}
          {...{ multiple, searching, optionRender, actions }}
        />
        {row.expanded && (
          // biome-ignore lint/a11y/useSemanticElements: the group of a tree is no fieldset
          <div role="group" aria-labelledby={rowId(row)}>
            {draw(row.children)}
          </div>
        )}
      </Fragment>
    ));

  return (
    <>
      {showSearch && (
        <SearchInput
          ref={searchBox}
          value={query}
          onChange={setQuery}
          onKeyDown={withoutComposingKeys(handleSearchKey)}
          placeholder={searchPlaceholder}
          className="px-1 pt-1"
          fieldClassName="h-7 border-0 px-2 focus-within:ring-0"
        />
      )}
      {roots.length === 0 ? (
        <NoOptions>{notFoundContent}</NoOptions>
      ) : (
        <div id={id} role="tree" aria-multiselectable={multiple} className="overflow-y-auto overscroll-contain p-1">
          {draw(roots)}
        </div>
      )}
    </>
  );
}
