/*
 * Shows everything below one menu branch as an indented tree in a fixed panel. `Row` renders
 * itself again for each child and hands down the depth and the nearest icon. A chosen leaf travels
 * back up through `onChoose` with its icon, closing the panel on the way. Arrow keys are handled
 * once, on the panel, for the rows of all depths.
 */
import { type ComponentProps, type KeyboardEvent, type Ref, useState } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { cn } from "../../ui-kit/cn.ts";
import { TruncatedTextWithTooltip } from "../../ui-kit/display/TruncatedTextWithTooltip.tsx";
import { FoldCaret } from "../navigation/FoldCaret.tsx";
import { NAV_ROW } from "../navigation/railLook.ts";
import type { BusinessMenuBranch, BusinessMenuLeaf, BusinessMenuNode } from "./businessMenus.ts";
import { MenuIcon } from "./MenuIcon.tsx";

/**
 * `menuIcon` is the leaf's own icon or else the nearest one above it, and null if there is none up
 * to the panel's branch.
 */
type ChooseLeaf = (leaf: BusinessMenuLeaf, menuIcon: string | null) => void;

interface BusinessSubmenuProps extends ComponentProps<"div"> {
  branch: BusinessMenuBranch;
  contentRef: Ref<HTMLDivElement>;
  onChoose: ChooseLeaf;
  onClose(): void;
}

interface RowProps {
  node: BusinessMenuNode;
  depth: number;
  /** Of the nearest branch around the row that has one. */
  inheritedIcon: string | null;
  onChoose: ChooseLeaf;
}

/**
 * For other keys the lookup gives undefined, and `moveFocusByArrow` leaves them to the browser.
 */
const ARROW_STEPS: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 };

/** A branch's pages, in a panel as high as the window. The caller's `style` says where it begins. */
export function BusinessSubmenu({ branch, contentRef, onChoose, onClose, ...props }: BusinessSubmenuProps) {
  const { t } = useTranslation("common");
  // Rows of every depth get this function, so no leaf can be chosen without closing the panel.
  const choose: ChooseLeaf = (leaf, menuIcon) => {
    onClose();
    onChoose(leaf, menuIcon);
  };
  // The remaining props are spread last. They bring the `id` and the `style`, and an `onKeyDown`
  // among them would replace the arrow keys.
  return (
    <div
      role="menu"
      aria-label={t("businessMenu", { item: branch.name })}
      className="surface-sheet fixed bottom-0 z-popover flex w-42.5 flex-col shadow-md [app-region:no-drag]"
      onKeyDown={moveFocusByArrow}
      {...props}
    >
      <div aria-hidden className="h-10 shrink-0 truncate px-4 font-semibold text-sm leading-10">
        {branch.name}
      </div>
      <div ref={contentRef} className="min-h-0 flex-1 overflow-y-auto px-1 pb-2">
        {branch.children.map((node) => (
          <Row key={node.id} node={node} depth={0} inheritedIcon={branch.icon} onChoose={choose} />
        ))}
      </div>
    </div>
  );
}

/**
 * A leaf calls `onChoose`, while a branch folds and unfolds in place. The indent is 12 pixels plus
 * 16 for each level, so a row at depth 2 begins at 44.
 */
function Row({ node, depth, inheritedIcon, onChoose }: RowProps) {
  // Branches start unfolded. Folding one unmounts the rows inside it, so branches among them are
  // unfolded again when it reopens.
  const [expanded, setExpanded] = useState(true);
  const isLeaf = node.routingPath !== null;
  // Only handed on, to the children and to `onChoose`; the row itself draws just `node.icon`. If
  // the panel's branch has icon X and neither a sub-branch nor its leaf has one, the leaf is still
  // reported with X.
  const icon = node.icon ?? inheritedIcon;
  return (
    <>
      <button
        type="button"
        role="menuitem"
        aria-expanded={isLeaf ? undefined : expanded}
        className={cn(NAV_ROW, "gap-1 focus-visible:-outline-offset-3!", isLeaf ? "min-h-8" : "min-h-9 font-medium")}
        style={{ paddingLeft: 12 + 16 * depth }}
        onClick={() => (isLeaf ? onChoose(node, icon) : setExpanded(!expanded))}
      >
        {!isLeaf && <FoldCaret open={expanded} />}
        <MenuIcon icon={node.icon} size={16} fallback={false} />
        <TruncatedTextWithTooltip text={node.name} placement="right" className="flex-1" />
      </button>
      {expanded &&
        node.children.map((child) => (
          <Row key={child.id} node={child} depth={depth + 1} inheritedIcon={icon} onChoose={onChoose} />
        ))}
    </>
  );
}

/**
 * Moves the focus one row up or down in document order, across all depths and around both ends.
 * Rows in a folded branch aren't in the document and so are passed over.
 */
function moveFocusByArrow(event: KeyboardEvent<HTMLElement>): void {
  const step = ARROW_STEPS[event.key];
  if (!step) return;
  // Otherwise the arrow key would scroll the list as well.
  event.preventDefault();
  const items = [...event.currentTarget.querySelectorAll<HTMLElement>("[role=menuitem]")];
  // `at` counts negative positions from the end. With 5 rows, up from row 0 gives -1 and so the
  // last row, and down from row 4 gives 5 % 5 = 0, the first. Without rows nothing is found, and
  // nothing is focused.
  items.at((items.indexOf(event.target as HTMLElement) + step) % items.length)?.focus();
}
