import { openRecord, z } from "@korvane/protocol";
import { once, pickBy } from "es-toolkit";
import { parseUrl } from "#shared/parseUrl.ts";
import type { CdpConnection } from "../connection/CdpConnection.ts";
import { type CdpFields, fieldsOf, readRecord, requiredString } from "../connection/cdpFields.ts";
import { acquirePageSession, releasePageSession } from "../targets/sessions.ts";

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

export type DisposeInterceptor = () => Promise<void>;

interface Interception {
  /** What the browser is to pause. */
  patterns: CdpFields[];
  /** Which of the paused requests the handler gets. */
  selects(request: PausedRequest, event: CdpFields): boolean;
}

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

/** Hands the calls of the shell web host's API to the handler that a page of that host makes. */
export function installRequestInterceptor(
  connection: CdpConnection,
  pageId: string,
  shellWebOrigin: string,
  handler: RequestHandler,
): Promise<DisposeInterceptor> {
  const { origin } = new URL(shellWebOrigin);
  return intercept(connection, pageId, handler, async () => ({
    patterns: SHELL_API_PATTERNS.map((path) => ({ urlPattern: origin + path, requestStage: "Request" })),
    selects: (request) => isShellApiUrl(request.url, origin) && comesFrom(request, origin),
  }));
}

/** Hands every document request of the page's main frame to the handler, redirects included. */
export function installTopLevelNavigationInterceptor(
  connection: CdpConnection,
  pageId: string,
  handler: RequestHandler,
): Promise<DisposeInterceptor> {
  return intercept(connection, pageId, handler, async (sessionId) => {
    await connection.send("Page.enable", {}, sessionId);
    const { frameTree } = await connection.send("Page.getFrameTree", {}, sessionId);
    const mainFrameId = requiredString(fieldsOf(fieldsOf(frameTree).frame).id, "Page.getFrameTree main frame id");
    return {
      patterns: [{ resourceType: "Document", requestStage: "Request" }],
      selects: (_request, { frameId, resourceType }) => frameId === mainFrameId && resourceType === "Document",
    };
  });
}

async function intercept(
  connection: CdpConnection,
  pageId: string,
  handler: RequestHandler,
  prepare: (sessionId: string) => Promise<Interception>,
): Promise<DisposeInterceptor> {
  const sessionId = await acquirePageSession(connection, pageId);
  let unsubscribe: (() => void) | undefined;
  // The session may outlive this, and must then pause no request that nobody would let go on.
  const dispose = once(async () => {
    unsubscribe?.();
    // It fails when the page is gone, and then nothing is left to disable.
    if (unsubscribe) await connection.send("Fetch.disable", {}, sessionId).catch(() => {});
    await releasePageSession(connection, pageId, sessionId);
  });
  try {
    const { patterns, selects } = await prepare(sessionId);
    unsubscribe = connection.onEvent("Fetch.requestPaused", (event, source) => {
      if (source.sessionId !== sessionId || typeof event.requestId !== "string") return;
      const request = readRecord(PausedRequest, event.request);
      const answer = () => (request && selects(request, event) ? handler(request) : undefined);
      void settleRequest(connection, sessionId, event.requestId, answer);
    });
    await connection.send("Fetch.enable", { patterns }, sessionId);
  } catch (error) {
    await dispose();
    throw error;
  }
  return dispose;
}

/** Whatever fails, the request must not stay paused: the page would hang. */
async function settleRequest(
  connection: CdpConnection,
  sessionId: string,
  requestId: string,
  answer: () => ReturnType<RequestHandler>,
): Promise<void> {
  try {
    const response = await answer();
    if (response) {
      await connection.send("Fetch.fulfillRequest", { requestId, ...fulfilmentOf(response) }, sessionId);
      return;
    }
  } catch {
    // It goes on unchanged.
  }
  await connection.send("Fetch.continueRequest", { requestId }, sessionId).catch(() => {});
}

function fulfilmentOf({ status, headers, body }: InterceptedResponse): CdpFields {
  return {
    responseCode: status,
    responseHeaders: Object.entries(headers).map(([name, value]) => ({ name, value })),
    body: Buffer.from(body).toString("base64"),
  };
}
