import { check } from "@korvane/protocol";
import { RELEASE_CHANNEL, RELEASE_NAME } from "../release.ts";
import { type ErrorReportClient, startErrorReportClient } from "./ErrorReportClient.ts";
import { QueuedReport, type ReportStore } from "./ErrorReportOutbox.ts";

/** Of the settings that come with the page. */
export interface WindowReportSettings {
  errorReportDsn?: string;
  homeDir?: string;
}

let client: ErrorReportClient | null = null;
let lastUncaught = "";

/**
 * Starts the client of a page or of its bridge, which from then on also reports what no code caught; each hears only
 * the errors of its own world. Null when the address is empty.
 */
export function startWindowErrorReporting(
  { errorReportDsn = "", homeDir }: WindowReportSettings,
  process: "renderer" | "bridge",
): ErrorReportClient | null {
  client = startErrorReportClient({
    dsn: errorReportDsn,
    homeDir,
    release: RELEASE_NAME,
    environment: RELEASE_CHANNEL,
    platform: "javascript",
    tags: { process, component: "desktop", session_id: crypto.randomUUID() },
    store: localReportStore(process === "bridge" ? "korvane.bridge-error-report." : "korvane.error-report."),
  });
  addEventListener("error", onUncaughtError);
  addEventListener("unhandledrejection", onUnhandledRejection);
  return client;
}

/** An event without an error is the browser's own notice, such as the one about a resize loop. */
function onUncaughtError({ error }: ErrorEvent): void {
  if (error) reportUncaught(error);
}

function onUnhandledRejection({ reason }: PromiseRejectionEvent): void {
  reportUncaught(reason);
}

/** A timer or an animation can throw the same error many times a second. */
function reportUncaught(thrown: unknown): void {
  const identity = thrown instanceof Error ? `${thrown.message}\n${thrown.stack}` : String(thrown);
  if (identity === lastUncaught) return;
  lastUncaught = identity;
  client?.capture(thrown, { handled: false });
}

function localReportStore(keyPrefix: string): ReportStore {
  return {
    load: () =>
      Object.keys(localStorage)
        .filter((key) => key.startsWith(keyPrefix))
        .map((key) => check(QueuedReport, JSON.parse(localStorage.getItem(key) ?? "null")))
        .flatMap((report) => (report.ok ? [report.value] : [])),
    save: (report) => localStorage.setItem(keyPrefix + report.eventId, JSON.stringify(report)),
    remove: (eventId) => localStorage.removeItem(keyPrefix + eventId),
  };
}
