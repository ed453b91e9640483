/*
 * Renders one notification as a row with its title, summary and age, and buttons to mark it as
 * read or to unfold it. If there is a link, the title becomes a button whose hit area covers the
 * row. Marking is left to the parent, while folding is the row's own state.
 */
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { useRef, useState } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { cn } from "../../ui-kit/cn.ts";
import { IconButton } from "../../ui-kit/controls/IconButton.tsx";
import { useIsCut } from "../../ui-kit/useIsCut.ts";
import { formatNotificationTime } from "./formatNotificationTime.ts";
import type { NotificationMessage } from "./notificationRecords.ts";
import { openNotificationLink } from "./openNotificationLink.ts";

interface NotificationItemProps {
  notification: NotificationMessage;
  /**
   * Receives the row's element, because the list needs its height, offset and neighbours before
   * the row disappears.
   */
  onMarkRead(row: HTMLElement): void;
}

/** Two lines, and a pixel for rounding. */
const FOLDED_HEIGHT = 33;

export function NotificationItem({ notification, onMarkRead }: NotificationItemProps) {
  // actionUrl may be null, undefined or empty, and in each case the title is plain text and the
  // summary isn't underlined on hover.
  const { title, summary, actionUrl, createdAt } = notification;
  const { t } = useTranslation("common");
  const row = useRef<HTMLLIElement>(null);
  const detail = useRef<HTMLParagraphElement>(null);
  // Decides whether the unfold button is drawn at all, since a summary that fits into the folded
  // height has nothing more to show.
  const isLong = useIsCut(detail, summary, FOLDED_HEIGHT);
  // The list keys its rows by notification id, so an unfolded row stays unfolded while others are
  // added or removed around it.
  const [expanded, setExpanded] = useState(false);

  return (
    <li ref={row} className="group relative flex gap-2 py-3 pr-3 pl-4 not-last:border-b hover:bg-gray-50">
      <div className="wrap-anywhere flex min-w-0 flex-1 flex-col items-start gap-1">
        {actionUrl ? (
          // It stretches over the row, under the row's other buttons.
          <button
            type="button"
            className="focus-ring cursor-pointer rounded-sm text-left font-medium text-sm after:absolute after:inset-0"
            onClick={() => openNotificationLink(actionUrl)}
          >
            {title}
          </button>
        ) : (
          <p className="font-medium text-sm">{title}</p>
        )}
        <p
          ref={detail}
          className={cn("text-muted-foreground", !expanded && "line-clamp-2", actionUrl && "group-hover:underline")}
        >
          {summary}
        </p>
        <time lang="en" className="text-gray-500">
          {formatNotificationTime(createdAt, Date.now())}
        </time>
      </div>
      <div className="flex flex-col gap-1">
        <IconButton
          data-slot="mark-read"
          label={t("markNotificationAsRead", { title })}
          tooltipPlacement="right"
          className="relative size-6 opacity-0 hover:bg-gray-150 focus-visible:opacity-100 group-hover:opacity-100"
          onClick={() => row.current && onMarkRead(row.current)}
        >
          <CheckIcon size={14} weight="bold" />
        </IconButton>
        {isLong && (
          <IconButton
            label={t("toggleNotificationDetail")}
            tooltipPlacement="right"
            aria-expanded={expanded}
            className="relative size-6 hover:bg-gray-150"
            onClick={() => setExpanded(!expanded)}
          >
            <CaretDownIcon size={12} weight="bold" className={cn(expanded && "rotate-180")} />
          </IconButton>
        )}
      </div>
    </li>
  );
}
