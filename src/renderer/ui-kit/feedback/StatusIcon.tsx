/*
 * Draws the icon and text colour that belong to a status, hidden from screen readers, so the words
 * beside it must carry the meaning.
 */
import { CheckCircleIcon } from "@phosphor-icons/react/CheckCircle";
import { InfoIcon } from "@phosphor-icons/react/Info";
import { WarningIcon } from "@phosphor-icons/react/Warning";
import { XCircleIcon } from "@phosphor-icons/react/XCircle";
import type { ComponentProps } from "react";
import { cn } from "../cn.ts";
import { STATUS_COLORS, type Status } from "./status.ts";

const ICONS = { info: InfoIcon, success: CheckCircleIcon, warning: WarningIcon, error: XCircleIcon };

/**
 * The remaining props are spread last and may replace size or weight, while `className` is merged
 * with the status colour.
 */
export function StatusIcon({ status, className, ...props }: { status: Status } & ComponentProps<typeof InfoIcon>) {
  const Icon = ICONS[status];
  return (
    <Icon
      aria-hidden
      data-slot="status-icon"
      size={20}
      weight="fill"
      className={cn("shrink-0", STATUS_COLORS[status].text, className)}
      {...props}
    />
  );
}
