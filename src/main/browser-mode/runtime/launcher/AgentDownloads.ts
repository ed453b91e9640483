import { BROWSER_TOOLS, type RuntimeTarget, runtimeStoreKey } from "@korvane/protocol";
import type { DownloadBeginEvent, DownloadProgressEvent } from "../devtools/pages/installDownloadObserver.ts";

export interface DownloadEntry {
  url: string;
  suggestedFilename: string;
  state: "in_progress" | "completed" | "failed";
  savePath?: string;
  failureReason?: string;
}

const CLAIM_MS = 30_000;
const DEFAULT_SESSION = "__default__";
const DOWNLOADING_TOOLS: string[] = [
  BROWSER_TOOLS.CLICK,
  BROWSER_TOOLS.CLICK_BY_COORDINATES,
  BROWSER_TOOLS.NAVIGATE,
  BROWSER_TOOLS.EVALUATE,
];

/**
 * Files each download under the agent session whose action caused it, for as long as the application runs.
 * Keys are runtime store keys.
 */
export class AgentDownloads {
  private readonly activeSessions = new Map<string, string>();
  private readonly claims = new Map<string, { sessionId: string; expiresAt: number }>();
  private readonly filed: { key: string; sessionId?: string; guid: string; entry: DownloadEntry }[] = [];

  constructor(private readonly now: () => number) {}

  activateSession(target: RuntimeTarget): void {
    this.activeSessions.set(runtimeStoreKey(target), sessionOf(target) ?? DEFAULT_SESSION);
  }

  getActiveSessionId(key: string): string | null {
    return this.activeSessions.get(key) ?? null;
  }

  /** The runtime's next download belongs to the calling session, if it begins soon. */
  markDownloadFromAgentAction(target: RuntimeTarget, tool: string, params: unknown): void {
    const sessionId = sessionOf(target);
    const submits = tool === BROWSER_TOOLS.TYPE && Boolean(Object(params).submit);
    if (!sessionId || !(submits || DOWNLOADING_TOOLS.includes(tool))) return;
    this.claims.set(runtimeStoreKey(target), { sessionId, expiresAt: this.now() + CLAIM_MS });
  }

  handleDownloadBegin(key: string, { guid, url, suggestedFilename }: DownloadBeginEvent): void {
    const claim = this.claims.get(key);
    this.claims.delete(key);
    const sessionId = claim && claim.expiresAt >= this.now() ? claim.sessionId : undefined;
    const entry: DownloadEntry = { url, suggestedFilename, state: "in_progress" };
    this.filed.push({ key, sessionId, guid, entry });
  }

  handleDownloadProgress({ guid, state, filePath }: DownloadProgressEvent): void {
    if (state === "inProgress") return;
    const entry = this.filed.findLast((download) => download.guid === guid)?.entry;
    if (entry?.state !== "in_progress") return;
    if (state === "completed" && filePath) Object.assign(entry, { state, savePath: filePath });
    else Object.assign(entry, { state: "failed", failureReason: "Download canceled" });
  }

  /** Those of the session that used the runtime last; all of the runtime's when that session has none. */
  getDownloads(key: string): DownloadEntry[] {
    const sessionId = this.activeSessions.get(key);
    const all = this.filed.filter((download) => download.key === key);
    const own = sessionId ? all.filter((download) => download.sessionId === sessionId) : [];
    return (own.length > 0 ? own : all).map(({ entry }) => ({ ...entry }));
  }

  /** What was still being downloaded has ended with the browser. */
  handleRuntimeGone(key: string): void {
    this.activeSessions.delete(key);
    for (const download of this.filed) {
      if (download.key === key) this.handleDownloadProgress({ guid: download.guid, state: "canceled" });
    }
  }
}

function sessionOf(target: RuntimeTarget): string | undefined {
  return target.sessionId || target.conversationId || undefined;
}
