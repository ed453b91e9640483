/*
 * Draws an approval that has been decided as a compact row with its verdict, question and time,
 * and keeps the expanded state locally. Opening the row reveals a caption and a scrolling preview,
 * each only if there is something to show. The full view is left to the host through
 * ThreadContext, and its button is disabled without a handler or a preview. A missing decision
 * time parses to NaN, for which SentTime draws nothing.
 */
import type { ActionApprovalPart } from "@korvane/protocol";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { XIcon } from "@phosphor-icons/react/X";
import { use, useState } from "react";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { cn } from "../../../../ui-kit/cn.ts";
import { SentTime } from "../SentTime.tsx";
import { ThreadContext } from "../ThreadContext.ts";
import { OperationPreview } from "./OperationPreview.tsx";
import { saysSomething } from "./previewFields.ts";

/** A decided approval: one row, which opens to what was asked. */
export function ApprovalHistoryCard({ approval }: { approval: ActionApprovalPart }) {
  const { t } = useTranslation("chat");
  const { onOpenApprovalDetails } = use(ThreadContext);
  const [expanded, setExpanded] = useState(false);
  const { title, prompt, description, content } = approval.preview;
  // The row shows the prompt, or the title when there is none, and the caption adds what the row
  // doesn't say yet. With the prompt "Send it?" and the title "Mail", the caption is "Mail";
  // without a prompt, "Mail" is in the row and the description becomes the caption.
  const caption = prompt ? title : description;
  // One entry that says something is enough. Missing content gives undefined, which counts as no
  // preview both for the button and for the expanded part.
  const hasPreview = content?.some(saysSomething);
  // Every status other than "allowed" gets the cross and the rejected text, so this card suits
  // only approvals that are already decided.
  const isAllowed = approval.authorizationStatus === "allowed";
  const Icon = isAllowed ? CheckIcon : XIcon;

  return (
    <section aria-label={t("approval.history.cardLabel")} className="rounded-md border border-border text-sm">
      <div className="flex items-baseline gap-2 px-2.5 py-1.5">
        <button
          type="button"
          aria-expanded={expanded}
          className="focus-ring flex min-w-0 flex-1 items-baseline gap-2 rounded-sm text-left text-gray-600 hover:text-foreground"
          onClick={() => setExpanded(!expanded)}
        >
          <Icon
            aria-hidden
            size={14}
            weight="bold"
            className={cn("mt-0.75 shrink-0 self-start", isAllowed ? "text-success" : "text-destructive")}
          />
          <span className={cn("min-w-0 flex-1", expanded ? "wrap-anywhere" : "truncate")}>
            <b className="font-medium text-foreground">
              {t(isAllowed ? "approval.history.allowed" : "approval.history.rejected")}
            </b>{" "}
            {prompt || title}
          </span>
        </button>
        <SentTime instant={Date.parse(approval.decidedAt ?? "")} />
        <button
          type="button"
          disabled={!hasPreview || !onOpenApprovalDetails}
          className="focus-ring shrink-0 rounded-sm font-medium text-primary text-xs enabled:hover:underline disabled:opacity-50"
          onClick={() => onOpenApprovalDetails?.(approval)}
        >
          {t("approval.viewFull")}
        </button>
      </div>
      {expanded && caption && <p className="wrap-anywhere pr-2.5 pb-2 pl-8 text-muted-foreground text-xs">{caption}</p>}
      {expanded && hasPreview && (
        <section
          aria-label={t("approval.preview")}
          // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, and keys must be able to scroll it
          tabIndex={0}
          className="surface-sheet focus-ring max-h-72 overflow-y-auto rounded-b-md border-border border-t"
        >
          <OperationPreview content={content} className="rounded-none border-0" />
        </section>
      )}
    </section>
  );
}
