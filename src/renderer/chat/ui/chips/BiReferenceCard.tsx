import type { BiDashboardReference } from "@korvane/protocol";
import { PresentationChartIcon } from "@phosphor-icons/react/PresentationChart";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { byKeyboard } from "../../../ui-kit/cursorInText.ts";
import { Popover, PopoverContent, PopoverTrigger } from "../../../ui-kit/overlays/Popover.tsx";
import { BiReferencePreview } from "./BiReferencePreview.tsx";
import { CHIP_TITLE, chipClasses } from "./chipClasses.ts";

export interface BiReferenceCardProps {
  card: BiDashboardReference;
  /** Its node is selected in the editor. */
  selected?: boolean;
}

/** A board named in a message. It shows what the user saw of the board when handing it over. */
export function BiReferenceCard({ card, selected = false }: BiReferenceCardProps) {
  const { t } = useTranslation("chat");
  return (
    <Popover>
      <PopoverTrigger
        openOnHover
        delay={250}
        closeDelay={200}
        aria-label={t("biReference.preview", { title: card.title })}
        className={cn(chipClasses(selected), "focus-ring")}
      >
        <PresentationChartIcon aria-hidden size={12} />
        <span className={CHIP_TITLE}>{card.title}</span>
      </PopoverTrigger>
      <PopoverContent
        side="top"
        align="start"
        sideOffset={8}
        initialFocus={byKeyboard}
        className="max-h-[min(560px,var(--available-height))] w-110 max-w-[calc(100vw-24px)] gap-0 p-0"
      >
        <BiReferencePreview card={card} />
      </PopoverContent>
    </Popover>
  );
}
