import { injectSelfCheckEnvId } from "../../management/injectSelfCheckEnvId.ts";
import { browserManagementBaseUrl, buildBrowserManagementHeaders } from "../../management/serviceHeaders.ts";
import { type Answer, json, NOT_FOUND } from "../answers.ts";
import type { BrowserServerParts } from "../BrowserServerParts.ts";
import type { Registered } from "../Registrations.ts";
import type { Route } from "../Route.ts";

const FORWARDED_PATH = /^\/v1\/browser-envs\/([^/]+)\/(?:self-check\/.*|fingerprint-baseline)$/;
/** What a server that decodes before it routes would take for a step upwards. */
const HIDDEN_DOT_SEGMENT = /[\\/]\.\.?(?:[\\/;]|$)/;
const LOG_TAG = "[browser-server][virtual-host-proxy]";
const TIMEOUT_MS = 30_000;

/** Passes the security check's calls on to the browser-management service, as the signed-in member. */
export function selfCheckRoute(parts: BrowserServerParts, { envIds }: Registered): Route {
  return {
    async answer(request) {
      // What is matched must be what is sent, or ".." would lead anywhere with the member's token.
      const { pathname, search } = new URL(request.target, "http://localhost");
      const storeId = storeOfForwardedPath(pathname);
      if (storeId === undefined) return NOT_FOUND;
      request.requireOwnStore(storeId);

      const { method } = request;
      const envId = envIds.get(storeId);
      let body = method === "GET" || method === "HEAD" ? undefined : await request.readText();
      if (body !== undefined && envId) body = injectSelfCheckEnvId(pathname, method, body, envId);
      if (method === "POST" && pathname.endsWith("self-check/start") && !body) {
        const details = { requestPath: pathname, storeId, hasEnvId: Boolean(envId) };
        parts.logBrowserMode("warn", `${LOG_TAG} self-check body injection unavailable`, details);
      }
      const target = browserManagementBaseUrl(parts.settings.business.url) + pathname + search;
      return forward(parts, method, target, body || undefined).catch(() =>
        json({ error: { code: "SELF_CHECK_UNAVAILABLE" } }, 503),
      );
    },
  };
}

/** Nothing for a path that isn't forwarded. */
function storeOfForwardedPath(resolvedPath: string): string | undefined {
  const encodedStoreId = FORWARDED_PATH.exec(resolvedPath)?.[1];
  try {
    if (!encodedStoreId || HIDDEN_DOT_SEGMENT.test(decodeURIComponent(resolvedPath))) return undefined;
    return decodeURIComponent(encodedStoreId);
  } catch {
    return undefined;
  }
}

async function forward(parts: BrowserServerParts, method: string, target: string, body?: string): Promise<Answer> {
  const headers = buildBrowserManagementHeaders({
    accessToken: await parts.getFreshAccessToken(),
    companyId: parts.getAppContext()?.companyId ?? null,
    hasBody: body !== undefined,
  });
  const response = await fetch(target, { method, headers, body, signal: AbortSignal.timeout(TIMEOUT_MS) });
  const { status } = response;
  if (status >= 400) parts.logBrowserMode("warn", `${LOG_TAG} request failed`, { method, target, status });
  const contentType = response.headers.get("content-type") ?? "application/json";
  return { status, headers: { "Content-Type": contentType }, body: await response.text() };
}
