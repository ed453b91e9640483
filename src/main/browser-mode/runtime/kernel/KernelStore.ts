import { createHash } from "node:crypto";
import { createWriteStream } from "node:fs";
import { pipeline } from "node:stream/promises";
import type { KernelEvent } from "#shared/browser-mode/BrowserModeEvent.ts";
import { isKernelVersion } from "./kernelLayout.ts";

const SMALL_FILE_TIMEOUT_MS = 10_000;
/** An archive may take as long as it needs, as long as pieces keep coming. */
const STALL_TIMEOUT_MS = 30_000;
const MEGABYTE = 1024 * 1024;

/** Where a development build gets its kernel. Redirects are not followed. */
export class KernelStore {
  constructor(
    readonly ossBase: string,
    private readonly fetch: typeof globalThis.fetch,
  ) {}

  async fetchRequiredVersion(platformKey: string): Promise<string> {
    const manifest = JSON.parse(await this.readText(`${this.ossBase}/manifest.json`));
    const version: unknown = manifest?.[platformKey];
    if (!version) throw new Error(`No kernel version for platform: ${platformKey}`);
    if (typeof version === "string" && isKernelVersion(version)) return version;
    throw new Error(`Invalid kernel version for platform: ${platformKey}`);
  }

  /** Fails unless what arrived has the SHA-256 that is published beside the archive. */
  async downloadArchive(path: string, targetFile: string, onProgress: (event: KernelEvent) => void): Promise<void> {
    const url = `${this.ossBase}/${path}`;
    const digest = await this.downloadFile(url, targetFile, onProgress);
    const [published] = (await this.readText(`${url}.sha256`)).trim().split(/\s/);
    if (published?.toLowerCase() !== digest) throw new Error(`Download failed: checksum mismatch ${url}`);
  }

  private async readText(url: string): Promise<string> {
    const response = await this.fetch(url, { redirect: "manual", signal: AbortSignal.timeout(SMALL_FILE_TIMEOUT_MS) });
    const text = await response.text();
    if (response.status !== 200) throw new Error(`HTTP ${response.status} ${url}`);
    return text;
  }

  /** Gives the SHA-256 of the file. */
  private async downloadFile(url: string, targetFile: string, onProgress: (event: KernelEvent) => void) {
    const transfer = new AbortController();
    const stall = setTimeout(() => transfer.abort(new Error(`Download failed: stalled ${url}`)), STALL_TIMEOUT_MS);
    const hash = createHash("sha256");

    async function* watched(body: AsyncIterable<Uint8Array>, totalBytes: number) {
      let receivedBytes = 0;
      for await (const piece of body) {
        stall.refresh();
        hash.update(piece);
        receivedBytes += piece.length;
        if (totalBytes > 0) onProgress(progressEvent(receivedBytes, totalBytes));
        yield piece;
      }
    }

    try {
      const headers = { "accept-encoding": "identity" };
      const response = await this.fetch(url, { redirect: "manual", headers, signal: transfer.signal });
      if (response.status !== 200 || !response.body) throw new Error(`Download failed: HTTP ${response.status} ${url}`);
      const totalBytes = Number(response.headers.get("content-length"));
      await pipeline(watched(response.body, totalBytes), createWriteStream(targetFile));
      return hash.digest("hex");
    } finally {
      clearTimeout(stall);
      transfer.abort();
    }
  }
}

function progressEvent(receivedBytes: number, totalBytes: number): KernelEvent {
  return {
    type: "kernel:downloading",
    percent: Math.round((receivedBytes / totalBytes) * 100),
    message: `Downloading ${Math.round(receivedBytes / MEGABYTE)}/${Math.round(totalBytes / MEGABYTE)} MB`,
  };
}
