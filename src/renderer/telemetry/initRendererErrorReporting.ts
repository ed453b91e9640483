import { check, type ErrorReportIdentity } from "@korvane/protocol";
import { startErrorReportClient } from "#shared/failures/ErrorReportClient.ts";
import { QueuedReport, type ReportStore } from "#shared/failures/ErrorReportOutbox.ts";
import { RELEASE_CHANNEL, RELEASE_NAME } from "#shared/release.ts";
import { errorReportingHub, setErrorReportingHub } from "./pageReporter.ts";

const KEY_PREFIX = "korvane.error-report.";

/** Starts the page's client, which from then on also reports what no code caught. False when the address is empty. */
export function initRendererErrorReporting(dsn: string): boolean {
  const client = startErrorReportClient({
    dsn,
    release: RELEASE_NAME,
    environment: RELEASE_CHANNEL,
    platform: "javascript",
    tags: { process: "renderer", component: "desktop", session_id: crypto.randomUUID() },
    store: localReportStore,
  });
  setErrorReportingHub(client);
  if (!client) return false;
  addEventListener("error", onUncaughtError);
  addEventListener("unhandledrejection", onUnhandledRejection);
  return true;
}

export function setErrorReportAccount(account: ErrorReportIdentity | null): void {
  errorReportingHub()?.setIdentity(account);
}

/** An event without an error is the browser's own notice, such as the one about a resize loop. */
function onUncaughtError({ error }: ErrorEvent): void {
  if (error) reportUncaught(error);
}

function onUnhandledRejection({ reason }: PromiseRejectionEvent): void {
  reportUncaught(reason);
}

let lastUncaught = "";

/** A timer or an animation can throw the same error many times a second. */
function reportUncaught(thrown: unknown): void {
  const identity = thrown instanceof Error ? `${thrown.message}\n${thrown.stack}` : String(thrown);
  if (identity === lastUncaught) return;
  lastUncaught = identity;
  errorReportingHub()?.capture(thrown, { handled: false });
}

const localReportStore: ReportStore = {
  load: () =>
    Object.keys(localStorage)
      .filter((key) => key.startsWith(KEY_PREFIX))
      .map((key) => check(QueuedReport, JSON.parse(localStorage.getItem(key) ?? "null")))
      .flatMap((report) => (report.ok ? [report.value] : [])),
  save: (report) => localStorage.setItem(KEY_PREFIX + report.eventId, JSON.stringify(report)),
  remove: (eventId) => localStorage.removeItem(KEY_PREFIX + eventId),
};
