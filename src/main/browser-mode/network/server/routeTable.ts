/*
 * Builds every route once from the server's parts and registrations, then picks the one that
 * answers a request. There are two lists, one for requests to the loopback address and a shorter
 * one for the shell host, and both are searched from the top by the same function. Routes such as
 * the self-check stand in both lists as the same object. A request that fits no row gets
 * undefined, and the caller decides what that means.
 */
import type { BrowserServerParts } from "./BrowserServerParts.ts";
import type { Registered } from "./Registrations.ts";
import type { Route } from "./Route.ts";
import { credentialRoutes } from "./routes/credentialRoutes.ts";
import { desktopRoutes } from "./routes/desktopRoutes.ts";
import { navigationPolicyRoute } from "./routes/navigationPolicyRoute.ts";
import { pageRoutes } from "./routes/pageRoutes.ts";
import { passkeyRoutes } from "./routes/passkeyRoutes.ts";
import { reportRoutes } from "./routes/reportRoutes.ts";
import { runtimeRoutes } from "./routes/runtimeRoutes.ts";
import { selfCheckRoute } from "./routes/selfCheckRoute.ts";
import { shellPageRoutes } from "./routes/shellPageRoutes.ts";
import type { ServerRequest } from "./ServerRequest.ts";

export interface RouteTable {
  ofLoopback(request: ServerRequest): Route | undefined;
  ofShellHost(request: ServerRequest): Route | undefined;
}

/** A pattern that ends in "*" is a beginning; any other must be the whole. The first row that fits answers. */
type Row = [pattern: string, route: Route];

/**
 * Each factory runs once per table, so what a route keeps between requests, such as the verdicts
 * of the navigation policy, lives as long as the table does.
 */
export function createRouteTable(parts: BrowserServerParts, registered: Registered): RouteTable {
  const credentials = credentialRoutes(parts, registered);
  const runtime = runtimeRoutes(parts, registered);
  const desktop = desktopRoutes(parts, registered);
  const pages = pageRoutes(parts, registered);
  const passkeys = passkeyRoutes(parts, registered);
  const reports = reportRoutes(parts, registered);
  const shellPages = shellPageRoutes(parts, registered);
  const selfCheck = selfCheckRoute(parts, registered);

  // Order matters where one beginning contains another. "/state/stream*" stands before "/state*",
  // and "/pages/content*" and "/pages/active" before "/pages*", or the broader row would answer
  // for them. A row without "*" is compared with the query included, so "/open-path?x" fits
  // nothing here.
  const loopback: Row[] = [
    ["/plugin-autofill/fill", credentials.pluginFill],
    ["/plugin-autofill/summary", credentials.pluginSummary],
    ["/state/stream*", runtime.stateStream],
    ["/state*", runtime.state],
    ["/chat-config", runtime.chatConfig],
    ["/navigation-policy*", navigationPolicyRoute(parts, registered)],
    ["/managed-plugins*", runtime.managedPlugins],
    ["/pick-file*", desktop.pickFile],
    ["/pick-directory*", desktop.pickDirectory],
    ["/save-clipboard-file*", desktop.saveClipboardFile],
    ["/open-path", desktop.openPath],
    ["/show-item-in-folder", desktop.showItemInFolder],
    ["/open-plan", desktop.openPlan],
    ["/pages/content*", pages.content],
    ["/pages/active", pages.active],
    ["/passkeys/prepare", passkeys.prepare],
    ["/passkeys/persist", passkeys.persist],
    ["/passkeys/login-candidates", passkeys.loginCandidates],
    ["/passkeys/debug-log", passkeys.debugLog],
    ["/pages*", pages.list],
    ["/tabs/snapshot", pages.tabsSnapshot],
    ["/usage-summary", reports.usageSummary],
    ["/download-event", reports.downloadEvent],
    ["/extension-diagnostics", reports.diagnostics],
    ["/message-sent", reports.messageSent],
    ["/tabs-shared", reports.tabsShared],
    ["/ask-korvane-submitted", reports.askKorvaneSubmitted],
    ["/translation-started", reports.translationStarted],
    ["/telemetry/channel-console-entered", reports.channelConsoleEntered],
    ["/autofill-config*", credentials.autofillConfig],
    ["/totp-code*", credentials.totpCode],
    ["/close-store", runtime.closeStore],
    ["/open-in-korvane", desktop.openInKorvane],
    ["/api/close-store*", runtime.closeStore],
    ["/api/browser-runtime/context*", shellPages.context],
    ["/v1/*", selfCheck],
  ];
  const shellHost: Row[] = [
    ["/api/close-store", runtime.closeStore],
    ["/api/browser-runtime/context", shellPages.context],
    ["/v1/*", selfCheck],
    ["/", shellPages.page],
    ["/security-check", shellPages.page],
    ["/welcome", shellPages.page],
  ];
  return {
    // With its query: "/pages/active?x" is a request for the page list.
    ofLoopback: ({ target }) => findRoute(loopback, target),
    // The path comes without its query, so "/security-check?storeId=s+1" still fits the whole
    // pattern "/security-check".
    ofShellHost: ({ path }) => findRoute(shellHost, path),
  };
}

function findRoute(rows: Row[], text: string): Route | undefined {
  return rows.find(([pattern]) =>
    pattern.endsWith("*") ? text.startsWith(pattern.slice(0, -1)) : text === pattern,
  )?.[1];
}
