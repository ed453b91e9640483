/*
 * Fetches the routing pack over HTTP in two steps: the version document and then, only if its
 * version differs from the known one, the pack itself. Before each request and again after a body
 * is read, the signed-in account and company must still be those of the request's scope. Refusals
 * are thrown as RoutingErrors, while a network error is passed on as it came. No version or etag
 * is kept between calls; both come in with the request.
 */
import { type AppContext, checked, openRecord, strictRecord } from "@korvane/protocol";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import type { LogBrowserMode } from "../../../telemetry/log/BrowserConsoleLog.ts";
import { buildBrowserManagementHeaders } from "../management/serviceHeaders.ts";
import { RoutingError } from "./RoutingError.ts";
import { readBoundedJson } from "./readBoundedJson.ts";
import type { PackRequest, PackSource } from "./takeRoutingPack.ts";
import { PackVersion } from "./validateRoutingPack.ts";

export interface TrafficRoutingClientOptions {
  baseUrl: string;
  fetchImpl?: typeof fetch;
  /** Who is signed in now. */
  getAuth(): Promise<Partial<AppContext> & { accessToken: string | null }>;
  log: LogBrowserMode;
  /**
   * The longest body a pack may have, 16 MiB (16,777,216 bytes) unless set.
   */
  maxPackBytes?: number;
}

/**
 * The version answer may hold nothing else, whereas a pack is only peeked at for its version here,
 * so its other keys must pass.
 */
const VersionAnswer = strictRecord({ version: PackVersion });
const VersionedPack = openRecord({ version: PackVersion });

const DOCUMENTS = {
  version: { logName: "version", failure: "VERSION_REQUEST_FAILED" },
  pack: { logName: "rule pack", failure: "PACK_REQUEST_FAILED" },
} as const;

/** Asks for the version first, so that an unchanged pack of many megabytes isn't downloaded again. */
export function createTrafficRoutingClient(options: TrafficRoutingClientOptions): PackSource {
  const { baseUrl, fetchImpl = fetch, getAuth, log, maxPackBytes = 16 * 1024 * 1024 } = options;

  // Gives the token only while the sign-in matches the scope. It is asked for anew each time, so
  // an answer that arrives after a switch of account is thrown away instead of being returned.
  async function requireToken({ scope }: PackRequest): Promise<string> {
    const { accountId, companyId, accessToken } = await getAuth();
    if (accessToken && accountId === scope.accountId && companyId === scope.companyId) return accessToken;
    throw new RoutingError("CONTEXT_CHANGED");
  }

  async function get(document: keyof typeof DOCUMENTS, request: PackRequest): Promise<Response> {
    const { scope, etag, signal } = request;
    const { logName, failure } = DOCUMENTS[document];
    const accessToken = await requireToken(request);
    // getAuth() isn't given the signal, so the request may have been cancelled while it was
    // awaited.
    if (signal.aborted) throw new RoutingError("REQUEST_CANCELLED");
    const headers = buildBrowserManagementHeaders({ accessToken, companyId: scope.companyId });
    // Only the pack is asked for conditionally. A 304 for the version would count as a failure
    // below.
    if (document === "pack" && etag) headers["If-None-Match"] = etag;
    const url = `${baseUrl}/v1/browser-management/traffic-routing/${document}`;
    // A redirect makes fetch reject, so the headers with the token are carried to no other
    // address.
    const response = await fetchImpl(url, { headers, redirect: "error", signal }).catch((error) => {
      if (!signal.aborted) log("warn", `[traffic-routing] ${logName} request network error`, summarizeError(error));
      throw error;
    });
    if (response.status === 200 || (document === "pack" && response.status === 304)) return response;
    // The status is the failure to tell, whatever becomes of the body.
    response.body?.cancel().catch(() => {});
    log("warn", `[traffic-routing] ${logName} request failed`, { statusCode: response.status });
    throw new RoutingError(failure);
  }

  async function read(response: Response, maxBytes: number, request: PackRequest): Promise<unknown> {
    const body = await readBoundedJson(response, maxBytes, request.signal);
    await requireToken(request);
    return body;
  }

  return {
    async fetchPack(request) {
      const { version, etag } = request;
      const latestVersion = checked(VersionAnswer, await read(await get("version", request), 4096, request)).version;
      const hasCachedPack = version !== null;
      const previous = hasCachedPack && { previousVersion: version };
      log("log", "[traffic-routing] version checked", { ...previous, latestVersion, hasCachedPack });
      // With version 7 in use, a reported 6 is refused, 7 ends here without a download and 8 goes
      // on to the pack. Without a pack in use the version is null, which equals no number, so the
      // download follows.
      if (hasCachedPack && latestVersion < version) throw new RoutingError("VERSION_DECREASED");
      if (latestVersion === version) return { status: "unchanged" };

      log("log", "[traffic-routing] downloading rule pack", { latestVersion, hasEtag: Boolean(etag) });
      const response = await get("pack", request);
      if (response.status === 304) return { status: 304 };
      const pack = await read(response, maxPackBytes, request);
      // A pack may be newer than the version reported just before, but not older: after a report
      // of 8, a pack of 9 passes and one of 7 is refused.
      if (checked(VersionedPack, pack).version < latestVersion) throw new RoutingError("PACK_OLDER_THAN_REPORTED");
      return { status: 200, pack, etag: response.headers.get("etag"), source: "remote" };
    },
  };
}
