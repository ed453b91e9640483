/*
 * Offers the board tree in a popover as a form control for picking a group. The chosen value
 * belongs to the caller; just the open state is kept here. A press on the top-level button or on a
 * tree row goes through choose, which closes the popover and reports the id.
 */
import type { BoardTreeNode } from "@korvane/protocol";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { inputFrame } from "../../../ui-kit/controls/inputFrame.ts";
import { Popover, PopoverContent, PopoverTrigger } from "../../../ui-kit/overlays/Popover.tsx";
import { BOARD_TREE_MAX_DEPTH, findTreeNode } from "../service/boardTree.ts";
import { BoardTreeRow } from "../tree/BoardTreeRow.tsx";

interface GroupSelectProps {
  label: string;
  nodes: BoardTreeNode[];
  /** Null is the top level; undefined, that nothing is chosen yet. */
  value: string | null | undefined;
  /**
   * Reports null for the top level. Undefined is not reported, so a choice once made can be
   * changed here but not taken back.
   */
  onChange(nodeId: string | null): void;
  disabled?: boolean;
  className?: string;
}

/**
 * Trigger and list read the same value. In the tree, undefined and null both become a null
 * selection, so no row is marked for either; the top-level button tells them apart, being marked
 * as current only for null.
 */
export function GroupSelect({ label, nodes, value, onChange, disabled, className }: GroupSelectProps) {
  const { t } = useTranslation("analysis");
  const [isOpen, setOpen] = useState(false);
  // Null here means that nothing is chosen, and the trigger then shows the prompt in grey. A value
  // of null is the top level, which has no node and so takes the first-level label.
  const chosenName = value === undefined ? null : (findTreeNode(nodes, value)?.node.name ?? t("firstLevelGroup"));

  // The popover is controlled, so it has to be closed here by hand when a choice is made.
  function choose(nodeId: string | null) {
    setOpen(false);
    onChange(nodeId);
  }

  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger
        disabled={disabled}
        aria-label={`${label}: ${chosenName ?? t("selectGroup")}`}
        className={cn(
          inputFrame({ disabled, error: false, open: isOpen }),
          "flex h-9 w-full items-center gap-2 px-3 text-left text-sm",
          className,
        )}
      >
        <span className={cn("min-w-0 flex-1 truncate", chosenName === null && "text-gray-500")}>
          {chosenName ?? t("selectGroup")}
        </span>
        <CaretDownIcon size={14} className="shrink-0 text-gray-500" />
      </PopoverTrigger>
      <PopoverContent align="start" className="max-h-75 w-(--anchor-width) gap-0 overflow-y-auto p-1">
        <button
          type="button"
          aria-current={value === null || undefined}
          className="focus-ring h-8 shrink-0 rounded-md px-2 text-left text-sm hover:bg-gray-50 aria-current:bg-gray-100"
          onClick={() => choose(null)}
        >
          {t("firstLevelGroup")}
        </button>
        <hr className="my-1" />
        <ul>
          {nodes.map((node) => (
            <BoardTreeRow
              key={node.nodeId}
              node={node}
              depth={0}
              view={{
                selectedNodeId: value ?? null,
                disabledDepth: BOARD_TREE_MAX_DEPTH,
                largeText: true,
                // The tree row reports that its node was opened; in this list that counts as
                // choosing it.
                onNodeOpen: ({ nodeId }) => choose(nodeId),
              }}
            />
          ))}
        </ul>
      </PopoverContent>
    </Popover>
  );
}
