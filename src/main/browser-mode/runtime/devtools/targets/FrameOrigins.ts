import { openRecord, z } from "@korvane/protocol";
import type { CdpConnection } from "../connection/CdpConnection.ts";
import { readRecord } from "../connection/cdpFields.ts";

const AttachedFrame = openRecord({ frameId: z.string(), parentFrameId: z.string() });
const RequestedTab = openRecord({ frameId: z.string(), url: z.string(), disposition: z.literal("newTab") });
/** A page's id is also that of its main frame. */
const CreatedTarget = openRecord({
  targetId: z.string(),
  url: z.string(),
  parentFrameId: z.string().optional(),
  openerId: z.string().optional(),
});

/** Which page a frame lies in, and which page opened that. */
export class FrameOrigins {
  private readonly byFrame = new Map<string, string>();
  /** By address, the frame whose link has just been opened in a tab that knows no opener. */
  private readonly requestedTabs = new Map<string, string>();

  constructor(connection: CdpConnection) {
    connection.onEvent("Page.frameAttached", (params) => {
      const frame = readRecord(AttachedFrame, params);
      if (frame) this.byFrame.set(frame.frameId, frame.parentFrameId);
    });
    connection.onEvent("Page.frameRequestedNavigation", (params) => {
      const tab = readRecord(RequestedTab, params);
      if (tab) this.requestedTabs.set(tab.url, tab.frameId);
    });
    connection.onEvent("Target.targetCreated", ({ targetInfo }) => {
      const target = readRecord(CreatedTarget, targetInfo);
      if (!target) return;
      const origin = target.parentFrameId ?? target.openerId ?? this.requestedTabs.get(target.url);
      this.requestedTabs.delete(target.url);
      if (origin) this.byFrame.set(target.targetId, origin);
    });
    const forget = (id: unknown) => void this.byFrame.delete(String(id));
    connection.onEvent("Page.frameDetached", ({ frameId, reason }) => reason === "remove" && forget(frameId));
    connection.onEvent("Target.targetDestroyed", ({ targetId }) => forget(targetId));
  }

  /** From the frame itself to the page with which it began. */
  of(frameId: string): string[] {
    const ids = new Set<string>();
    for (let id: string | undefined = frameId; id && !ids.has(id); id = this.byFrame.get(id)) ids.add(id);
    return [...ids];
  }
}
