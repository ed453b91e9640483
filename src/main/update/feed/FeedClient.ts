import { createHash } from "node:crypto";
import { EventEmitter } from "node:events";
import { createWriteStream } from "node:fs";
import { rm } from "node:fs/promises";
import { extname, join } from "node:path";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { makePrivateFolder } from "@korvane/files";
import { isPlainObject } from "@korvane/protocol";
import { isAcceptedAddress } from "@korvane/settings";
import { SerialQueue } from "#shared/SerialQueue.ts";
import type { UpdateDownloadProgress } from "#shared/update/updateRecords.ts";
import type { Installation } from "../install/Installation.ts";
import { isNewerVersion, isVersion } from "./compareVersions.ts";
import { checksumMismatch, httpFailure, toFeedError, UpdateFeedError } from "./updateErrors.ts";
import { type Machine, type UpdateArtifact, type UpdateManifest, validateUpdateManifest } from "./updateManifest.ts";

export type FeedClientEvents = {
  /** What the feed says, unchecked. */
  "update-available": [info: Record<string, unknown>];
  "update-not-available": [];
  /** The download fits the manifest's size and digest, and is ready to be installed. */
  "update-downloaded": [manifest: UpdateManifest];
  "download-progress": [UpdateDownloadProgress];
  /** Each failure, beside the rejection of the call that caused it. */
  error: [unknown, FeedWork];
};

/** A check may still be under way when a download begins. */
export type FeedWork = "check" | "download";

export interface FeedClientOptions {
  /** Ends in a slash. */
  feedUrl: string;
  machine: Machine;
  currentVersion: string;
  /** One that had to give way here. It may be tried again, but nobody has to. */
  getFailedVersion(): string | undefined;
  /** For the archive, until it is installed. */
  cacheDir: string;
  installation: Installation;
  fetch: typeof fetch;
  now(): number;
}

const CHECK_TIMEOUT_MS = 60_000;
const PROGRESS_INTERVAL_MS = 200;

/** Reads `latest-PLATFORM.json` of the feed, and gets and checks the release that it names. */
export class FeedClient extends EventEmitter<FeedClientEvents> {
  private offer: unknown;
  private download: AbortController | undefined;
  private downloads = 0;
  private readonly queue = new SerialQueue();

  constructor(private readonly options: FeedClientOptions) {
    super();
    // Every manual check listens for its own answer.
    this.setMaxListeners(0);
  }

  /** Ends with "update-available", "update-not-available" or "error". */
  async checkForUpdates(): Promise<void> {
    try {
      const info = await this.readFeed();
      const isNewer = this.isNewer(info.version);
      this.offer = isNewer ? info : undefined;
      if (isNewer) this.emit("update-available", info);
      else this.emit("update-not-available");
    } catch (failure) {
      throw this.tell(failure, "check");
    }
  }

  /** Gets the release of the last check. Takes the place of a download that still runs. */
  downloadUpdate(): Promise<void> {
    this.download?.abort();
    const download = new AbortController();
    this.download = download;
    // One that is being unpacked finishes first.
    return this.queue.run("download", () => this.getRelease(download));
  }

  quitAndInstall(): void {
    this.options.installation.install();
  }

  private async getRelease(download: AbortController): Promise<void> {
    try {
      const verdict = validateUpdateManifest(this.offer, this.options.machine);
      if (!verdict.success) throw new Error("There is no update to download");
      const { manifest, artifact } = verdict;
      const file = await this.fetchArtifact(artifact, download.signal);
      await this.options.installation.prepare(file, manifest.version);
      if (!download.signal.aborted) this.emit("update-downloaded", manifest);
    } catch (failure) {
      throw download.signal.aborted ? failure : this.tell(failure, "download");
    }
  }

  private tell(failure: unknown, work: FeedWork): unknown {
    const error = toFeedError(failure);
    this.emit("error", error, work);
    return error;
  }

  /** A manifest without a version is handed on too: whoever checks it reports what is wrong with it. */
  private isNewer(version: unknown): boolean {
    if (typeof version !== "string") return true;
    if (isVersion(version)) return isNewerVersion(version, this.options.currentVersion);
    throw new UpdateFeedError("ERR_UPDATER_INVALID_VERSION", "The update feed names no proper version");
  }

  private async readFeed(): Promise<Record<string, unknown>> {
    const { feedUrl, machine } = this.options;
    const signal = AbortSignal.timeout(CHECK_TIMEOUT_MS);
    const response = await this.get(`${feedUrl}latest-${machine.platform}.json`, signal);
    const info: unknown = await response.json();
    if (isPlainObject(info)) {
      const hasFailed = info.version !== undefined && info.version === this.options.getFailedVersion();
      return hasFailed ? { ...info, mandatory: false } : info;
    }
    throw new UpdateFeedError("ERR_UPDATER_INVALID_UPDATE_INFO", "The update feed doesn't hold a JSON object");
  }

  private async fetchArtifact({ url, path, sha512, size }: UpdateArtifact, signal: AbortSignal): Promise<string> {
    const { feedUrl, cacheDir, now } = this.options;
    const response = await this.get(new URL(url ?? path ?? "", feedUrl).href, signal);
    const hash = createHash("sha512");
    const startedAt = now();
    let transferred = 0;
    let toldAt = Number.NEGATIVE_INFINITY;
    const tellProgress = () => {
      const seconds = Math.max(now() - startedAt, 1) / 1000;
      const percent = (transferred / size) * 100;
      this.emit("download-progress", { percent, transferred, total: size, bytesPerSecond: transferred / seconds });
    };
    async function* checked(source: AsyncIterable<Uint8Array>) {
      for await (const bytes of source) {
        transferred += bytes.length;
        if (transferred > size) throw checksumMismatch("size");
        hash.update(bytes);
        if (now() - toldAt >= PROGRESS_INTERVAL_MS || transferred === size) {
          toldAt = now();
          tellProgress();
        }
        yield bytes;
      }
    }

    await rm(cacheDir, { recursive: true, force: true });
    // Nobody else may exchange the file between this check and the installation.
    makePrivateFolder(cacheDir);
    // A download that was given up may still be closing its own file.
    const file = join(cacheDir, `update-${++this.downloads}${extname(new URL(response.url).pathname)}`);
    try {
      await pipeline(response.body ?? Readable.from([]), checked, createWriteStream(file, { mode: 0o700 }), { signal });
      if (transferred !== size) throw checksumMismatch("size");
      if (hash.digest("base64") !== sha512) throw checksumMismatch("SHA-512");
      return file;
    } catch (error) {
      await rm(file, { force: true });
      throw error;
    }
  }

  private async get(url: string, signal: AbortSignal): Promise<Response> {
    requireSafe(url);
    const response = await this.options.fetch(url, { signal });
    try {
      // It may have led elsewhere.
      requireSafe(response.url);
      if (!response.ok) throw httpFailure(response.status);
      return response;
    } catch (error) {
      await response.body?.cancel();
      throw error;
    }
  }
}

/** The digest comes the same way as the release, so the way must be one that nobody can tamper with. */
function requireSafe(url: string): void {
  if (!isAcceptedAddress(url)) throw new UpdateFeedError("ERR_UPDATER_UNSAFE_ADDRESS", "An update must come by https");
}
