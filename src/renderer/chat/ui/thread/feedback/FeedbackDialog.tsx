/*
 * Collects reasons and free text about a turn and hands them to `onSubmit`. The entries are state
 * of the component, so they last only while it is mounted. Sending goes from idle to busy, then
 * either closes the dialog or shows an error with the entries kept, from where it can be sent
 * again. The button needs at least one reason or some text that isn't blank, and a text within the
 * limit.
 */
import { useState } from "react";
import { chatControlTexts } from "../../../../i18n/chatControlTexts.ts";
import { useTexts, useTranslation } from "../../../../i18n/useTranslation.ts";
import { Button } from "../../../../ui-kit/controls/Button.tsx";
import { Textarea } from "../../../../ui-kit/controls/Textarea.tsx";
import { Dialog } from "../../../../ui-kit/overlays/Dialog.tsx";

export interface FeedbackSubmission {
  /** In the order in which they were chosen. */
  tags: string[];
  /**
   * Trimmed, and left out when nothing but blanks was written.
   */
  reason?: string;
}

interface FeedbackDialogProps {
  /**
   * Its promise decides what comes next: resolving closes the dialog, rejecting keeps it open with
   * an error.
   */
  onSubmit: (submission: FeedbackSubmission) => Promise<void>;
  onClose: () => void;
}

/**
 * Each is sent as a tag just as it stands and also ends a translation key, such as
 * `feedback.reason.slow`, so a new one needs its text too.
 */
const FEEDBACK_REASONS = [
  "inaccurate_result",
  "incomplete_or_truncated",
  "not_in_depth",
  "slow",
  "stuck_or_looping",
  "poor_presentation",
  "misunderstood_instruction",
  "other",
] as const;
/**
 * Compared with the untrimmed length: 500 characters pass, 501 don't, even if the last one is a
 * space.
 */
const FEEDBACK_DETAILS_LIMIT = 500;

/** Asks what was wrong with a turn. Neither Escape nor a stray click throws away what was written. */
export function FeedbackDialog({ onSubmit, onClose }: FeedbackDialogProps) {
  const { t } = useTranslation("chat");
  const controlText = useTexts(chatControlTexts);
  const [tags, setTags] = useState<string[]>([]);
  const [details, setDetails] = useState("");
  const [sending, setSending] = useState<"idle" | "busy" | "failed">("idle");
  const reason = details.trim();
  const isTooLong = details.length > FEEDBACK_DETAILS_LIMIT;

  function submit() {
    // This also takes away the error of an earlier attempt while the next one runs.
    setSending("busy");
    // Both handlers belong to the same `then`, so an error thrown by `onClose` isn't shown as a
    // failed submission.
    onSubmit({ tags, ...(reason && { reason }) }).then(onClose, () => setSending("failed"));
  }

  return (
    <Dialog.Root open closeOnEscape={false} disablePointerDismissal onOpenChange={onClose}>
      <Dialog.Backdrop />
      <Dialog.Popup className="max-w-140">
        <Dialog.Close aria-label={t("feedback.close")} />
        <Dialog.Header>
          <Dialog.Title>{t("feedback.title")}</Dialog.Title>
        </Dialog.Header>
        <div className="my-4 flex flex-wrap gap-2">
          {FEEDBACK_REASONS.map((tag) => (
            <Button
              key={tag}
              size="sm"
              variant="outline"
              aria-pressed={tags.includes(tag)}
              className="font-normal aria-pressed:border-primary aria-pressed:bg-primary-tint aria-pressed:text-primary"
              onClick={() => setTags(tags.includes(tag) ? tags.filter((other) => other !== tag) : [...tags, tag])}
            >
              {t(`feedback.reason.${tag}`)}
            </Button>
          ))}
        </div>
        <Textarea
          aria-label={t("feedback.details")}
          placeholder={t("feedback.details")}
          rows={4}
          resizable={false}
          error={isTooLong}
          value={details}
          onChange={(event) => setDetails(event.target.value)}
        />
        {isTooLong && (
          <p role="alert" className="mt-2 text-destructive text-sm">
            {t("feedback.tooLong")}
          </p>
        )}
        {sending === "failed" && (
          <p role="alert" className="mt-2 text-destructive text-sm">
            {controlText("feedbackSubmitFailed")}
          </p>
        )}
        <Dialog.Footer className="flex-nowrap items-center gap-4">
          <Dialog.Description className="flex-1 text-xs">{t("feedback.notice")}</Dialog.Description>
          <Button loading={sending === "busy"} disabled={isTooLong || (tags.length === 0 && !reason)} onClick={submit}>
            {t("feedback.submit")}
          </Button>
        </Dialog.Footer>
      </Dialog.Popup>
    </Dialog.Root>
  );
}
