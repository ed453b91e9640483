/*
 * A button for the pending plan mode, without state of its own: a press calls onClear, and the
 * chip stays until the caller stops rendering it.
 */
import { ListChecksIcon } from "@phosphor-icons/react/ListChecks";
import { XCircleIcon } from "@phosphor-icons/react/XCircle";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { Tooltip } from "../../../../ui-kit/overlays/Tooltip.tsx";

/** Shows that the next message asks for a plan first. A press takes that back. */
export function PlanModeChip({ onClear }: { onClear(): void }) {
  const { t } = useTranslation("chat");
  // CSS alone swaps the icons on hover. The aria-label names the action even where a narrow
  // composer hides the text.
  return (
    <Tooltip content={t("editor.planMode")}>
      <button
        type="button"
        aria-label={t("editor.removePlanMode")}
        onClick={onClear}
        className="focus-ring group inline-flex h-7 shrink-0 items-center gap-1 rounded-md bg-primary-tint px-1.5 font-medium text-primary text-xs"
      >
        <ListChecksIcon aria-hidden size={16} className="group-hover:hidden" />
        <XCircleIcon aria-hidden size={16} weight="fill" className="hidden group-hover:block" />
        <span className="@max-[561px]/composer:hidden">{t("editor.plan")}</span>
      </button>
    </Tooltip>
  );
}
