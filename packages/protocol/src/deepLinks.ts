export type ReleaseChannel = "prod" | "test" | "dev";

export type SessionRouteKind = "auth-callback" | "workspace-switch";

export type SessionDeepLink =
  | {
      kind: "session-deep-link";
      routeKind: SessionRouteKind;
      url: string;
      sessionId: string;
      accountId: string | null;
      companyId: string | null;
      source: string | null;
    }
  | { kind: "invalid-session-deep-link"; routeKind: SessionRouteKind; url: string; reason: "missing-session-id" }
  | { kind: "renderer-deep-link"; url: string };

const SESSION_ROUTES = new Map<string, SessionRouteKind>([
  ["auth/callback", "auth-callback"],
  ["workspace/switch", "workspace-switch"],
]);

export function normalizeChannel(name: string | null | undefined): ReleaseChannel {
  return name === "prod" || name === "test" ? name : "dev";
}

export function schemeForChannel(name: string | null | undefined): string {
  const channel = normalizeChannel(name);
  return channel === "prod" ? "korvane" : `korvane-${channel}`;
}

/** The first argument of a command line that is a link of the scheme. */
export function findDeepLink(argv: readonly string[], scheme: string): string | undefined {
  return argv.find((argument) => argument.startsWith(`${scheme}://`));
}

/** `buildDeepLink("korvane", "auth/callback", { sessionId })`. Parameters without a value are left out. */
export function buildDeepLink(
  scheme: string,
  route: string,
  parameters: Record<string, string | null | undefined> = {},
): string {
  const query = new URLSearchParams();
  for (const [name, value] of Object.entries(parameters)) if (typeof value === "string") query.set(name, value);
  return `${scheme}://${route}${query.size > 0 ? `?${query}` : ""}`;
}

/** Tells the links that change the signed-in session from those that belong to the page. */
export function classifyDeepLink(url: string, scheme: string): SessionDeepLink {
  const link = URL.canParse(url) ? new URL(url) : undefined;
  const routeKind = link?.protocol === `${scheme}:` ? SESSION_ROUTES.get(link.host + link.pathname) : undefined;
  if (!link || !routeKind) return { kind: "renderer-deep-link", url };

  const parameter = (name: string) => link.searchParams.get(name)?.trim() || null;
  const sessionId = parameter("sessionId");
  if (!sessionId) return { kind: "invalid-session-deep-link", routeKind, url, reason: "missing-session-id" };
  return {
    kind: "session-deep-link",
    routeKind,
    url,
    sessionId,
    accountId: parameter("accountId"),
    companyId: parameter("companyId") ?? parameter("workspaceId"),
    source: parameter("source"),
  };
}

/** Host and path only: a link's query may hold a login session or an authorization code. */
export function deepLinkForLog(url: string): string {
  if (!URL.canParse(url)) return "(not a link)";
  const { host, pathname } = new URL(url);
  return host + pathname;
}
