/*
 * Turns an `app:` address into a route or into an error that names what was wrong. The host picks
 * the channel, and the path picks the target within it. Nothing is opened here, and access isn't
 * checked.
 */
import { parseUrl } from "#shared/parseUrl.ts";
import { toAssistant, toWorkspace, withParam } from "./linkRoutes.ts";
import type { ResolvedLink } from "./NavigationParseError.ts";

const APP_DETAIL_PATH = "appstore/app/";

/** Reads a link from one page to another, such as `app://workspace/inbox` or `app://assistant/new-session`. */
export function parseInternalLink(href: string): ResolvedLink {
  const link = parseUrl(href);
  if (!link) return { kind: "invalid-href" };
  if (link.protocol !== "app:") return { kind: "invalid-scheme" };
  const path = link.pathname.replace(/^\/+/, "");
  if (link.host === "workspace") return parseWorkspacePath(path, link.searchParams);
  if (link.host === "assistant") return toAssistant(path, link.searchParams.get("sessionId"));
  return { kind: "invalid-module" };
}

function parseWorkspacePath(path: string, query: URLSearchParams): ResolvedLink {
  // Handled before the switch because the rest of the path is the app's code, slashes included:
  // `appstore/app/a/b` gives `a/b`. With nothing after the prefix, the parameter counts as
  // missing.
  if (path.startsWith(APP_DETAIL_PATH)) {
    return withParam("appCode", path.slice(APP_DETAIL_PATH.length), (appCode) =>
      toWorkspace({ kind: "appstore-detail", params: { appCode } }),
    );
  }
  switch (path) {
    case "home":
    case "inbox":
    case "analysis":
    case "appstore":
    case "browser":
    case "notifications":
    case "schedule":
    case "workhub/product-management":
    case "workhub/finance-management":
      return toWorkspace({ kind: path });
    // The names in links differ from the kinds of targets here: `skill` opens `skills`, while
    // `skills` itself is no valid path.
    case "skill":
      return toWorkspace({ kind: "skills" });
    case "plugin":
      return toWorkspace({ kind: "appstore" });
    case "settings":
      // `get` returns null for an absent section, which becomes undefined. An empty section is
      // passed on as an empty string.
      return toWorkspace({ kind: path, params: { section: query.get("section") ?? undefined } });
    case "starred":
      return withParam("resourceId", query.get("resourceId"), (resourceId) => toWorkspace({ kind: path, resourceId }));
    default:
      return { kind: "invalid-target" };
  }
}
