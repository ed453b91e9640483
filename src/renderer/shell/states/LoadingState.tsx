/*
 * Fills the place of content that is on its way, and holds back the spinner and text so that quick
 * loads don't flicker.
 */
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Spinner } from "../../ui-kit/brand/Spinner.tsx";
import { cn } from "../../ui-kit/cn.ts";
import { useDelayedFlag } from "../../ui-kit/feedback/useDelayedFlag.ts";

const UNNOTICED_MS = 400;

/** Stands where content will be. A short wait shows nothing. */
export function LoadingState({ text, className }: { text?: string; className?: string }) {
  const { t } = useTranslation("common");
  // Only the content waits: the `status` element is there from the start, so that screen readers
  // can announce what appears in it.
  const isSlow = useDelayedFlag(true, UNNOTICED_MS);
  return (
    <div
      role="status"
      className={cn("flex items-center justify-center gap-2 py-8 text-muted-foreground text-sm", className)}
    >
      {isSlow && (
        <>
          <Spinner />
          {text ?? t("loading")}
        </>
      )}
    </div>
  );
}
