/*
 * Reports a failed session load to telemetry, sorted by the text of its deepest cause.
 */
import { getObservationSourceContext } from "../../../shell/operations/reportOperationFailure.ts";
import { pageReporter } from "../../../telemetry/pageReporter.ts";
import { summarizeErrorCauses } from "./summarizeErrorCauses.ts";

/** The first that fits holds. Only reports are sorted by these words: the database's own errors come without a code. */
const CODES: [RegExp, string][] = [
  [/^unknown session:|session not found/i, "SESSION_NOT_FOUND"],
  [/context_switch_in_progress/i, "AGENT_CONTEXT_SWITCHING"],
  [/no_active_context|agent_not_ready|degraded/i, "AGENT_NOT_READY"],
  [/timeout|timed out/i, "SNAPSHOT_TIMEOUT"],
  [/database is locked|sqlite_busy/i, "STORE_BUSY"],
  [/does not support snapshots/i, "TRANSPORT_UNSUPPORTED"],
  [/query_failed|chat query failed/i, "STORE_READ_FAILED"],
];

export function reportChatLoadFailure({ sessionId, error }: { sessionId: string; error: unknown }): void {
  const { summary, causes } = summarizeErrorCauses(error);
  // A "Chat query failed" caused by "database is locked" gives STORE_BUSY, since the outer text
  // isn't tested. An error without text gives UNKNOWN.
  const code = CODES.find(([words]) => words.test(summary))?.[1] ?? "UNKNOWN";
  // Goes into the report's context twice: spread after the session's fields, where it wins for a
  // name they share, and whole under its own name.
  const sourceContext = getObservationSourceContext();
  pageReporter.report(error, {
    component: "chat",
    operation: "loadMessages",
    stage: "render",
    kind: "chat_load_failure",
    code,
    level: code === "SESSION_NOT_FOUND" ? "warning" : "error",
    occurrenceId: crypto.randomUUID(),
    context: { sessionId, summary, causes, ...sourceContext, sourceContext },
  });
}
