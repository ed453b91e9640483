import { basename } from "node:path";
import {
  BROWSER_TOOLS,
  type BrowserParams,
  type DownloadEntry,
  type DownloadReport,
  type RuntimeTarget,
  runtimeStoreKey,
} from "@korvane/protocol";
import type { DownloadBeginEvent, DownloadProgressEvent } from "../devtools/pages/handling/installDownloadObserver.ts";

interface FiledDownload {
  key: string;
  sessionId?: string;
  /** Its name with DevTools, and with the extension. Either may tell of it first, or not at all. */
  guid?: string;
  reportId?: string;
  isBrowserGone?: boolean;
  entry: DownloadEntry;
}

const CANCELED = "Download canceled";
const DEFAULT_SESSION = "__default__";
const DOWNLOADING_TOOLS: string[] = [
  BROWSER_TOOLS.CLICK,
  BROWSER_TOOLS.CLICK_BY_COORDINATES,
  BROWSER_TOOLS.NAVIGATE,
  BROWSER_TOOLS.EVALUATE,
];

/**
 * Files each download under the agent session that works in the tab from which it comes, however late. DevTools tells of
 * them, and the extension's reports supply what it misses: why one broke. Keys are runtime store keys.
 */
export class AgentDownloads {
  private readonly activeSessions = new Map<string, string>();
  /** By page id, the session that last did something there. */
  private readonly workers = new Map<string, string>();
  private filed: FiledDownload[] = [];

  activateSession(target: RuntimeTarget): void {
    this.activeSessions.set(runtimeStoreKey(target), sessionOf(target) ?? DEFAULT_SESSION);
  }

  getActiveSessionId(key: string): string | null {
    return this.activeSessions.get(key) ?? null;
  }

  /** What the target's page downloads from now on belongs to the calling session. */
  markDownloadFromAgentAction(target: RuntimeTarget, tool: string, params: unknown): void {
    const sessionId = sessionOf(target);
    const { submit, isLook }: BrowserParams<"browser_type"> & BrowserParams<"browser_evaluate"> = Object(params);
    const canDownload = tool === BROWSER_TOOLS.TYPE ? submit : DOWNLOADING_TOOLS.includes(tool) && !isLook;
    if (sessionId && target.pageId && canDownload) this.workers.set(target.pageId, sessionId);
  }

  handleDownloadBegin(key: string, { guid, url, suggestedFilename, origins }: DownloadBeginEvent): void {
    const reported = this.filed.find(
      (download) => download.key === key && !download.guid && isRunning(download) && download.entry.url === url,
    );
    const download = reported ?? this.file(key, url);
    download.guid = guid;
    download.sessionId = origins.map((id) => this.workers.get(id)).find(Boolean);
    download.entry.suggestedFilename = suggestedFilename;
  }

  handleDownloadProgress({ guid, state, filePath }: DownloadProgressEvent): void {
    if (state === "inProgress") return;
    const download = this.filed.findLast((filed) => filed.guid === guid);
    if (!download) return;
    if (state === "completed" && filePath) complete(download, filePath);
    else if (isRunning(download)) fail(download, CANCELED);
  }

  /** A report best names the address after redirects, as DevTools does. */
  handleExtensionDownloadEvent(event: DownloadReport): void {
    const { storeId: key, id, url, filename, state, error } = event;
    // The browser's numbers alone may come again in a later run.
    const reportId = `${id} ${url}`;
    const download =
      this.filed.findLast((filed) => filed.key === key && filed.reportId === reportId) ??
      this.findUnreported(event) ??
      this.file(key, url);
    download.reportId = reportId;
    download.entry.suggestedFilename ||= basename(filename);
    if (state === "complete") complete(download, filename);
    if (state === "interrupted" && !download.entry.savePath) fail(download, error || "Download interrupted");
  }

  /** Those of the session that used the runtime last, and never another's. A caller without a session sees all. */
  getDownloads(key: string): DownloadEntry[] {
    const caller = this.activeSessions.get(key) ?? DEFAULT_SESSION;
    return this.filed
      .filter((download) => download.key === key && (caller === DEFAULT_SESSION || download.sessionId === caller))
      .map(({ entry }) => ({ ...entry }));
  }

  /** What was still being downloaded has ended with the browser. */
  handleRuntimeGone(key: string): void {
    this.activeSessions.delete(key);
    for (const download of this.filed.filter((filed) => filed.key === key)) {
      download.isBrowserGone = true;
      if (isRunning(download)) fail(download, CANCELED);
    }
  }

  clear(): void {
    this.filed = [];
    this.workers.clear();
    this.activeSessions.clear();
  }

  private file(key: string, url: string): FiledDownload {
    const download: FiledDownload = { key, entry: { url, suggestedFilename: "", state: "in_progress" } };
    this.filed.push(download);
    return download;
  }

  /** The download that DevTools has told of and that a first report is about. The two share no id. */
  private findUnreported({ storeId, url, filename }: DownloadReport): FiledDownload | undefined {
    const unreported = this.filed.filter((filed) => filed.key === storeId && !filed.reportId && !filed.isBrowserGone);
    const atUrl = unreported.filter(({ entry }) => entry.url === url);
    return (
      unreported.findLast(({ entry }) => entry.savePath === filename) ??
      atUrl.find(isRunning) ??
      atUrl.at(-1) ??
      unreported.findLast(({ entry }) => entry.suggestedFilename === basename(filename))
    );
  }
}

function isRunning({ entry }: FiledDownload): boolean {
  return entry.state === "in_progress";
}

/** Also one that had failed: the person can resume it. */
function complete(download: FiledDownload, savePath: string): void {
  const { url, suggestedFilename } = download.entry;
  download.entry = { url, suggestedFilename, state: "completed", savePath };
}

function fail(download: FiledDownload, failureReason: string): void {
  download.entry = { ...download.entry, state: "failed", failureReason };
}

function sessionOf(target: RuntimeTarget): string | undefined {
  return target.sessionId || target.conversationId || undefined;
}
