import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";

/** Opens and closes what belongs to a row. */
export function RowToggle({ isOpen, onToggle }: { isOpen: boolean; onToggle(): void }) {
  const { t } = useTranslation("appstore");
  return (
    <button
      type="button"
      aria-label={t("toggleAccount")}
      aria-expanded={isOpen}
      onClick={(event) => {
        // The row may take presses of its own.
        event.stopPropagation();
        onToggle();
      }}
      className="focus-ring grid size-6 shrink-0 place-items-center rounded-sm text-gray-500 hover:text-foreground"
    >
      <CaretRightIcon size={12} weight="fill" className={cn(isOpen && "rotate-90")} />
    </button>
  );
}
