/*
 * Lays templates out in the shared grid and hands the callbacks and install state to each card as
 * they came. Colours follow a card's place in the given list, so filtering can change them.
 */
import type { BoardTemplate } from "@korvane/protocol";
import {
  type CardSelection,
  DashboardTemplateCard,
  type DashboardTemplateCardProps,
} from "./DashboardTemplateCard.tsx";
import { TEMPLATE_GRID } from "./templateGrid.ts";

interface DashboardTemplateGridProps extends Omit<DashboardTemplateCardProps, "template" | "index" | "selection"> {
  templates: BoardTemplate[];
  /**
   * Asked for each card at each render; without it the cards have no boxes.
   */
  selectionOf?(template: BoardTemplate): CardSelection;
}

/** A card for each template; all of them do the same. */
export function DashboardTemplateGrid({ templates, selectionOf, ...card }: DashboardTemplateGridProps) {
  return (
    <div className={TEMPLATE_GRID}>
      {templates.map((template, index) => (
        <DashboardTemplateCard
          key={template.templateCode}
          template={template}
          index={index}
          selection={selectionOf?.(template)}
          {...card}
        />
      ))}
    </div>
  );
}
