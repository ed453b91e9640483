/*
 * Checks a submission, turns it into a multipart form and posts it to the gateway. Each step
 * records its stage first, so an error leaves annotated with the one it came from. The whole run
 * goes through observeOperation. Faults in fields the application fills in are marked as contract
 * failures, while those in the user's own entries stay plain check errors. When the service gives
 * a reason for a refusal, that becomes the error's message.
 */
import { CheckError, check, nonBlankText, openRecord, z } from "@korvane/protocol";
import { HttpError } from "../../shell/http/apiErrors.ts";
import { getApiClient } from "../../shell/http/getApiClient.ts";
import { annotateError } from "../../shell/operations/errorObservations.ts";
import { type ObservationOptions, observeOperation } from "../../shell/operations/observeOperation.ts";
import { pageSettings } from "../../shell/pageSettings.ts";
import { pageReporter } from "../../telemetry/pageReporter.ts";
import { DESCRIPTION_LENGTH, MAX_NAME_LENGTH, MAX_SCREENSHOTS, MOODS } from "./FeedbackDraft.ts";

/**
 * Exported so that the sender's reports carry the same names as the ones made here.
 */
export const FEEDBACK_OPERATION = { component: "feedback", operation: "submitFeedback" };

const FEEDBACK_PATH = "/gateway/feishu/api/v1/quorell/feedbacks";
/**
 * Three minutes.
 */
const FEEDBACK_TIMEOUT_MS = 180_000;

// The receiving table is kept in Chinese.
const PLATFORM = "Korvane客户端";
/**
 * Keyed by mood; the form carries the value, not the key.
 */
const SENTIMENTS = { satisfied: "满意", neutral: "中立", dissatisfied: "不满意" };
const TOPICS = ["我想加个新功能", "系统报错/打不开", "功能不好用/繁琐", "系统数据错误"] as const;

/**
 * Trimming comes before the length checks that are added to it, so a name of three spaces has
 * length 0 and fails min(1).
 */
const text = z.string().trim();
/** What the application adds by itself: a fault here is ours, not the user's. */
const generatedFields = {
  feedbackId: nonBlankText,
  feedbackUser: text,
  accountId: text,
  companyId: text,
  companyName: text,
  appVersion: text,
  userAgent: text,
  cpuArchitecture: text,
};
const FeedbackSubmission = openRecord({
  name: text.min(1).max(MAX_NAME_LENGTH),
  description: text.min(DESCRIPTION_LENGTH.min).max(DESCRIPTION_LENGTH.max),
  businessImpact: text.optional(),
  feedbackTopic: z.enum(TOPICS).optional(),
  mood: z.enum(MOODS),
  screenshots: z.array(z.instanceof(File)).max(MAX_SCREENSHOTS),
  ...generatedFields,
});
export type FeedbackSubmission = z.infer<typeof FeedbackSubmission>;

/** Resolves when the gateway has taken the feedback. */
export function submitFeedback(input: FeedbackSubmission, observation?: ObservationOptions): Promise<void> {
  // The first stage is set directly and not announced; the later ones go through enter, which does
  // both.
  let stage = "input_contract";
  function enter(next: string): void {
    stage = next;
    pageReporter.stage({ ...FEEDBACK_OPERATION, stage, code: "FEEDBACK_STAGE" });
  }
  async function submit(): Promise<void> {
    try {
      // Work goes on with the checked copy, because the trimmed texts are in that and not in the
      // input.
      const submission = checkSubmission(input);
      enter("attachment_preparation");
      const form = toFormData(submission);
      enter("request");
      const options = { headers: { "X-API-Key": pageSettings().feedbackKey }, timeoutMs: FEEDBACK_TIMEOUT_MS };
      await getApiClient().post(FEEDBACK_PATH, form, options).catch(throwInServiceWords);
      enter("response");
    } catch (error) {
      annotateError(error, { stage });
      throw error;
    }
  }
  return observeOperation(FEEDBACK_OPERATION.component, FEEDBACK_OPERATION.operation, submit, observation);
}

/**
 * One issue in a generated field is enough to mark the whole error: a blank feedbackId has the
 * path ["feedbackId"] and counts as a contract failure, whereas a description that is too short,
 * taken alone, doesn't.
 */
function checkSubmission(input: FeedbackSubmission): FeedbackSubmission {
  const result = check(FeedbackSubmission, input);
  if (result.ok) return result.value;
  const { issues } = result;
  const error = new CheckError(issues);
  if (issues.some(({ path }) => String(path[0]) in generatedFields)) {
    const context = { schema: "FeedbackGeneratedInput", issues, issueCount: issues.length };
    annotateError(error, { code: "SCHEMA_PARSE_FAILED", kind: "contract_failure", context });
  }
  throw error;
}

function toFormData(submission: FeedbackSubmission): FormData {
  const fields = {
    name: submission.name,
    description: submission.description,
    business_impact: submission.businessImpact,
    feedback_topic: submission.feedbackTopic,
    user_sentiment: SENTIMENTS[submission.mood],
    feedback_id: submission.feedbackId,
    feedback_user: submission.feedbackUser,
    account_id: submission.accountId,
    company_id: submission.companyId,
    company_name: submission.companyName,
    feedback_platform: PLATFORM,
    app_version: submission.appVersion,
    user_agent: submission.userAgent,
    cpu_architecture: submission.cpuArchitecture,
  };
  const form = new FormData();
  // The optional fields may be undefined, which FormData would write out as the word "undefined".
  for (const [name, value] of Object.entries(fields)) if (value !== undefined) form.set(name, value);
  // Appended, since set would replace the file before it and leave only the last.
  for (const file of submission.screenshots) form.append("attachments", file, file.name);
  return form;
}

/**
 * Uses the first non-empty text of message, error and detail, so an empty message with the detail
 * "Too large" throws "Too large", with the original as its cause. Object() turns false or null
 * into an object without these fields, and the original is then thrown unchanged.
 */
function throwInServiceWords(cause: unknown): never {
  const { message, error, detail } = Object(cause instanceof HttpError && cause.responseData);
  const reason = [message, error, detail].find((words) => typeof words === "string" && words !== "");
  throw reason ? new Error(reason, { cause }) : cause;
}
