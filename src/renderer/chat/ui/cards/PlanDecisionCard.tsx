/*
 * Lets the user approve a plan, send feedback on it, or dismiss it. Each of these goes through
 * `decide`, which locks the card, calls `onAction`, and forgets the written feedback only when
 * that has succeeded. The button beside the field and the Enter key both use `written`, which is
 * feedback if there is text and a dismissal if there is none. After a failure the same decision is
 * kept for another try.
 */
import { type PlanReviewChoice, z } from "@korvane/protocol";
import { XIcon } from "@phosphor-icons/react/X";
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { Textarea } from "../../../ui-kit/controls/Textarea.tsx";
import { trimMessage } from "../../trimMessage.ts";
import { isPasted } from "../isPasted.ts";
import { DecisionCard } from "./DecisionCard.tsx";
import { OptionRow } from "./OptionRow.tsx";
import { useCardDraft } from "./useCardDraft.ts";

/**
 * A dismissal also says where it came from: `close` is the cross, `skip` the button beside an
 * empty field.
 */
export type PlanReviewDecision =
  Exclude<PlanReviewChoice, { action: "dismiss" }> | { action: "dismiss"; source: "close" | "skip" };

interface PlanDecisionCardProps {
  /** Names the review that it decides on. */
  reviewKey: string;
  topic?: string;
  /** A failure is shown on the card, which then offers nothing but the same decision again. */
  onAction(decision: PlanReviewDecision): unknown;
}

/**
 * The shape of the stored draft. Once `isPasted` is true, later typing keeps it true.
 */
const Feedback = z.object({ text: z.string(), isPasted: z.boolean().optional() });

/**
 * The decision travels with the status, so that a retry repeats exactly what was sent.
 */
type Progress = { status: "idle" } | { status: "submitting" | "failed"; decision: PlanReviewDecision };

export function PlanDecisionCard({ reviewKey, topic, onAction }: PlanDecisionCardProps) {
  const { t } = useTranslation("chat");
  const feedback = useCardDraft(reviewKey, Feedback, { text: "" });
  const [progress, setProgress] = useState<Progress>({ status: "idle" });
  // A failure counts as busy, too: the field, the approval and the cross stay disabled, and the
  // retry button, which doesn't look at this, is the only way on.
  const isBusy = progress.status !== "idle";
  const text = trimMessage(feedback.draft.text);
  // The trimmed text comes after the spread and so replaces the raw one: "Cheaper " goes out as
  // "Cheaper".
  const written: PlanReviewDecision = text
    ? { action: "feedback", ...feedback.draft, text }
    : { action: "dismiss", source: "skip" };

  function decide(decision: PlanReviewDecision) {
    setProgress({ status: "submitting", decision });
    // Calling `onAction` inside `then` turns an error that it throws at once into the same failure
    // as a rejected promise. After a success the status stays `submitting`, so the card can't
    // decide twice.
    Promise.resolve(decision)
      .then(onAction)
      .then(feedback.forget, () => setProgress({ status: "failed", decision }));
  }

  return (
    <DecisionCard
      page={progress.status}
      caption={<span className="block truncate">{[t("planCard.label"), topic].filter(Boolean).join(" · ")}</span>}
      heading={t("planDecision.title")}
      tools={
        <IconButton
          label={t("planDecision.close")}
          disabled={isBusy}
          onClick={() => decide({ action: "dismiss", source: "close" })}
        >
          <XIcon size={16} />
        </IconButton>
      }
      footer={
        <>
          <Textarea
            growing
            className="w-0 flex-1"
            value={feedback.draft.text}
            disabled={isBusy}
            aria-label={t("planDecision.feedbackLabel")}
            placeholder={t("planDecision.feedback")}
            onChange={({ target, nativeEvent }) =>
              feedback.change({ text: target.value, isPasted: isPasted(nativeEvent) || feedback.draft.isPasted })
            }
            onKeyDown={(event) => {
              // Enter on a blank field does nothing; dismissing the plan takes a click.
              if (event.key !== "Enter" || !text) return;
              event.preventDefault();
              decide(written);
            }}
          />
          {progress.status === "failed" ? (
            <>
              <Button variant="outline" onClick={() => decide(progress.decision)}>
                {t("planDecision.retry")}
              </Button>
              <p role="alert" className="w-full text-destructive text-xs">
                {t("planDecision.submitFailed")}
              </p>
            </>
          ) : (
            <Button variant={text ? "default" : "outline"} disabled={isBusy} onClick={() => decide(written)}>
              {t(text ? "planDecision.submit" : "planDecision.dismiss")}
            </Button>
          )}
        </>
      }
    >
      <div className="mt-2 pr-2 pl-5">
        <OptionRow marker={1} disabled={isBusy} onClick={() => decide({ action: "approve" })}>
          {t("planDecision.approve")}
        </OptionRow>
      </div>
    </DecisionCard>
  );
}
