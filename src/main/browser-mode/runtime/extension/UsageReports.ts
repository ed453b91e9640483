import {
  type AskKorvaneReport,
  type MessageSentReport,
  type RuntimeTarget,
  runtimeStoreKey,
  type TabsSharedReport,
  type TranslationReport,
  targetFromStoreId,
  type UsageSummaryReport,
} from "@korvane/protocol";
import type { TelemetryEventName, TelemetryEventProperties } from "@korvane/protocol/telemetry";
import type { BrowserUsageSummary } from "#shared/browser-mode/BrowserUsageSummary.ts";
import { parseUrl } from "#shared/parseUrl.ts";
import type { LogBrowserMode } from "../../../telemetry/log/BrowserConsoleLog.ts";
import type { OpenStore } from "../stores/OpenStore.ts";
import { storeDetailsOf } from "../stores/storeDescriptions.ts";

export interface UsageReportsParts {
  hasRuntime(target: RuntimeTarget): boolean;
  getStore(storeId: string): Pick<OpenStore, "info" | "session"> | undefined;
  track<Name extends TelemetryEventName>(name: Name, properties: TelemetryEventProperties<Name>): void;
  /** False when there is no main window. */
  sendSummary(summary: BrowserUsageSummary): boolean;
  logBrowserMode: LogBrowserMode;
}

/** Counts what the person and the agent do in the browsers. Each event names its properties: the catalog is strict. */
export class UsageReports {
  private readonly enteredStores = new WeakSet<object>();

  constructor(private readonly parts: UsageReportsParts) {}

  forwardUsageSummary({ storeId, pageId, activeMs, startedAt, endedAt }: UsageSummaryReport): void {
    const { hasRuntime, getStore, sendSummary, logBrowserMode } = this.parts;
    const reported = { storeId, ...(pageId && { pageId }), activeMs, startedAt, endedAt };
    logBrowserMode("log", "[browser-mode] usage summary received", reported);
    if (!(Number.isFinite(activeMs) && activeMs > 0)) return;
    const target = targetFromStoreId(storeId);
    const warnDropped = (reason: string) => {
      const details = { target, runtimeKey: storeId, storeId, pageId, activeMs };
      logBrowserMode("warn", `[browser-mode] usage summary dropped: ${reason}`, details);
    };
    if (!hasRuntime(target)) {
      warnDropped("runtime not found");
      return;
    }
    const store = getStore(storeId);
    const { store_name: storeName, ...place } = this.resolveStoreMeta(storeId);
    const session = store && { runtimeSessionId: store.session.sessionId };
    const isSent = sendSummary({ target, ...reported, ...session, ...(storeName && { storeName }), ...place });
    if (!isSent) warnDropped("window unavailable");
  }

  forwardMessageSent(report: MessageSentReport): void {
    this.parts.track("browser_sidebar_message_sent", {
      session_id: report.sessionId,
      ...this.reportedStore(report.storeId),
      has_attachment: report.hasAttachment,
      has_reference: report.hasReference,
      reference_types: report.referenceTypes.filter((type) => typeof type === "string"),
      input_length: report.inputLength,
      page_ref_count: report.pageRefCount,
    });
  }

  forwardTabsShared({ storeId, pageRefCount }: TabsSharedReport): void {
    this.parts.track("browser_tabs_shared", { ...this.reportedStore(storeId), page_ref_count: pageRefCount });
  }

  forwardAskKorvaneSubmitted({ storeId, inputLength }: AskKorvaneReport): void {
    this.parts.track("browser_ask_korvane_submitted", { ...this.reportedStore(storeId), input_length: inputLength });
  }

  forwardTranslationStarted({ storeId, sourceLang, targetLang, inputLength }: TranslationReport): void {
    this.parts.track("browser_translation_started", {
      ...(storeId && this.browserOf(targetFromStoreId(storeId))),
      source_lang: sourceLang,
      target_lang: targetLang,
      input_length: inputLength,
    });
  }

  reportAiActionTriggered(target: RuntimeTarget, tool: string, durationMs: number): void {
    const properties = { tool_name: tool, ...this.browserOf(target), duration_ms: durationMs };
    this.parts.track("browser_ai_action_triggered", properties);
  }

  /** Once in a store's life, for its first page on the host of its login address. */
  reportChannelConsoleEnteredIfMatched(storeId: string, url: string): void {
    const store = this.parts.getStore(storeId);
    const loginHost = parseUrl(store?.info.loginUrl ?? "")?.host;
    if (!store || this.enteredStores.has(store) || !loginHost || loginHost !== parseUrl(url)?.host) return;
    this.enteredStores.add(store);
    this.parts.track("brower_channel_console_entered", { store_id: storeId, ...this.resolveStoreMeta(storeId) });
  }

  private browserOf(target: RuntimeTarget) {
    return {
      browser_variant: target.kind,
      ...(target.kind === "store" && this.reportedStore(runtimeStoreKey(target))),
    };
  }

  private reportedStore(storeId: string | undefined) {
    return storeId ? { store_id: storeId, ...this.resolveStoreMeta(storeId) } : {};
  }

  private resolveStoreMeta(storeId: string): ReturnType<typeof storeDetailsOf> {
    const store = this.parts.getStore(storeId);
    return store ? storeDetailsOf(store.info) : {};
  }
}
