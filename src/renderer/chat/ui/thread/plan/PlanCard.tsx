/*
 * Shows a plan as one wide button with its title and a badge that says whether it can be edited.
 * The card holds no state; pressing it anywhere calls onOpen.
 */
import { ArrowRightIcon } from "@phosphor-icons/react/ArrowRight";
import { ListChecksIcon } from "@phosphor-icons/react/ListChecks";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { Badge } from "../../../../ui-kit/display/Badge.tsx";

/**
 * `editable` changes the wording and the badge's colour, not what a press does: a read-only plan
 * opens, too.
 */
export function PlanCard({ title, editable, onOpen }: { title: string; editable: boolean; onOpen: () => void }) {
  const { t } = useTranslation("chat");
  // Used twice, since the aria-label replaces the button's content for screen readers and must
  // name the status itself.
  const status = t(editable ? "planCard.editable" : "planCard.readonly");
  return (
    <button
      type="button"
      aria-label={`${t("planCard.open")}：${title} ${status}`}
      className="surface-sheet focus-ring flex w-full items-center gap-3 rounded-lg p-3 text-left text-sm shadow-xs hover:bg-gray-50"
      onClick={onOpen}
    >
      <ListChecksIcon aria-hidden size={20} className="shrink-0 text-primary" />
      <span className="min-w-0 flex-1">
        <span className="block text-muted-foreground text-xs">{t("planCard.label")}</span>{" "}
        <span className="block truncate font-semibold">{title}</span>
      </span>{" "}
      <Badge variant={editable ? "info" : "neutral"}>{status}</Badge>
      <ArrowRightIcon aria-hidden size={16} className="shrink-0 text-gray-500" />
    </button>
  );
}
