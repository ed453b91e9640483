/*
 * Draws an approval as a read-only page: caption, question and description stand in a header that
 * keeps its height, and the preview of the operation scrolls in the space left below. Everything
 * comes from the props, and no state is kept. Caption and description are left out when they are
 * null or empty. Without content the whole preview section is left out too, so that no empty
 * region takes the keyboard focus.
 */
import { OperationPreview } from "../../chat/ui/thread/approvals/OperationPreview.tsx";
import { useTranslation } from "../../i18n/useTranslation.ts";
import type { WorkspacePageProps } from "../../workbench/registry/workspacePageProps.ts";

/** An approval's card at full size. The decision is taken in the chat. */
export function ActionApprovalTabHost({
  caption,
  question,
  description,
  content,
}: WorkspacePageProps<"action-approval">) {
  const { t } = useTranslation("common");
  return (
    <div className="page-x flex h-full flex-col gap-4 pt-5 pb-6">
      <header className="wrap-anywhere shrink-0 select-text space-y-1">
        {caption && <p className="text-muted-foreground text-xs">{caption}</p>}
        <h1 className="font-medium text-xl">{question}</h1>
        {description && <p className="whitespace-pre-wrap text-muted-foreground text-sm">{description}</p>}
      </header>
      {content && content.length > 0 && (
        <section
          aria-label={t("approvalPreviewTitle")}
          // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, and keys must be able to scroll it
          tabIndex={0}
          className="focus-ring min-h-0 flex-1 select-text overflow-y-auto rounded-lg bg-muted p-3"
        >
          <OperationPreview content={content} className="surface-sheet mx-auto max-w-190" />
        </section>
      )}
    </div>
  );
}
