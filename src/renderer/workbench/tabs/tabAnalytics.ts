/*
 * Turns what happens to tabs into telemetry events: opening, viewing, closing, and an origin that
 * couldn't name its group. The functions only read the tab they are given, and `describe` supplies
 * the fields that the three tab events share. Which kinds are left out, and under which name a
 * kind is reported, differs from event to event.
 */
import type { TelemetryEventProperties } from "@korvane/protocol/telemetry";
import { trackTelemetryEvent } from "../../telemetry/trackTelemetryEvent.ts";
import type { TabGroupResolution } from "./model/resolveTabGroup.ts";
import type { WorkspaceOrigin, WorkspaceTab } from "./model/WorkspaceTabsState.ts";

export type TabSource = TelemetryEventProperties<"tab_open">["source"];
export type TabCloseSource = TelemetryEventProperties<"tab_close">["close_source"];
type TabViewReason = TelemetryEventProperties<"tab_view">["view_reason"];

const RESOURCE_TYPES: Record<string, string> = { "skill-detail": "skill", "plugin-detail": "plugin" };
/**
 * Used for views only: a `skill-detail` tab is opened and closed under its own kind, but viewed as
 * `skills`.
 */
const VIEWED_AS: Record<string, string> = { "analysis-board": "analysis", "skill-detail": "skills" };
/**
 * Of these, only `file-preview` is silent on opening and closing too.
 */
const KINDS_WITHOUT_VIEWS = ["file-preview", "workhub/product-management", "workhub/finance-management"];

export function trackTabOpen(tab: WorkspaceTab, source: TabSource): void {
  if (tab.kind !== "file-preview") trackTelemetryEvent("tab_open", { ...describe(tab), source });
}

export function trackTabView(tab: WorkspaceTab, reason: TabViewReason, entrySource?: TabSource): void {
  if (KINDS_WITHOUT_VIEWS.includes(tab.kind)) return;
  trackTelemetryEvent("tab_view", {
    ...describe(tab),
    tab_type: VIEWED_AS[tab.kind] ?? tab.kind,
    view_reason: reason,
    ...(entrySource && { entry_source: entrySource }),
  });
}

export function trackTabClose(tab: WorkspaceTab, source: TabCloseSource, wasActive: boolean): void {
  if (tab.kind === "file-preview") return;
  // The duration is cut off at 0, because the system clock may have been set back since the tab
  // was created.
  trackTelemetryEvent("tab_close", {
    ...describe(tab),
    duration_ms: Math.max(0, Date.now() - tab.createdAt),
    close_source: source,
    was_active: wasActive,
  });
}

/**
 * The diagnostic is itself the event's name.
 */
export function trackGroupResolutionDiagnostic({ diagnostic }: TabGroupResolution, origin: WorkspaceOrigin): void {
  if (diagnostic) trackTelemetryEvent(diagnostic, { origin_type: origin.type });
}

function describe({ id, kind }: WorkspaceTab) {
  const resourceType = RESOURCE_TYPES[kind];
  return { tab_type: kind, tab_instance_id: id, ...(resourceType && { resource_type: resourceType }) };
}
