/*
 * Draws one message as a list row: its badge, title, summary, source session and the tools that
 * fit its type and status. Three facts taken from the item decide what is shown: whether it is
 * still open, whether it is unread, and whether its type asks for an answer. The row keeps no
 * state of its own; ticks go up through `onToggle` and presses on tools through `actions`. Hover
 * or visible keyboard focus brings out the tools by CSS alone.
 */
import { ClockIcon } from "@phosphor-icons/react/Clock";
import { XIcon } from "@phosphor-icons/react/X";
import { memo } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Pennant } from "../../ui-kit/brand/Pennant.tsx";
import { cn } from "../../ui-kit/cn.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { Checkbox } from "../../ui-kit/controls/Checkbox.tsx";
import { IconButton } from "../../ui-kit/controls/IconButton.tsx";
import { Badge } from "../../ui-kit/display/Badge.tsx";
import { Highlighted } from "../../ui-kit/display/Highlighted.tsx";
import { type InboxListItem, isIntervention, needsAction } from "./InboxListItem.ts";
import type { InboxActions } from "./inboxActions.ts";

/**
 * Text key and Badge variant for each type. Several types share a pair: both kinds that ask for an
 * answer look the same, and so do a failed task and an anomaly.
 */
const BADGES = {
  needs_authorization: ["filterTypeNeedsIntervention", "error"],
  needs_intervention: ["filterTypeNeedsIntervention", "error"],
  task_failed: ["filterTypeAnomalyAlert", "warning"],
  anomaly_alert: ["filterTypeAnomalyAlert", "warning"],
  task_completed: ["filterTypeTaskCompleted", "success"],
} as const;

// Faded instead of removed, so that the keyboard reaches the tools.
const WHEN_ACTIVE = "opacity-0 group-hover:opacity-100 group-has-focus-visible:opacity-100";
/**
 * The counterpart for what gives up its place. The time and the tools lie in one grid cell, which
 * is as wide as the wider of them, so the title keeps its width on hover.
 */
const WHEN_IDLE = "group-hover:opacity-0 group-has-focus-visible:opacity-0";

interface InboxMessageRowProps {
  item: InboxListItem;
  /**
   * A finished text instead of a clock value: `memo` compares it by value, so a passing minute
   * redraws only the rows whose wording has changed.
   */
  time: string;
  keyword: string;
  /** "none" while no row at all is selected. */
  selection: "none" | "selected" | "unselected";
  /**
   * Has to keep its identity between draws, as does `actions`, or `memo` spares no row.
   */
  onToggle(id: string): void;
  actions: InboxActions;
}

export const InboxMessageRow = memo(function InboxMessageRow(props: InboxMessageRowProps) {
  const { item, time, keyword, selection, onToggle, actions } = props;
  const { t } = useTranslation("inbox");
  const [badgeText, tone] = BADGES[item.type];
  // A message can be read and still open. It then has no dot, but keeps its checkbox and the
  // Ignore button.
  const isOpen = needsAction(item);
  const isUnread = item.status === "unread";
  // Goes by the type alone, so a processed question still offers to view the approval, while its
  // pennant also needs `isOpen`.
  const asks = isIntervention(item.type);

  // The dot and the checkbox overlap in the narrow first cell. With nothing selected, the dot
  // gives way to the checkbox on hover. Once some row is selected, the dots go and the checkbox of
  // every open row stays in view, ticked or not.
  return (
    <li
      data-status={item.status}
      className={cn(
        "group flex gap-3 border-border border-b px-6 py-2.5 text-sm hover:bg-gray-50",
        selection === "selected" && "bg-primary-tint hover:bg-primary-tint",
      )}
    >
      <div className="grid h-7 w-4 shrink-0 place-items-center *:[grid-area:1/1]">
        {isUnread && selection === "none" && <span className={cn("size-2 rounded-full bg-primary", WHEN_IDLE)} />}
        {isOpen && (
          <span className={cn("flex", selection === "none" && WHEN_ACTIVE)}>
            <Checkbox aria-label={item.title} checked={selection === "selected"} onChange={() => onToggle(item.id)} />
          </span>
        )}
      </div>
      <div className="min-w-0 flex-1">
        <div className="flex h-7 items-center gap-2">
          {asks && isOpen && <Pennant className="shrink-0" />}
          <Badge variant={tone} className="shrink-0">
            {t(badgeText)}
          </Badge>
          <h2 className={cn("min-w-0 flex-1 truncate", isUnread ? "font-semibold" : "font-medium")} title={item.title}>
            <Highlighted text={item.title} keyword={keyword} />
          </h2>
          <div className="grid shrink-0 items-center justify-items-end *:[grid-area:1/1]">
            <span className={cn("text-muted-foreground text-xs", isOpen && WHEN_IDLE)}>{time}</span>
            <div className={cn("z-1 flex", WHEN_ACTIVE)}>
              {asks && isUnread && (
                <IconButton label={t("tooltipSnooze")} onClick={() => actions.handleLater(item)}>
                  <ClockIcon />
                </IconButton>
              )}
              {isOpen && (
                <IconButton label={t("tooltipIgnore")} onClick={() => actions.ignore(item)}>
                  <XIcon />
                </IconButton>
              )}
            </div>
          </div>
        </div>
        <p className="wrap-anywhere line-clamp-2 text-muted-foreground">
          <Highlighted text={item.summary} keyword={keyword} />
        </p>
        <div className="flex items-center gap-2">
          <p className="min-w-0 flex-1 truncate text-muted-foreground text-xs">
            {item.sourceSession && t("sourceLabel")}
            <Highlighted text={item.sourceSession} keyword={keyword} />
          </p>
          <div className={cn("flex shrink-0 gap-2", WHEN_ACTIVE)}>
            {item.type === "anomaly_alert" && isOpen && (
              <Button variant="outline" size="sm" onClick={() => actions.analyze(item)}>
                {t("actionAnalyze")}
              </Button>
            )}
            <Button variant="outline" size="sm" onClick={() => actions.open(item)}>
              {t(asks ? "actionViewApproval" : "actionViewSession")}
            </Button>
          </div>
        </div>
      </div>
    </li>
  );
});
