/*
 * Draws one board template as a card and reports what people press through its callbacks. The card
 * holds no choice itself: whether it is chosen, and whether there is room for more, comes in with
 * `selection`, and SelectionBox sends toggles and refused presses back the same way. Preview and
 * install lie over the foot of the card and show on hover or focus, until a card is chosen
 * somewhere; from then on the boxes take over. Colours and the chips' texts come from
 * templateLabels, by the card's index and the template's application and domain.
 */
import type { BoardTemplate } from "@korvane/protocol";
import { useId } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Checkbox } from "../../../ui-kit/controls/Checkbox.tsx";
import { Badge } from "../../../ui-kit/display/Badge.tsx";
import { ImageWithFallback } from "../../../ui-kit/display/ImageWithFallback.tsx";
import { applicationKeyOf, cardTintOf, chipColourOf, domainOf } from "./templateLabels.ts";

export interface DashboardTemplateCardProps {
  template: BoardTemplate;
  /** Its place in the grid, which gives the card its colour. */
  index: number;
  /**
   * Gets the key from applicationKeyOf, so a template without an application asks for the label of
   * "Other".
   */
  getApplicationLabel(applicationKey: string): string;
  onPreview(template: BoardTemplate): void;
  /** Without it the template can only be looked at. */
  onInstall?(template: BoardTemplate): void;
  /**
   * Holds back both the install button and the box; the preview stays open to use.
   */
  isInstalling?: boolean;
  /**
   * Without it there is no box, and the buttons show on hover whatever happens to other cards.
   */
  selection?: CardSelection;
}

/** For a card that can be chosen among others. */
export interface CardSelection {
  isSelected: boolean;
  /** While anything is, a card shows its box instead of its buttons. */
  isAnySelected: boolean;
  /**
   * True once the limit is reached. It stops only boxes that aren't ticked, as a ticked one must
   * still be able to make room.
   */
  isFull: boolean;
  onToggle(template: BoardTemplate): void;
  /** A press on a box that can't be ticked any more. */
  onRefused(): void;
}

export function DashboardTemplateCard(props: DashboardTemplateCardProps) {
  const { template, index, getApplicationLabel, onPreview, onInstall, isInstalling, selection } = props;
  const { templateName, description, previewImage, templateType, isInstalled } = template;
  const { t } = useTranslation("analysis");
  // Ties the heading to the article and to both buttons, which would otherwise sound the same on
  // every card.
  const titleId = useId();
  // There are four tints and the index wraps around, so card 5 looks like card 1.
  const tint = cardTintOf(index);
  return (
    <article
      data-template={template.templateCode}
      aria-labelledby={titleId}
      className={cn(
        "group relative flex flex-col overflow-hidden rounded-lg border bg-card hover:shadow-md",
        selection?.isSelected ? "border-primary ring-1 ring-primary" : tint?.border,
      )}
    >
      <div className={cn("relative grid h-40 shrink-0 place-items-center overflow-hidden", tint?.picture)}>
        <ImageWithFallback
          src={previewImage}
          alt={templateName}
          loading="lazy"
          className="size-full object-cover"
          fallback={<span className={cn("text-sm", tint?.title)}>{t("noPreview")}</span>}
        />
        {isInstalled && (
          <div className="absolute inset-0 bg-gray-900/10">
            <Badge className="absolute top-2.5 right-2.5 bg-background">{t("installed")}</Badge>
          </div>
        )}
      </div>
      <div className="flex flex-1 flex-col gap-1 p-4">
        <h3 id={titleId} className={cn("truncate font-semibold text-sm", tint?.title)}>
          {templateName}
        </h3>
        {description && <p className="line-clamp-2 text-muted-foreground text-sm">{description}</p>}
        <div className="mt-auto flex flex-wrap gap-1.5 pt-2">
          <Chip text={getApplicationLabel(applicationKeyOf(template))} colour="bg-tag-orange text-tag-orange-strong" />
          {templateType?.trim() && <Chip text={domainOf(template)} colour={chipColourOf(domainOf(template))} />}
        </div>
      </div>
      {selection && <SelectionBox template={template} isInstalling={isInstalling} {...selection} />}
      {!selection?.isAnySelected && (
        <div className="absolute inset-x-0 bottom-0 flex gap-2 bg-background/80 px-3 pt-1 pb-3 opacity-0 backdrop-blur-sm focus-within:opacity-100 group-hover:opacity-100">
          <Button
            variant="outline"
            size="sm"
            className="flex-1"
            aria-describedby={titleId}
            onClick={() => onPreview(template)}
          >
            {t("preview")}
          </Button>
          {onInstall && (
            <Button
              size="sm"
              className="flex-1"
              aria-describedby={titleId}
              disabled={isInstalling}
              onClick={() => onInstall(template)}
            >
              {t("install")}
            </Button>
          )}
        </div>
      )}
    </article>
  );
}

interface SelectionBoxProps extends CardSelection {
  template: BoardTemplate;
  /**
   * Disables the box even when it is ticked, unlike the limit.
   */
  isInstalling?: boolean;
}

/**
 * What is left in `on` are the two callbacks, onToggle and onRefused.
 */
function SelectionBox({ template, isInstalling, isSelected, isAnySelected, isFull, ...on }: SelectionBoxProps) {
  // With fifty chosen, a card that isn't among them gives true and is disabled, while a chosen one
  // gives false and can still be unticked.
  const isBeyondLimit = isFull && !isSelected;
  return (
    // A disabled box hears no press, and people should learn why it is.
    <span
      className={cn(
        "absolute top-2.5 left-2.5 flex rounded-sm bg-background",
        !isAnySelected && "opacity-0 focus-within:opacity-100 group-hover:opacity-100",
      )}
      onPointerDown={() => isBeyondLimit && on.onRefused()}
    >
      <Checkbox
        aria-label={template.templateName}
        checked={isSelected}
        disabled={isInstalling || isBeyondLimit}
        // A press on a disabled button would be lost on its way to the element around it.
        className={cn(isBeyondLimit && "pointer-events-none")}
        onChange={() => on.onToggle(template)}
      />
    </span>
  );
}

/**
 * A text too long for the card is cut off within the chip instead of widening it.
 */
function Chip({ text, colour }: { text: string; colour?: string }) {
  return <span className={cn("max-w-full truncate rounded-sm px-1.5 py-0.5 text-xs", colour)}>{text}</span>;
}
