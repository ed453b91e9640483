/*
 * Turns a deep link into a route or an error. The scheme and the empty path are checked first,
 * then the host names the page and the query supplies its parameters. Workspace pages also get a
 * `workspaceOrigin` that marks them as opened by a deep link; assistant targets don't.
 */
import { parseUrl } from "#shared/parseUrl.ts";
import { DEEP_LINK_SCHEME } from "#shared/release.ts";
import type { WorkspaceTarget } from "../../shell/state/ShellRoute.ts";
import { toAssistant, toWorkspace, withParam } from "./linkRoutes.ts";
import { isRoute, type ResolvedLink } from "./NavigationParseError.ts";

/** Windows would sign in to that computer merely to look at the file. */
const PATH_ON_ANOTHER_COMPUTER = /^\s*[\\/]{2}/;

/**
 * Tells only that the link can be read as a route. Access isn't checked here.
 */
export function isValidDeepLink(url: string): boolean {
  return isRoute(resolveDeepLink(url));
}

/** Reads a link from outside, such as `korvane://settings?section=memory`. Any web page can send one. */
export function resolveDeepLink(url: string): ResolvedLink {
  const link = parseUrl(url);
  if (!link) return { kind: "invalid-deeplink" };
  if (link.protocol !== `${DEEP_LINK_SCHEME}:`) return { kind: "invalid-scheme" };
  if (link.pathname !== "" && link.pathname !== "/") return { kind: "invalid-target" };

  const { host } = link;
  // When a parameter is repeated the last one wins: `appCode=x&appCode=abc` gives `abc`.
  const query: Partial<Record<string, string>> = Object.fromEntries(link.searchParams);
  // An empty `appCode` is kept in the origin; only an absent one leaves the key out.
  const workspaceOrigin = { type: "deeplink", ...(query.appCode !== undefined && { appCode: query.appCode }) } as const;
  const toPage = (target: WorkspaceTarget) => toWorkspace({ ...target, workspaceOrigin });

  switch (host) {
    case "inbox":
    case "analysis":
    case "skills":
    case "appstore":
    case "notifications":
      return toPage({ kind: host });
    case "plugins":
      return toPage({ kind: "appstore" });
    case "appstore-detail":
      return withParam("appCode", query.appCode, (appCode) => toPage({ kind: host, params: { appCode } }));
    case "settings":
      return toPage({ kind: host, ...(query.section && { params: { section: query.section } }) });
    case "starred":
      return withParam("resourceId", query.resourceId, (resourceId) => toPage({ kind: host, resourceId }));
    case "file-preview":
      // The pattern has to test the path after the second decoding. `/%5Chost/share` looks local
      // until `%5C` becomes a backslash and the path starts with two separators.
      return withParam("path", query.path && decodeAgain(query.path), (path) =>
        PATH_ON_ANOTHER_COMPUTER.test(path) ? { kind: "invalid-target" } : toPage({ kind: host, params: { path } }),
      );
    case "agent-tools-replay": {
      const { toolCallId, sessionTitle } = query;
      // Only the session is required. The call's id and the title may be undefined.
      const details = { toolCallId, sessionTitle: sessionTitle ? decodeAgain(sessionTitle) : undefined };
      return withParam("sessionId", query.sessionId, (sessionId) =>
        toPage({ kind: host, params: { sessionId, ...details } }),
      );
    }
    default:
      return toAssistant(host, query.sessionId);
  }
}

/** Some senders encode paths and titles twice. From those that don't, "50% off" comes as it is meant. */
function decodeAgain(value: string): string {
  try {
    return decodeURIComponent(value);
  } catch {
    // "50% off" holds no valid escape, so `decodeURIComponent` throws and the text stays as it is.
    // A valid escape is decoded even if it was meant literally.
    return value;
  }
}
