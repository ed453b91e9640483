/*
 * Shows the feedback dialog in a portal on the document body while the store's open flag is set. A
 * change of account, Escape, the close button and a finished sending all end in closeFeedback, but
 * just the key and the button go through cancel, which also counts the closing as a cancellation.
 * The subscriptions last as long as FeedbackPanel, whereas the form and the focus handling mount
 * and unmount with the open dialog.
 */
import { XIcon } from "@phosphor-icons/react/X";
import { useEffect, useId } from "react";
import { createPortal } from "react-dom";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { onDidChangeAppState } from "../../shell/state/useAppStateStore.ts";
import { trackTelemetryEvent } from "../../telemetry/trackTelemetryEvent.ts";
import { IconButton } from "../../ui-kit/controls/IconButton.tsx";
import { isFieldInUse } from "../../ui-kit/fieldInUse.ts";
import { onFreeEscape } from "../../ui-kit/onFreeEscape.ts";
import { useFocusReturn } from "../../ui-kit/useFocusReturn.ts";
import { FeedbackForm } from "./FeedbackForm.tsx";
import { closeFeedback, useFeedbackStore } from "./useFeedbackStore.ts";

/** Floats over the window, which stays usable. Closing it forgets what was written, and so does a change of account. */
export function FeedbackPanel() {
  useEffect(() => onDidChangeAppState(({ session }) => session.accountId, closeFeedback), []);
  // From the start, so that it hears the key before what it floats over.
  useEffect(() => onFreeEscape(cancelByKey), []);
  return useFeedbackStore(({ open }) => open) && createPortal(<OpenPanel />, document.body);
}

function OpenPanel() {
  const { t } = useTranslation("common");
  const headingId = useId();
  useFocusReturn();
  return (
    <div
      role="dialog"
      aria-labelledby={headingId}
      data-slot="feedback-panel"
      className="surface-sheet fixed bottom-19 left-4 z-feedback flex max-h-[calc(100vh-7.5rem)] w-md max-w-[calc(100vw-2rem)] animate-popup flex-col rounded-lg shadow-xl motion-reduce:animate-none"
    >
      <div className="flex shrink-0 items-center justify-between py-2.5 pr-2.5 pl-4">
        <h2 id={headingId} className="font-semibold text-base">
          {t("feedback")}
        </h2>
        <IconButton label={t("closeFeedbackPopup")} onClick={cancel}>
          <XIcon size={16} />
        </IconButton>
      </div>
      <FeedbackForm onSent={closeFeedback} />
    </div>
  );
}

/**
 * Subscribed once, so it reads the open flag from the store at the moment of the key. With focus
 * inside the panel Escape cancels even from a field; with focus elsewhere it cancels unless a
 * field is in use there.
 */
function cancelByKey(event: KeyboardEvent): void {
  const isOwn = document.activeElement?.closest("[data-slot=feedback-panel]");
  // Whoever is writing beside it isn't cancelling that.
  if (!useFeedbackStore.getState().open || (!isOwn && isFieldInUse())) return;
  // Reached only when the panel does close: an Escape meant for something else keeps its default.
  event.preventDefault();
  cancel();
}

function cancel(): void {
  trackTelemetryEvent("feedback_cancel", {});
  closeFeedback();
}
