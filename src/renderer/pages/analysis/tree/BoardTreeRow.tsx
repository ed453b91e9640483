/*
 * Draws a tree node and, by calling itself, everything below it. What the rows have in common
 * comes down in `view`, while each row keeps for itself whether it is expanded and being renamed.
 * Editing and dragging are optional: without them the same rows make a tree that can only be read
 * or chosen from. New names and new groups are typed in an InlineNameField, and the results go to
 * `editing`, which is shared by the whole tree.
 */
import type { BoardTreeNode } from "@korvane/protocol";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { ProhibitIcon } from "@phosphor-icons/react/Prohibit";
import { type PropsWithChildren, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { TruncatedTextWithTooltip } from "../../../ui-kit/display/TruncatedTextWithTooltip.tsx";
import { useReached } from "../../../ui-kit/useReached.ts";
import { BoardTreeNodeMenu } from "./BoardTreeNodeMenu.tsx";
import { InlineNameField } from "./InlineNameField.tsx";
import type { BoardTreeDrag, RowDragLook } from "./useBoardTreeDrag.ts";
import type { BoardTreeEditing } from "./useBoardTreeEditing.tsx";

/** What all rows of a tree share. */
export interface BoardTreeView {
  /**
   * Null matches no node, so no row is highlighted.
   */
  selectedNodeId: string | null;
  onNodeOpen(node: BoardTreeNode): void;
  /** Rows this deep, and deeper ones, can't be chosen. */
  disabledDepth?: number;
  /** Where people read the tree rather than find their way by it. */
  largeText?: boolean;
  /** Without it the tree can only be read. */
  editing?: BoardTreeEditing;
  /**
   * Without it rows take no drag handlers and have no drag look.
   */
  drag?: BoardTreeDrag;
}

interface BoardTreeRowProps {
  node: BoardTreeNode;
  /**
   * Zero at the top and one more for each level; it sets the indentation and is measured against
   * disabledDepth.
   */
  depth: number;
  view: BoardTreeView;
}

/**
 * The name "group/row" is what RowTools reacts to, and `relative` holds the drop lines in place. A
 * change here also changes the row for a new group.
 */
const ROW = "group/row relative flex h-7 items-center gap-0.5 rounded-md pr-1";
/**
 * As a Record it must have an entry for each look. The lines before and after are pseudo-elements,
 * so they don't shift the rows during a drag.
 */
const DRAG_LOOKS: Record<RowDragLook, string> = {
  dragged: "opacity-40",
  before: "before:absolute before:inset-x-0 before:-top-px before:h-0.5 before:bg-primary",
  after: "after:absolute after:inset-x-0 after:-bottom-px after:h-0.5 after:bg-primary",
  inside: "outline-1 outline-primary outline-dashed -outline-offset-1",
  refused: "bg-gray-200 outline-1 outline-gray-400 outline-dashed -outline-offset-1 hover:bg-gray-200",
};

/** A node with all that is below it. */
export function BoardTreeRow({ node, depth, view }: BoardTreeRowProps) {
  const { t } = useTranslation("common");
  // Infinity leaves every depth open to choice. With a disabledDepth of 2, rows at depths 0 and 1
  // can be chosen, and those from 2 on can't.
  const { selectedNodeId, onNodeOpen, disabledDepth = Infinity, largeText, editing, drag } = view;
  // Lasts only while the row is mounted. Folding a parent removes its children, so they are
  // expanded again when it is reopened.
  const [isExpanded, setExpanded] = useState(true);
  // While it is true the row has no drag handlers, so marking text in the name field doesn't drag
  // the node.
  const [isRenaming, setRenaming] = useState(false);
  // The tools are only put into a row once `wasReached` is true, which spares a long tree a menu
  // for each row nobody has come to.
  const { wasReached, reaching } = useReached();
  // Lets the focus go back to the name when a renaming ends.
  const nameButton = useRef<HTMLButtonElement>(null);
  const { nodeId, name, children, canHaveChildren } = node;
  // False for all rows when there is no `editing`, as undefined equals no node's id.
  const awaitsChild = editing?.newGroupParentId === nodeId;
  // A node that could have children but has none gets an empty space instead of a caret, until a
  // group is being named in it.
  const hasInner = canHaveChildren && (children.length > 0 || awaitsChild);
  const isSelected = nodeId === selectedNodeId;
  // Disables only the name button; the caret still folds and unfolds the row.
  const isDisabled = depth >= disabledDepth;
  const dragLook = drag?.lookOf(nodeId);
  // A row that awaits a new group counts as open even if it was folded, or the name field would be
  // out of sight.
  const Caret = isExpanded || awaitsChild ? CaretDownIcon : CaretRightIcon;

  return (
    <li>
      <div
        data-board-node={nodeId}
        data-drag={dragLook}
        className={cn(
          ROW,
          isSelected ? "surface-sheet bg-background text-foreground shadow-xs" : "text-gray-700",
          isDisabled ? "text-gray-400" : !isSelected && "hover:bg-gray-50",
          dragLook && DRAG_LOOKS[dragLook],
        )}
        style={indentation(depth)}
        {...reaching}
        {...(!isRenaming && drag?.handlersOf(node))}
      >
        {hasInner ? (
          <button
            type="button"
            aria-expanded={isExpanded || awaitsChild}
            aria-label={t(isExpanded ? "collapseItem" : "expandItem", { item: name })}
            className="focus-ring grid size-4 shrink-0 place-items-center rounded-sm text-gray-500 hover:text-foreground"
            onClick={() => setExpanded(!isExpanded)}
          >
            <Caret size={10} weight="bold" />
          </button>
        ) : (
          <span className="size-4 shrink-0" />
        )}
        {isRenaming ? (
          <InlineNameField
            label={t("analysis:treeRename")}
            name={name}
            onDone={(newName, { byKey }) => {
              // Without a new name, the node keeps the one it has.
              if (newName) editing?.rename(nodeId, newName);
              // The name button isn't mounted while the field is there. Rendering at once brings
              // it back, so that the ref is filled when the next line needs it; a normal update
              // would come too late.
              flushSync(() => setRenaming(false));
              // Only for an ending by key. Someone who pressed elsewhere has moved on, and the
              // focus shouldn't be pulled back.
              if (byKey) nameButton.current?.focus();
            }}
          />
        ) : (
          <>
            <button
              ref={nameButton}
              type="button"
              disabled={isDisabled}
              aria-current={isSelected || undefined}
              className={cn(
                "focus-ring focus-visible:-outline-offset-3! h-full min-w-0 flex-1 cursor-[inherit] rounded-md px-1 text-left",
                largeText ? "text-sm" : "text-xs",
              )}
              onClick={() => onNodeOpen(node)}
            >
              <TruncatedTextWithTooltip text={name} />
            </button>
            {dragLook === "refused" ? (
              <ProhibitIcon size={14} weight="bold" className="shrink-0 text-destructive" />
            ) : (
              wasReached &&
              editing && (
                <RowTools>
                  {canHaveChildren && (
                    <IconButton
                      label={t("analysis:newGroup")}
                      className="size-5.5 hover:bg-gray-100"
                      onClick={() => {
                        // The awaited child holds the row open only while the group is being
                        // named. Expanding it as well keeps it open afterwards, so the new group
                        // can be seen.
                        setExpanded(true);
                        editing.startNewGroup(nodeId);
                      }}
                    >
                      <PlusIcon size={12} weight="bold" />
                    </IconButton>
                  )}
                  <BoardTreeNodeMenu
                    name={name}
                    onRename={() => setRenaming(true)}
                    onDelete={() => editing.askToDelete(node)}
                  />
                </RowTools>
              )
            )}
          </>
        )}
      </div>
      {hasInner && (isExpanded || awaitsChild) && (
        <ul>
          {children.map((child) => (
            <BoardTreeRow key={child.nodeId} node={child} depth={depth + 1} view={view} />
          ))}
          {awaitsChild && <BoardTreeGroupInput depth={depth + 1} onDone={editing.finishNewGroup} />}
        </ul>
      )}
    </li>
  );
}

/** A row for a group that is yet to be made. */
export function BoardTreeGroupInput({ depth, onDone }: { depth: number; onDone(name: string | null): void }) {
  // Has the same row classes and the same empty caret space as a node without children, so the
  // field lines up with the names of its siblings.
  const { t } = useTranslation("analysis");
  return (
    <li className={ROW} style={indentation(depth)}>
      <span className="size-4 shrink-0" />
      <InlineNameField label={t("groupNamePlaceholder")} onDone={onDone} />
    </li>
  );
}

/** They take their room only while the row is under the pointer or has the focus. */
function RowTools({ children }: PropsWithChildren) {
  // The open popup counts as well, because the pointer leaves the row on its way to the menu and
  // the button must not vanish from under it.
  return (
    <span className="hidden shrink-0 items-center group-focus-within/row:flex group-hover/row:flex group-has-data-popup-open/row:flex">
      {children}
    </span>
  );
}

/**
 * In pixels: 4 at the top level and 14 more for each level, so depth 2 gives 32.
 */
const indentation = (depth: number) => ({ paddingLeft: 4 + depth * 14 });
