import type { RuntimeTarget } from "@korvane/protocol";

/** A stretch of time that the person spent in a browser. */
export interface BrowserUsageSummary {
  target: RuntimeTarget;
  /** The runtime store key. */
  storeId: string;
  pageId?: string;
  activeMs: number;
  startedAt: string;
  endedAt: string;
  runtimeSessionId?: string;
  storeName?: string;
  platform?: string;
  site?: string;
}
