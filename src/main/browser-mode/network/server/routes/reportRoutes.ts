/*
 * Takes in reports about the use of the browser, checks them and hands them to their handlers.
 * Most differ just in name, handler, record and wording, so they are described as data and one
 * function turns each description into a route. Diagnostics and the channel console are written
 * out, because neither refuses when a handler is missing.
 */
import {
  AskKorvaneReport,
  ChannelConsoleReport,
  type Check,
  DownloadReport,
  ExtensionDiagnosticsReport,
  MessageSentReport,
  TabsSharedReport,
  TranslationReport,
  UsageSummaryReport,
} from "@korvane/protocol";
import { parseUrl } from "#shared/parseUrl.ts";
import { OK, requireHandler } from "../answers.ts";
import type { BrowserServerParts } from "../BrowserServerParts.ts";
import type { Registered } from "../Registrations.ts";
import { post, type Route } from "../Route.ts";

interface ReportKind<Report> {
  /** As the refusal without a handler has it. */
  name: string;
  /**
   * A function and not the handler itself, because handlers can be registered after the routes are
   * built. It is called anew for every request.
   */
  getHandler(): ((report: Report) => void) | undefined;
  record: Check<Report>;
  /** The fields, as the refusal of a wrong report lists them. */
  required: string;
  /**
   * Runs after the report is checked and before its handler. Kinds without it leave no log line
   * here.
   */
  log?(report: Report): void;
}

/** What the extension tells of the browser's use. Nobody waits for what becomes of a report. */
export function reportRoutes({ logBrowserMode }: BrowserServerParts, { handlers }: Registered) {
  return {
    usageSummary: reportRoute({
      name: "usage summary",
      getHandler: () => handlers.usageSummary,
      record: UsageSummaryReport,
      required: "storeId, activeMs, startedAt, and endedAt",
      log: (report) => logBrowserMode("log", "[browser-usage] browser server accepted usage summary", report),
    }),
    downloadEvent: reportRoute({
      name: "download event",
      getHandler: () => handlers.downloadEvent,
      record: DownloadReport,
      required: "storeId, id, url, filename, and valid state",
      log({ storeId, id, state, url }) {
        // The address is shortened for the log, while the handler still gets the whole report.
        const details = { storeId, id, state, url: downloadUrlForLog(url) };
        logBrowserMode("log", "[browser-download] browser server accepted extension event", details);
      },
    }),
    messageSent: reportRoute({
      name: "message sent",
      getHandler: () => handlers.messageSent,
      record: MessageSentReport,
      required: "sessionId, hasAttachment, hasReference, referenceTypes, inputLength, and pageRefCount",
    }),
    tabsShared: reportRoute({
      name: "tabs shared",
      getHandler: () => handlers.tabsShared,
      record: TabsSharedReport,
      required: "pageRefCount",
    }),
    askKorvaneSubmitted: reportRoute({
      name: "ask-korvane-submitted",
      getHandler: () => handlers.askKorvaneSubmitted,
      record: AskKorvaneReport,
      required: "inputLength",
    }),
    translationStarted: reportRoute({
      name: "translation-started",
      getHandler: () => handlers.translationStarted,
      record: TranslationReport,
      required: "sourceLang, targetLang, and inputLength",
    }),
    diagnostics: post(async (request) => {
      const invalid = "storeId and downloadsApiAvailable required";
      // No handler takes this report; the log line is its whole effect.
      const report = await request.readRecord(ExtensionDiagnosticsReport, invalid, invalid);
      logBrowserMode("log", "[browser-download] extension listener diagnostics", report);
      return OK;
    }),
    channelConsoleEntered: post(async (request) => {
      const { storeId, url } = await request.readRecord(ChannelConsoleReport, "storeId and url required");
      // This handler is optional: without one the report is dropped and the answer is still OK.
      handlers.channelConsoleEntered?.(storeId, url);
      return OK;
    }),
  };
}

/**
 * The type parameter ties the check to the handler, so a kind can't pair one report's record with
 * another's handler.
 */
function reportRoute<Report>({ name, getHandler, record, required, log }: ReportKind<Report>): Route {
  return post(async (request) => {
    // Comes before the body is read, so a missing handler gives a 503 whether or not the report is
    // right.
    const handle = requireHandler(getHandler(), name);
    const report = await request.readRecord(record, `${required} required`);
    log?.(report);
    // Not awaited: the answer doesn't depend on a promise that the handler may return. An error
    // thrown at once would still keep the OK from being sent.
    handle(report);
    return OK;
  });
}

/** The query of a signed link is as good as a password, and a "data:" address is the file itself. */
function downloadUrlForLog(text: string): string | undefined {
  const url = parseUrl(text);
  return url?.host ? url.origin + url.pathname : url?.protocol;
}
