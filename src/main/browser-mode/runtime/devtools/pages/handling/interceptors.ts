import { openRecord, z } from "@korvane/protocol";
import { pickBy } from "es-toolkit";
import { parseUrl } from "#shared/parseUrl.ts";
import type { CdpConnection } from "../../connection/CdpConnection.ts";
import { type CdpFields, fieldsOf, readRecord } from "../../connection/cdpFields.ts";

const PausedRequest = openRecord({
  url: z.string(),
  method: z.string(),
  headers: z.preprocess(
    (headers) => pickBy(fieldsOf(headers), (value) => typeof value === "string"),
    z.record(z.string(), z.string()),
  ),
  postData: z.string().optional().catch(undefined),
});
export type PausedRequest = z.infer<typeof PausedRequest>;

export interface InterceptedResponse {
  status: number;
  headers: Record<string, string>;
  body: Uint8Array;
}

type Answer = InterceptedResponse | null | undefined;

/** No answer, or a failure, lets the request go on unchanged. */
export type RequestHandler = (request: PausedRequest) => Answer | Promise<Answer>;

const SHELL_API_PATTERNS = [
  "/api/browser-runtime/context*",
  "/api/close-store",
  "/v1/browser-envs/*/self-check/*",
  "/v1/browser-envs/*/fingerprint-baseline",
];
const SHELL_API_PATH =
  /^\/(api\/browser-runtime\/context|api\/close-store|v1\/browser-envs\/[^/]+\/(self-check\/.*|fingerprint-baseline))$/;

/** The port counts too: on this machine the shell web host shares its name with other servers. */
export function isShellApiUrl(url: string, shellWebOrigin: string): boolean {
  const address = parseUrl(url);
  return address?.host === new URL(shellWebOrigin).host && SHELL_API_PATH.test(address.pathname);
}

/** A document may send neither header, but can't name another site in them. */
function comesFrom({ headers }: PausedRequest, origin: string): boolean {
  return parseUrl(headers.Origin ?? headers.Referer ?? "")?.origin === origin;
}

export interface RequestHandlers {
  /** Gets the calls of the shell web host's API that a page of that host makes. */
  onShellApiCall: RequestHandler;
  /** Gets each address that a tab opens, redirects included. */
  onNavigation(request: PausedRequest, pageId: string): ReturnType<RequestHandler>;
}

/** In all of the browser's tabs, from the first request of each that is still to come. */
export async function interceptRequests(
  connection: CdpConnection,
  shellWebOrigin: string,
  { onShellApiCall, onNavigation }: RequestHandlers,
): Promise<void> {
  const { origin } = new URL(shellWebOrigin);
  const apiCalls = SHELL_API_PATTERNS.map((path) => ({ urlPattern: origin + path }));
  async function answer({ request: paused, resourceType, frameId }: CdpFields): Promise<Answer> {
    const request = readRecord(PausedRequest, paused);
    if (!request) return undefined;
    if (isShellApiUrl(request.url, origin) && comesFrom(request, origin)) return onShellApiCall(request);
    if (resourceType !== "Document") return undefined;
    // Only a tab's main frame has the id of a page.
    const { targetInfo } = await connection.send("Target.getTargetInfo", { targetId: frameId });
    return fieldsOf(targetInfo).type === "page" ? onNavigation(request, String(frameId)) : undefined;
  }
  const remove = connection.onEvent("Fetch.requestPaused", (event, { sessionId }) => {
    if (!sessionId) void settleRequest(connection, event.requestId, () => answer(event));
  });
  await connection.send("Fetch.enable", { patterns: [...apiCalls, { resourceType: "Document" }] }).catch((error) => {
    remove();
    throw error;
  });
}

/** Whatever fails, the request must not stay paused: the page would hang. */
async function settleRequest(
  connection: CdpConnection,
  requestId: unknown,
  answer: () => Promise<Answer>,
): Promise<void> {
  try {
    const response = await answer();
    if (response) {
      await connection.send("Fetch.fulfillRequest", { requestId, ...fulfilmentOf(response) });
      return;
    }
  } catch {
    // It goes on unchanged.
  }
  await connection.send("Fetch.continueRequest", { requestId }).catch(() => {});
}

function fulfilmentOf({ status, headers, body }: InterceptedResponse): CdpFields {
  return {
    responseCode: status,
    responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
    body: Buffer.from(body).toString("base64"),
  };
}
