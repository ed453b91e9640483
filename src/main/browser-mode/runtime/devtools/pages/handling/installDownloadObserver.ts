import { openRecord, z } from "@korvane/protocol";
import type { CdpConnection } from "../../connection/CdpConnection.ts";
import { readRecord } from "../../connection/cdpFields.ts";
import { FrameOrigins } from "../../targets/FrameOrigins.ts";

const BegunInFrame = openRecord({
  guid: z.string(),
  url: z.string(),
  suggestedFilename: z.string(),
  frameId: z.string().catch(""),
});
export interface DownloadBeginEvent extends Omit<z.infer<typeof BegunInFrame>, "frameId"> {
  /** The page that it comes from, before it the frames in which that was, and after it the pages that led there. */
  origins: string[];
}

const DownloadProgressEvent = openRecord({
  guid: z.string(),
  state: z.enum(["inProgress", "completed", "canceled"]),
  filePath: z.string().optional().catch(undefined),
});
export type DownloadProgressEvent = z.infer<typeof DownloadProgressEvent>;

export interface DownloadObserver {
  onBegin(event: DownloadBeginEvent): void;
  onProgress(event: DownloadProgressEvent): void;
}

export async function installDownloadObserver(
  connection: CdpConnection,
  observer: DownloadObserver,
): Promise<() => Promise<void>> {
  const origins = new FrameOrigins(connection);
  const stopBegins = connection.onEvent("Browser.downloadWillBegin", (params) => {
    const begun = readRecord(BegunInFrame, params);
    if (!begun) return;
    const { frameId, ...event } = begun;
    observer.onBegin({ ...event, origins: origins.of(frameId) });
  });
  const stopProgress = connection.onEvent("Browser.downloadProgress", (params) => {
    const event = readRecord(DownloadProgressEvent, params);
    if (event) observer.onProgress(event);
  });
  // The browser sends these events only when asked. "default" leaves the profile's download folder in force.
  await connection.send("Browser.setDownloadBehavior", { behavior: "default", eventsEnabled: true });
  return async () => {
    stopBegins();
    stopProgress();
  };
}
