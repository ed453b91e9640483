/*
 * Holds the draft of one feedback message, checks it on every render and sends it. Typing, the
 * mood picker, the file picker and pasting all end in `change`, which merges into the draft.
 * Errors are computed at once but shown only for touched fields. The status runs from writing to
 * sending, then to sent, which calls `onSent`, or back to writing after a failure.
 */
import { type FormEvent, type ReactNode, useEffect, useId, useState } from "react";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { Field, FieldError, FieldLabel } from "../../ui-kit/controls/Field.tsx";
import { Input } from "../../ui-kit/controls/Input.tsx";
import { Textarea } from "../../ui-kit/controls/Textarea.tsx";
import { toast } from "../../ui-kit/feedback/toast.ts";
import {
  DESCRIPTION_LENGTH,
  draftErrors,
  EMPTY_DRAFT,
  type FeedbackDraft,
  MAX_NAME_LENGTH,
  MAX_SCREENSHOTS,
  screenshotRefusal,
} from "./FeedbackDraft.ts";
import { MoodPicker } from "./MoodPicker.tsx";
import { ScreenshotPicker } from "./ScreenshotPicker.tsx";
import { sendFeedbackDraft } from "./sendFeedbackDraft.ts";
import { usePastedImages } from "./usePastedImages.ts";

type RequiredField = "name" | "mood" | "description";

export function FeedbackForm({ onSent }: { onSent(): void }) {
  const { t } = useTranslation("common");
  const id = useId();
  const [draft, setDraft] = useState(EMPTY_DRAFT);
  // A field may be listed several times, as each blur adds it; only its presence counts.
  const [touched, setTouched] = useState<RequiredField[]>([]);
  const [status, setStatus] = useState<"writing" | "sending" | "sent">("writing");
  const { name, mood, description, screenshots } = draft;
  const errors = draftErrors(draft, t);
  const isValid = !Object.values(errors).some(Boolean);
  // "sent" counts as sending too, so the form stays locked until its owner closes it and can't be
  // sent twice.
  const isSending = status !== "writing";

  // Merging into the last state lets several changes before one render add up instead of the later
  // undoing the earlier.
  const change = (changes: Partial<FeedbackDraft>) => setDraft((last) => ({ ...last, ...changes }));
  const touch = (field: RequiredField) => setTouched((last) => [...last, field]);
  const errorOf = (field: RequiredField) => touched.includes(field) && errors[field];

  function addScreenshots(files: File[]): void {
    // The pasting hook gets this function whatever the status, so the lock must be checked here as
    // well as in the picker.
    if (isSending) return;
    const refusal = screenshotRefusal(files);
    // One unsuitable file refuses the whole batch, and the draft stays as it was.
    if (refusal) return void toast.error(t(refusal));
    // The id tells entries apart even when the same file was added twice; removal goes by it.
    const added = files.map((file) => ({ id: crypto.randomUUID(), file }));
    // Earlier screenshots take precedence: with two present and two more offered, the first new
    // one is kept and the last is dropped without a message.
    change({ screenshots: [...screenshots, ...added].slice(0, MAX_SCREENSHOTS) });
  }
  usePastedImages(addScreenshots);

  async function submit(event: FormEvent): Promise<void> {
    event.preventDefault();
    // Enter in the name field gets here even while the button is disabled. Marking all fields as
    // touched then shows what is missing.
    setTouched(["name", "mood", "description"]);
    // A valid draft has a mood, but the compiler can't tell that from `isValid`; the extra check
    // narrows the type for the call below.
    if (!isValid || !mood || isSending) return;
    setStatus("sending");
    // After a failure the draft is still there, and the user can submit it again.
    setStatus((await sendFeedbackDraft({ ...draft, mood })) ? "sent" : "writing");
  }
  // By way of an effect: the late answer to a form that was cancelled must not close the next one.
  useEffect(() => {
    // Once the form is unmounted its effects no longer run, so a late "sent" goes nowhere.
    if (status === "sent") onSent();
  }, [status, onSent]);

  return (
    <form noValidate className="flex min-h-0 flex-col" onSubmit={submit}>
      <div className="flex flex-col gap-4 overflow-y-auto px-4 py-1">
        <FormField label={t("feedbackNameLabel")} htmlFor={`${id}-name`} error={errorOf("name")}>
          <Input
            autoFocus
            required
            id={`${id}-name`}
            value={name}
            maxLength={MAX_NAME_LENGTH}
            readOnly={isSending}
            placeholder={t("feedbackNamePlaceholder")}
            error={Boolean(errorOf("name"))}
            inputClassName="text-xs"
            onChange={({ target }) => change({ name: target.value })}
            onBlur={() => touch("name")}
            onKeyDown={(event) => event.key === "Enter" && submit(event)}
          />
        </FormField>
        <FormField label={t("howAreYouFeeling")} error={errorOf("mood")}>
          <MoodPicker value={mood} invalid={Boolean(errorOf("mood"))} onChange={(chosen) => change({ mood: chosen })} />
        </FormField>
        <FormField
          label={t("description")}
          htmlFor={`${id}-description`}
          note={`(${description.trim().length}/${DESCRIPTION_LENGTH.max})`}
          error={errorOf("description")}
        >
          <Textarea
            required
            id={`${id}-description`}
            value={description}
            rows={4}
            resizable={false}
            maxLength={DESCRIPTION_LENGTH.max}
            readOnly={isSending}
            placeholder={t("tellUsWhatsOnYourMind10500Characters")}
            error={Boolean(errorOf("description"))}
            className="min-h-24 text-xs"
            onChange={({ target }) => change({ description: target.value })}
            onBlur={() => touch("description")}
          />
        </FormField>
        <FormField
          optional
          label={t("screenshotCount", { count: screenshots.length, max: MAX_SCREENSHOTS })}
          note={t("optional")}
        >
          <p className="-mt-1 text-muted-foreground text-xs">{t("feedbackScreenshotLimit")}</p>
          <ScreenshotPicker
            screenshots={screenshots}
            disabled={isSending}
            onAdd={addScreenshots}
            onRemove={(removed) =>
              change({ screenshots: screenshots.filter((screenshot) => screenshot.id !== removed) })
            }
          />
        </FormField>
      </div>
      <Button type="submit" className="mx-4 mt-3 mb-4 h-8" disabled={!isValid} loading={isSending}>
        {t("submitFeedback")}
      </Button>
    </form>
  );
}

interface FormFieldProps {
  label: string;
  htmlFor?: string;
  optional?: boolean;
  /** At the end of the label's row. */
  note?: string;
  error?: string | false;
  children: ReactNode;
}

/**
 * Fields count as required unless marked optional. The asterisk is hidden from assistive
 * technology, so the control inside has to say `required` itself where that matters.
 */
function FormField({ label, htmlFor, optional, note, error, children }: FormFieldProps) {
  return (
    <Field data-invalid={Boolean(error)}>
      <div className="flex items-center gap-1 text-xs">
        <FieldLabel htmlFor={htmlFor} className="text-xs">
          {label}
        </FieldLabel>
        {!optional && (
          <span aria-hidden className="text-destructive">
            *
          </span>
        )}
        <span className="ml-auto text-muted-foreground">{note}</span>
      </div>
      {children}
      <FieldError className="text-xs">{error}</FieldError>
    </Field>
  );
}
