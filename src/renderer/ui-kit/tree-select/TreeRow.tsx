/*
 * Draws one row of the tree: a caret or a spacer, a checkbox where several nodes can be chosen,
 * and the label. It keeps no state of its own. Click, focus and key events go out with the row's
 * meta to the handlers in `actions`, which are looked up when the event happens, and their effect
 * comes back as changed props.
 */
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { type KeyboardEvent, memo, type ReactNode, type RefObject } from "react";
import { cn } from "../cn.ts";
import { Checkbox } from "../controls/Checkbox.tsx";
import { useKitTexts } from "../KitTextsProvider.tsx";
import type { TreeNode, TreeNodeMeta } from "./TreeSelectIndex.ts";
import type { CheckMark } from "./treeSelection.ts";

export interface RowActions {
  press(meta: TreeNodeMeta): void;
  toggleExpansion(meta: TreeNodeMeta): void;
  /**
   * React's focus events bubble, so this is also called when the focus lands on the caret.
   */
  focused(meta: TreeNodeMeta): void;
  key(meta: TreeNodeMeta, event: KeyboardEvent): void;
}

interface TreeRowProps {
  id: string;
  meta: TreeNodeMeta;
  multiple: boolean;
  /** In single mode, whether this is the chosen row. */
  mark: CheckMark;
  expanded: boolean;
  searching: boolean;
  /** The one row that the Tab key reaches. */
  tabStop: boolean;
  /**
   * Compared by identity: an inline function is new at each render of the caller and makes the
   * memoized rows draw again.
   */
  optionRender?: (node: TreeNode) => ReactNode;
  /** A ref, so that new handlers redraw no row. */
  actions: RefObject<RowActions>;
}

export const TreeRow = memo(function TreeRow({
  id,
  meta,
  multiple,
  mark,
  expanded,
  searching,
  tabStop,
  optionRender,
  actions,
}: TreeRowProps) {
  const texts = useKitTexts();
  // Roots have level 1, so levels 1, 2 and 3 get a left padding of 2, 6 and 10 spacing units.
  const { node, level, selectable, effectivelyDisabled: disabled } = meta;
  // The caret is 5 units wide with a negative margin of half a unit on both sides, so it takes up
  // 4, the width of a leaf's spacer. That lines up the labels of siblings.
  const isParent = meta.childValues.length > 0;
  return (
    <div
      id={id}
      role="treeitem"
      tabIndex={tabStop ? 0 : -1}
      aria-label={optionRender ? undefined : node.label}
      aria-level={level}
      aria-expanded={isParent ? expanded : undefined}
      aria-disabled={disabled}
      aria-selected={selectable && !multiple ? mark === true : undefined}
      aria-checked={selectable && multiple ? mark : undefined}
      className={cn(
        "flex h-9 select-none items-center gap-2 rounded-md pr-2 outline-none aria-selected:font-medium aria-selected:text-primary",
        disabled ? "cursor-not-allowed opacity-50" : "hover:bg-gray-50 focus-visible:bg-accent",
        !multiple && mark && "not-focus-visible:bg-primary-tint",
      )}
      style={{ paddingLeft: `calc(var(--spacing) * ${(level - 1) * 4 + 2})` }}
      onClick={() => actions.current.press(meta)}
      onFocus={() => actions.current.focused(meta)}
      onKeyDown={(event) => actions.current.key(meta, event)}
    >
      {isParent ? (
        <button
          type="button"
          tabIndex={-1}
          aria-label={expanded ? texts.collapse : texts.expand}
          disabled={disabled || searching}
          className="-mx-0.5 grid size-5 shrink-0 place-items-center rounded-sm text-gray-500 outline-none enabled:hover:bg-gray-200"
          onClick={(event) => {
            // Without this the click would also press the row, which chooses the node or, on a
            // heading, asks for a second toggle.
            event.stopPropagation();
            // The button must stay a direct child of the row: this hands the focus to the row,
            // where the arrow keys go on from.
            event.currentTarget.parentElement?.focus();
            actions.current.toggleExpansion(meta);
          }}
        >
          <CaretRightIcon size={12} weight="bold" className={cn(expanded && "rotate-90")} />
        </button>
      ) : (
        <span className="w-4 shrink-0" />
      )}
      {multiple && selectable && (
        // Only a picture of the row's state: a click on it is a click on the row.
        <span inert aria-hidden className="flex">
          <Checkbox tabIndex={-1} checked={mark === true} indeterminate={mark === "mixed"} disabled={disabled} />
        </span>
      )}
      <span className="min-w-0 flex-1 truncate">{optionRender ? optionRender(node) : node.label}</span>
    </div>
  );
});
