import { tellServer } from "../browserServer.ts";
import { chrome } from "../chrome.ts";
import { activeTab, windowInUse } from "../pageIds.ts";

/** An unbroken time on one page. */
interface Visit {
  pageId: string;
  startedAt: number;
}

const VISIT_KEY = "visit";
const ALARM = "active-time";
/** A longer visit is told in pieces: a browser that closes has no time left to tell the last one. */
const PIECE_MS = 60_000;
const IDLE_AFTER_SECONDS = 300;

export async function scheduleActiveTimeReports(): Promise<void> {
  if (!(await chrome.alarms.get(ALARM))) await chrome.alarms.create(ALARM, { periodInMinutes: PIECE_MS / 60_000 });
}

/** Ends and reports the visit if the person has turned elsewhere, or if it has lasted long enough. */
export async function reportActiveTime(): Promise<void> {
  const { session } = chrome.storage;
  const pageId = await attendedPageId();
  const visit = (await session.get<Visit | null>(VISIT_KEY))[VISIT_KEY];
  const now = Date.now();
  if (visit && visit.pageId === pageId && now - visit.startedAt < PIECE_MS) return;
  await session.set({ [VISIT_KEY]: pageId ? { pageId, startedAt: now } : null });
  if (!visit || now <= visit.startedAt) return;

  // The alarm ends every visit within two pieces, unless the computer slept.
  const activeMs = Math.min(now - visit.startedAt, 2 * PIECE_MS);
  const [startedAt, endedAt] = [visit.startedAt, visit.startedAt + activeMs].map((at) => new Date(at).toISOString());
  await tellServer("/usage-summary", { pageId: visit.pageId, activeMs, startedAt, endedAt });
}

async function attendedPageId(): Promise<string | undefined> {
  const [tab, window, presence] = await Promise.all([
    activeTab(),
    windowInUse(),
    chrome.idle.queryState(IDLE_AFTER_SECONDS),
  ]);
  return window?.focused && presence === "active" ? tab?.pageId : undefined;
}
