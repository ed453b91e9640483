/*
 * Shows a call that put questions to the user as a folding step, with questions and answers listed
 * below. The title counts the questions once the call has completed; until then, or if it failed
 * or was cancelled, it is the item's own label.
 */
import { Fragment } from "react";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import type { ToolDisplayItem } from "../buildToolDisplayItem.ts";
import { FoldingStep } from "./FoldingStep.tsx";

/** The questions that the agent asked, with the user's answers. */
export function AskedUserItem({ item }: { item: ToolDisplayItem }) {
  const { t } = useTranslation("chat");
  // An item without questions gets an empty list, so a completed one still renders, under the
  // title for an unknown number.
  const { icon, status, label, waitingQuestions: questions = [] } = item;
  const count = questions.length;
  // The suffix serves the English plural: 2 questions give "Asked 2 questions", and 1 gives no
  // "s".
  const asked =
    count > 0 ? t("tool.waiting.asked", { count, suffix: count === 1 ? "" : "s" }) : t("tool.waiting.askedUnknown");
  return (
    <FoldingStep icon={icon} title={status === "completed" ? asked : label} isRunning={status === "running"}>
      <dl className="text-sm wrap-anywhere">
        {questions.map(({ question, answer, skipped, unanswered }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: two questions may read alike, and their order never changes
          <Fragment key={index}>
            <dt className="pt-0.5 text-gray-500">{question}</dt>
            {answer && <dd className="pb-0.5 font-medium whitespace-pre-line text-foreground">{answer}</dd>}
            {(skipped || unanswered) && <dd className="pb-0.5 text-gray-600">{t("tool.waiting.noAnswer")}</dd>}
          </Fragment>
        ))}
      </dl>
    </FoldingStep>
  );
}
