/*
 * Draws one source's heading with a toggle and, unless collapsed, its content. The caller owns the
 * collapsed state and flips it in `onToggle`. Collapsing unmounts the children, so any state
 * inside them is lost.
 */
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { PuzzlePieceIcon } from "@phosphor-icons/react/PuzzlePiece";
import type { ReactNode } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { Badge } from "../../../ui-kit/display/Badge.tsx";

interface SkillGroupSectionProps {
  label: string;
  /**
   * At 0 no number is shown.
   */
  skillCount: number;
  /**
   * Placed beside the toggle and not inside it, because it may contain a button and HTML doesn't
   * allow one button within another.
   */
  badge: ReactNode;
  isCollapsed: boolean;
  onToggle(): void;
  children: ReactNode;
}

export function SkillGroupSection({
  label,
  skillCount,
  badge,
  isCollapsed,
  onToggle,
  children,
}: SkillGroupSectionProps) {
  const { t } = useTranslation("skills");
  // The heading sticks to the top of the scrolling area, and its background hides the cards that
  // pass beneath.
  return (
    <section aria-label={label}>
      <div className="page-x sticky top-0 z-10 flex min-h-11 flex-wrap items-center gap-2 bg-background py-1">
        <button
          type="button"
          aria-label={t("toggleSourceGroup", { source: label })}
          aria-expanded={!isCollapsed}
          onClick={onToggle}
          className="focus-ring flex h-7 items-center gap-2 rounded-md font-semibold text-sm"
        >
          <CaretDownIcon size={12} weight="bold" className={cn("text-gray-500", isCollapsed && "-rotate-90")} />
          <span className="grid size-5 place-items-center rounded-sm bg-gray-100 text-gray-600">
            <PuzzlePieceIcon size={14} />
          </span>
          {label}
        </button>
        {skillCount > 0 && <Badge>{skillCount}</Badge>}
        {badge}
      </div>
      {!isCollapsed && children}
    </section>
  );
}
