/*
 * Fetches a package into one buffer, following redirects by hand so that each address is checked
 * before it is requested. Each hop is a connection of its own; the first 2xx answer is read up to
 * the size limit. Whatever fails comes out as a coded error, a cancellation before anything else.
 */
import type { IncomingMessage } from "node:http";
import { get } from "node:https";
import { trustedRootsFor } from "../../trustedRootsFor.ts";
import { isSafeDownloadUrl } from "../ManagedBrowserPlugin.ts";
import { ManagedPluginError, throwIfCancelled } from "../ManagedPluginError.ts";

const FAILED = "BROWSER_PLUGIN_DOWNLOAD_FAILED";
const REDIRECTS = [301, 302, 303, 307, 308];
const MAX_REDIRECTS = 5;
/** A download goes on after the launch that began it, but not once nothing comes any more. */
const STALLED_MS = 60_000;
const MAX_BYTES = 200 * 1024 * 1024;

/** Over https only, wherever it is redirected. */
export async function downloadPluginArchive(
  url: string,
  signal: AbortSignal,
  { extraCaPath, maxBytes = MAX_BYTES }: { extraCaPath: string; maxBytes?: number },
): Promise<Buffer> {
  try {
    let address = url;
    for (let redirects = 0; ; redirects++) {
      if (!isSafeDownloadUrl(address)) throw new Error("Unsafe download transport");
      const response = await requestOnce(new URL(address), signal, extraCaPath);
      const { statusCode: status = 0, headers } = response;
      if (status >= 200 && status < 300) return await readBody(response, maxBytes);

      response.destroy();
      if (!REDIRECTS.includes(status)) {
        throw new ManagedPluginError(FAILED, `Managed browser plugin download failed with HTTP ${status}`);
      }
      // Checked after the answer to request number redirects + 1, so five redirects make six
      // requests, and a sixth redirect fails.
      if (!headers.location || redirects === MAX_REDIRECTS) throw new Error("Invalid download redirect");
      address = new URL(headers.location, address).href;
    }
  } catch (error) {
    // An abort surfaces here as an ordinary request error, and would be reported as a failed
    // download if it weren't asked for first.
    throwIfCancelled(signal);
    if (error instanceof ManagedPluginError) throw error;
    throw new ManagedPluginError(FAILED, "Unable to download managed browser plugin", error);
  }
}

/** Not by `fetch`, which takes no root certificate of ours. */
async function requestOnce(url: URL, signal: AbortSignal, extraCaPath: string): Promise<IncomingMessage> {
  const ca = await trustedRootsFor(url.hostname, extraCaPath);
  return new Promise((resolve, reject) => {
    const request = get(url, { ca, signal, agent: false, timeout: STALLED_MS }, resolve);
    // Node only announces an idle socket; it is the destroy that makes the request, or the reading
    // of its body, fail.
    request.on("timeout", () => request.destroy(new Error("The download has stalled"))).on("error", reject);
  });
}

/** Copied together as it comes: joining a large package at its end would stop the loop. */
async function readBody(response: IncomingMessage, maxBytes: number): Promise<Buffer> {
  const announced = Number(response.headers["content-length"]) || 0;
  let body = Buffer.alloc(0);
  let size = 0;
  for await (const chunk of response as AsyncIterable<Buffer>) {
    const needed = Math.max(size + chunk.length, announced);
    if (needed > maxBytes) throw new Error("Plugin download exceeds size limit");
    if (needed > body.length) {
      // With an announced length the buffer is made once at full size. Without one it doubles: a
      // first chunk of 64 KiB gives 128 KiB, and growth stops at maxBytes.
      const larger = Buffer.alloc(announced || Math.min(needed * 2, maxBytes));
      body.copy(larger);
      body = larger;
    }
    size += chunk.copy(body, size);
  }
  return body.subarray(0, size);
}
