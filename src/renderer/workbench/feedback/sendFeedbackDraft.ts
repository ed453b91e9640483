/*
 * Completes a draft with the application's identity, read over IPC, and with the writer, read from
 * the app state, then gives it to submitFeedback. A failure in either stage lands in one catch,
 * which reports it, tracks it, shows a toast and returns false, so callers go by the result and
 * needn't catch these failures.
 */
import { openRecord, z } from "@korvane/protocol";
import { translate } from "../../i18n/i18n.ts";
import { parseWithContract } from "../../shell/operations/parseWithContract.ts";
import {
  createOperationReport,
  getObservationSourceContext,
  reportOperationFailure,
} from "../../shell/operations/reportOperationFailure.ts";
import { getAppState } from "../../shell/state/useAppStateStore.ts";
import { pageReporter } from "../../telemetry/pageReporter.ts";
import { trackTelemetryEvent } from "../../telemetry/trackTelemetryEvent.ts";
import { toast } from "../../ui-kit/feedback/toast.ts";
import type { FeedbackDraft, Mood } from "./FeedbackDraft.ts";
import { FEEDBACK_OPERATION, submitFeedback } from "./submitFeedback.ts";

const FeedbackAppIdentity = openRecord({ appVersion: z.string(), arch: z.string() });

/** Sends it with who wrote it and on what, and tells the user how that went. True when it has arrived. */
export async function sendFeedbackDraft({ screenshots, ...entered }: FeedbackDraft & { mood: Mood }): Promise<boolean> {
  // Taken before anything is awaited, and shared by the report and the submission.
  const sourceContext = getObservationSourceContext();
  const report = createOperationReport(FEEDBACK_OPERATION.component, FEEDBACK_OPERATION.operation, sourceContext);
  const track = (result: "success" | "error") =>
    trackTelemetryEvent("feedback_submit", { rating: entered.mood, has_screenshot: screenshots.length > 0, result });
  // The catch reads this to name the step that failed: a malformed identity is reported under
  // "identity", a refused request under "submit".
  let stage = "identity";
  try {
    pageReporter.stage({ ...report, stage });
    const identity = await window.systemAPI.getAppIdentity();
    const app = parseWithContract(FeedbackAppIdentity, identity, "FeedbackAppIdentity", { source: "ipc" });
    stage = "submit";
    pageReporter.stage({ ...report, stage });
    const submission = {
      ...entered,
      ...describeWriter(),
      screenshots: screenshots.map(({ file }) => file),
      feedbackId: crypto.randomUUID(),
      appVersion: app.appVersion,
      cpuArchitecture: app.arch,
      userAgent: navigator.userAgent,
    };
    await submitFeedback(submission, { defer: true, sourceContext });
  } catch (error) {
    reportOperationFailure(error, { ...report, stage });
    track("error");
    toast.error(translate("submitFailed"));
    return false;
  }
  // Outside the try, so that a fault while announcing the success isn't reported as a failed
  // sending.
  track("success");
  toast.success(translate("feedbackSubmittedThanks"));
  return true;
}

/**
 * Each field must be a string, so a missing value falls back to one. Without an access context,
 * account "a7" gives its id as feedbackUser as well.
 */
function describeWriter() {
  const { session, access } = getAppState();
  return {
    feedbackUser: access.context?.member.displayName ?? session.accountId ?? "",
    accountId: session.accountId ?? "",
    companyId: session.companyId ?? "",
    companyName: access.context?.company.name ?? "",
  };
}
