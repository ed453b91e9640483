/*
 * Gives out a store's autofill configuration and one-time codes, and passes fill and summary
 * requests on to the plugin autofill service. The two GET routes share a wrapper that asks that
 * service for a grant before anything is looked up. The two POST routes leave the decision to the
 * service itself and translate its result into a status. The service is looked up on each request,
 * so it may be registered after the routes are built.
 */
import { BROWSER_KEY_HEADER } from "@korvane/protocol";
import { type Answer, json, Refusal } from "../answers.ts";
import type { BrowserServerParts } from "../BrowserServerParts.ts";
import type { Registered, RuntimeCredentialRequest } from "../Registrations.ts";
import type { Route } from "../Route.ts";
import type { ServerRequest } from "../ServerRequest.ts";

const UNAUTHORIZED = "trusted runtime authorization required";
const CREDENTIAL_HEADERS =
  "Authorization, X-Korvane-Launch-Id, X-Korvane-Auth-Generation, X-Korvane-Request-Nonce, X-Korvane-Extension-Id";
const MAX_FILL_REQUEST_BYTES = 16 * 1024;

/** The routes that give out a store's secrets, or fill them in. Each needs the grant of a running launch. */
export function credentialRoutes(parts: BrowserServerParts, { handlers, autofillConfigProviders }: Registered) {
  // Wraps an answer so that it runs after the grant is confirmed and receives the same request
  // data that was authorized.
  function authorized(answer: (request: RuntimeCredentialRequest) => Answer | Promise<Answer>): Route {
    return {
      method: "GET",
      refusal: { error: UNAUTHORIZED },
      headers: secretHeaders("GET, OPTIONS", CREDENTIAL_HEADERS),
      answer(request) {
        // Without an application context the company is the empty string, and the grant service
        // still gets to decide.
        const asked = runtimeCredentialRequest(request, parts.getAppContext()?.companyId ?? "");
        const authorization = handlers.pluginAutofill?.authorizeRuntimeRequest(asked);
        // With no service registered the status is undefined, so the request is refused in the
        // same words as a denied one.
        if (authorization?.status !== "authorized") throw new Refusal(403, UNAUTHORIZED);
        // Comes after the grant, so a caller without one learns nothing about missing parameters.
        request.requireParams("storeId");
        return answer(asked);
      },
    };
  }

  function pluginAutofill(operation: "requestFill" | "requestSummary"): Route {
    return {
      method: "POST",
      refusal: denied("ORIGIN_MISMATCH"),
      headers: secretHeaders("POST, OPTIONS", "Content-Type, Authorization"),
      async answer(request) {
        const service = handlers.pluginAutofill;
        if (!service) return json(denied("INSTANCE_UNAVAILABLE"), 403);
        const bytes = await request.readBytes(MAX_FILL_REQUEST_BYTES);
        // No bytes means that the body went over the limit: 16,384 bytes are still read, 16,385
        // give a 413.
        if (!bytes) return json(denied("INVALID_REQUEST"), 413);
        try {
          // The parse stands inside the try, so a body that isn't JSON gets the same 400 as a
          // service that throws.
          const result = await service[operation]({ ...callerOf(request), body: JSON.parse(bytes.toString()) });
          return json(result, result.status === "denied" ? 403 : 200);
        } catch {
          return json(denied("INVALID_REQUEST"), 400);
        }
      },
    };
  }

  return {
    pluginFill: pluginAutofill("requestFill"),
    pluginSummary: pluginAutofill("requestSummary"),
    autofillConfig: authorized(({ storeId }) =>
      json(autofillConfigProviders.get(storeId)?.() ?? { credentials: null, rulePack: null, loginUrl: null }),
    ),
    totpCode: authorized(async (asked) => {
      const code = await (await parts.loadManagement()).fetchTotpCode(asked.storeId);
      // The store may have closed, or the person signed out, while the service answered.
      if (!handlers.pluginAutofill?.isRuntimeRequestCurrent(asked)) throw new Refusal(403, UNAUTHORIZED);
      return json({ code });
    }),
  };
}

/**
 * Missing text headers become empty strings and a missing generation becomes NaN, which equals no
 * number, not even itself.
 */
function runtimeCredentialRequest(request: ServerRequest, companyId: string): RuntimeCredentialRequest {
  return {
    ...callerOf(request),
    companyId,
    storeId: request.param("storeId"),
    launchId: request.header("x-korvane-launch-id") ?? "",
    // An empty header would count as 0.
    authGeneration: Number(request.header("x-korvane-auth-generation") || Number.NaN),
    nonce: request.header("x-korvane-request-nonce") ?? "",
    extensionId: request.header("x-korvane-extension-id") ?? "",
  };
}

function callerOf(request: ServerRequest) {
  return { authorization: request.header("authorization"), origin: request.header("origin") };
}

/**
 * A request without an origin gets none of these headers. With one, that origin is echoed, and
 * Vary keeps a cache from reusing the answer for another.
 */
function secretHeaders(methods: string, allowedHeaders: string): Route["headers"] {
  return (origin) => ({
    ...(origin && {
      "Access-Control-Allow-Origin": origin,
      "Access-Control-Allow-Methods": methods,
      "Access-Control-Allow-Headers": `${allowedHeaders}, ${BROWSER_KEY_HEADER}`,
      Vary: "Origin",
    }),
  });
}

function denied(reason: "ORIGIN_MISMATCH" | "INSTANCE_UNAVAILABLE" | "INVALID_REQUEST") {
  return { status: "denied", reason };
}
