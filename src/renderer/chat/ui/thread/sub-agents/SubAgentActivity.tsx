/*
 * Lists the child sessions that an assistant started, as lines that open a child when pressed. Two
 * or more get a heading that folds them and sums up their statuses in one. The entries come in
 * ready to show, and whether they are folded is the one thing kept here.
 */
import { useState } from "react";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { cn } from "../../../../ui-kit/cn.ts";
import { FoldCaret } from "../FoldCaret.tsx";
import type { ThreadOpeners } from "../ThreadContext.ts";
import { SubAgentIcon } from "./SubAgentIcon.tsx";
import type { SubAgentEntry } from "./subAgentEntries.ts";

type OpenSubAgent = ThreadOpeners["onOpenSubAgent"];

/**
 * Kept as literals, so that the translation keys can be checked by type.
 */
const STATUS_TEXTS = {
  pending: "subagent.queued",
  in_progress: "subagent.inProgress",
  completed: "subagent.completed",
  failed: "subagent.failed",
  interrupted: "subagent.interrupted",
} as const;

/** The first of these that any child has speaks for the group. */
const TELLING_STATUSES = ["in_progress", "pending", "failed", "interrupted"] as const;

/** Child sessions in a row: one is a line, several are a group that folds. */
export function SubAgentActivity({ entries, onOpen }: { entries: SubAgentEntry[]; onOpen: OpenSubAgent }) {
  const { t } = useTranslation("chat");
  // Starts open. A single entry has no button to fold it, and so is in view from the start.
  const [expanded, setExpanded] = useState(true);
  // The order matters: with one child failed and another in progress, the group is in progress.
  // When all have completed, nothing is found and the heading says that the work is done.
  const status = TELLING_STATUSES.find((candidate) => entries.some((entry) => entry.status === candidate));
  return (
    <div className="-mx-2">
      {entries.length > 1 && (
        <button
          type="button"
          aria-expanded={expanded}
          className="focus-ring flex h-6 w-full items-center gap-2 rounded-md px-2 text-gray-600 text-xs hover:text-foreground"
          onClick={() => setExpanded(!expanded)}
        >
          <span className="font-medium">{t("subagent.activity")}</span>
          <FoldCaret expanded={expanded} />
          <span className={cn("ml-auto", status === "in_progress" && "shimmer")}>
            {t(status ? STATUS_TEXTS[status] : "subagent.completedWork")}
          </span>
        </button>
      )}
      {expanded && entries.map((entry) => <SubAgentStatusChip key={entry.toolCallId} entry={entry} onOpen={onOpen} />)}
    </div>
  );
}

function SubAgentStatusChip({ entry, onOpen }: { entry: SubAgentEntry; onOpen: OpenSubAgent }) {
  const { t } = useTranslation("chat");
  const { status, subSessionId, iconIndex } = entry;
  // An empty title means that the call gave none, hence || and not ??.
  const title = entry.title || t("subagent.untitled");
  // While a child runs, the shimmering title shows it, and the status text is left to screen
  // readers.
  const isRunning = status === "in_progress";
  // Can be pressed when there is both a session to open and someone to open it.
  return (
    <button
      type="button"
      disabled={!onOpen || !subSessionId}
      className="focus-ring relative flex h-8 w-full items-center gap-2 rounded-md px-2 text-left text-sm enabled:hover:bg-gray-50"
      onClick={() => subSessionId && onOpen?.(subSessionId, iconIndex)}
    >
      <SubAgentIcon iconIndex={iconIndex} />
      <span className={cn("flex-1 truncate", isRunning && "shimmer")}>{title}</span>
      <span
        className={cn(
          "text-xs",
          status === "failed" ? "text-destructive" : "text-muted-foreground",
          isRunning && "sr-only",
        )}
      >
        {t(STATUS_TEXTS[status])}
      </span>
    </button>
  );
}
