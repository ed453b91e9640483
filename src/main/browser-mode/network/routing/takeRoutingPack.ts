/*
 * Settles which pack is in use after asking a source: the active one stays if nothing has changed,
 * and a new one is returned only once it is validated and compared with it. The active pack is
 * passed in and never altered, so after any error thrown here the caller still has it as it was.
 */
import type { TrafficRoutingScope } from "#shared/browser-mode/trafficRecords.ts";
import { RoutingError } from "./RoutingError.ts";
import type { RoutingConfig } from "./resolveTrafficRoute.ts";
import { validateRoutingPack } from "./validateRoutingPack.ts";

export interface PackSource {
  fetchPack(request: PackRequest): Promise<PackResult>;
}

export interface PackRequest {
  scope: TrafficRoutingScope;
  /** Of the pack in use, like `etag`. */
  version: number | null;
  etag: string | null;
  signal: AbortSignal;
}

export type PackResult =
  | { status: "unchanged" }
  | { status: 304 }
  | { status: 200; pack: unknown; etag: string | null; source: "remote" | "mock" };

export interface ActivePack {
  config: RoutingConfig;
  sha256: string;
  etag: string | null;
  source: "remote" | "mock";
}

/**
 * A missing etag is tested as an empty string and passes. Line breaks can't, since the etag is
 * later sent as a header.
 */
const USABLE_ETAG = /^[^\r\n]{0,1024}$/;

/** The pack to route by from now on: a checked one that is no step back, or the active one again. */
export async function takeRoutingPack(
  active: ActivePack | null,
  ask: (known: Pick<PackRequest, "version" | "etag">) => Promise<PackResult>,
): Promise<ActivePack> {
  let result = await ask({ version: active?.config.version ?? null, etag: active?.etag ?? null });
  // Without an etag sent, a 304 refers to nothing. The second request names no version either, so
  // a full pack is due; another 304 ends in the error below.
  if (result.status === 304 && !active?.etag) result = await ask({ version: null, etag: null });
  switch (result.status) {
    case 304:
      if (active?.etag) return active;
      throw new RoutingError("NOT_MODIFIED_WITHOUT_PACK");
    case "unchanged":
      if (active) return active;
      throw new RoutingError("UNCHANGED_WITHOUT_PACK");
    case 200:
      return checkSuccessor(active, result);
    default:
      throw new RoutingError("INVALID_STATUS");
  }
}

function checkSuccessor(active: ActivePack | null, { pack: given, etag, source }: PackResult & { status: 200 }) {
  if (!USABLE_ETAG.test(etag ?? "")) throw new RoutingError("INVALID_RESPONSE");
  const { pack, config } = validateRoutingPack(given);
  if (active && pack.version < active.config.version) throw new RoutingError("PACK_VERSION_DECREASED");
  // The same version with the same digest passes and may bring a new etag. With another digest,
  // one number would stand for two packs.
  if (pack.version === active?.config.version && pack.sha256 !== active.sha256) {
    throw new RoutingError("PACK_CHANGED_IN_PLACE");
  }
  return { config, sha256: pack.sha256, etag, source };
}
