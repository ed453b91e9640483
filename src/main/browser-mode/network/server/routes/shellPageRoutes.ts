import { DIRECT_RUNTIME_KEY } from "@korvane/protocol";
import { json, NO_CONTENT, withHeaders } from "../answers.ts";
import type { BrowserServerParts } from "../BrowserServerParts.ts";
import type { Registered } from "../Registrations.ts";
import { get, type Route } from "../Route.ts";
import { staticFile } from "../staticFile.ts";

const STORE_ID_COOKIE = "__kv_runtime_store_id";

/** A browser's first page, and what that page asks about its store. */
export function shellPageRoutes({ logBrowserMode }: BrowserServerParts, registered: Registered) {
  return {
    page: {
      method: "GET",
      isPublic: true,
      async answer(request) {
        const storeId = request.param("storeId");
        const name = storeId === DIRECT_RUNTIME_KEY ? "direct-welcome.html" : "fingerprint-check.html";
        const page = await staticFile(registered.baseDir, name);
        if (!storeId || page.status !== 200) return page;
        const cookie = `${STORE_ID_COOKIE}=${encodeURIComponent(storeId)}; Path=/; SameSite=Strict`;
        return withHeaders(page, { "Set-Cookie": cookie });
      },
    } satisfies Route,

    context: get((request) => {
      const storeId = request.param("storeId") || storeIdInCookies(request.header("cookie"));
      if (storeId) request.requireOwnStore(storeId);
      const context = storeId ? registered.runtimePageContexts.get(storeId) : undefined;
      const details = { storeId, hasContext: Boolean(context), hasCurrentUser: Boolean(context?.env.currentUser) };
      logBrowserMode("log", "[browser-server] self-check context requested", details);
      return context ? withHeaders(json(context), { "Content-Type": "application/json; charset=utf-8" }) : NO_CONTENT;
    }),
  };
}

function storeIdInCookies(cookies = ""): string | null {
  const encoded = new RegExp(`(?:^|;\\s*)${STORE_ID_COOKIE}=([^;]+)`).exec(cookies)?.[1];
  try {
    return encoded ? decodeURIComponent(encoded) : null;
  } catch {
    return null;
  }
}
