/*
 * Turns a navigation request into a resolved link, choosing the resolver by where the request came
 * from. Notifications go through the deep link resolver too, and then get their origin written on
 * the workspace target.
 */
import { assertNever } from "#shared/assertNever.ts";
import type { WorkspaceTarget } from "../../shell/state/ShellRoute.ts";
import { sanitizeAppCode } from "../tabs/model/resolveTabGroup.ts";
import { toWorkspace } from "./linkRoutes.ts";
import { isRoute, type ResolvedLink } from "./NavigationParseError.ts";
import { parseInternalLink } from "./parseInternalLink.ts";
import { resolveDeepLink } from "./resolveDeepLink.ts";

export type NavigationEntry =
  | { source: "navigation"; intent: WorkspaceTarget }
  | { source: "internal-link"; href: string }
  | { source: "deeplink"; url: string }
  | { source: "notification"; url: string; appCode?: string };

export function resolveNavigationEntry(entry: NavigationEntry): ResolvedLink {
  switch (entry.source) {
    case "navigation":
      // A settings intent is rebuilt from its kind alone, so whatever else the caller put on it is
      // dropped.
      return toWorkspace(entry.intent.kind === "settings" ? { kind: "settings" } : entry.intent);
    case "internal-link":
      return parseInternalLink(entry.href);
    case "deeplink":
      return resolveDeepLink(entry.url);
    case "notification":
      return resolveNotificationLink(entry.url, entry.appCode);
    default:
      return assertNever(entry);
  }
}

function resolveNotificationLink(url: string, senderCode: string | undefined): ResolvedLink {
  const link = resolveDeepLink(url);
  // Errors and assistant routes go back unchanged, since the origin is written on workspace
  // targets.
  if (!isRoute(link) || link.channel === "assistant") return link;
  // The sender's code wins if sanitizing leaves one; otherwise the link's own code is kept. With
  // neither, the origin gets no `appCode` key.
  const appCode = sanitizeAppCode(senderCode) ?? link.target.workspaceOrigin?.appCode;
  return toWorkspace({ ...link.target, workspaceOrigin: { type: "notification", ...(appCode && { appCode }) } });
}
