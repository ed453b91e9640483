import { BROWSER_KEY_HEADER } from "@korvane/protocol";
import { type Answer, NO_CONTENT, withHeaders } from "./answers.ts";
import type { ServerRequest } from "./ServerRequest.ts";

export interface Route {
  /** Without one the route takes any. OPTIONS is answered for it. */
  method?: "GET" | "POST";
  /** Also answers strangers. */
  isPublic?: boolean;
  /** The body of the 403 for a stranger, where the route has one of its own. */
  refusal?: object;
  /** On each of its answers, in place of the usual CORS headers. */
  headers?(origin: string | undefined): Record<string, string>;
  /** May throw a `Refusal`. */
  answer(request: ServerRequest): Answer | Promise<Answer>;
}

export const get = (answer: Route["answer"]): Route => ({ method: "GET", answer });
export const post = (answer: Route["answer"]): Route => ({ method: "POST", answer });

/** For a request that may be answered: only then may its origin be allowed. */
export async function answerRoute(
  route: Route,
  request: ServerRequest,
  answerFailure: (error: unknown) => Answer,
): Promise<Answer> {
  const origin = request.header("origin");
  const answer = await answerMethod(route, request).catch(answerFailure);
  return withHeaders(answer, route.headers?.(origin) ?? corsHeaders(route, origin));
}

async function answerMethod(route: Route, request: ServerRequest): Promise<Answer> {
  if (request.method === "OPTIONS") return NO_CONTENT;
  if (route.method && route.method !== request.method) {
    return { status: 405, headers: { Allow: `${route.method}, OPTIONS` } };
  }
  return route.answer(request);
}

function corsHeaders({ method }: Route, origin = "*"): Record<string, string> {
  return {
    "Access-Control-Allow-Origin": origin,
    "Access-Control-Allow-Methods": method === "GET" ? "GET, OPTIONS" : "GET, POST, OPTIONS",
    "Access-Control-Allow-Headers": `Content-Type, ${BROWSER_KEY_HEADER}`,
    "Access-Control-Allow-Private-Network": "true",
    Vary: "Origin, Access-Control-Request-Private-Network",
  };
}
