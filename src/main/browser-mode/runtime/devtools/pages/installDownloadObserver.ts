import { openRecord, z } from "@korvane/protocol";
import type { CdpConnection } from "../connection/CdpConnection.ts";
import { readRecord } from "../connection/cdpFields.ts";

const DownloadBeginEvent = openRecord({ guid: z.string(), url: z.string(), suggestedFilename: z.string() });
export type DownloadBeginEvent = z.infer<typeof DownloadBeginEvent>;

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
  const stopBegins = connection.onEvent("Browser.downloadWillBegin", (params) => {
    const event = readRecord(DownloadBeginEvent, params);
    if (event) observer.onBegin(event);
  });
  const stopProgress = connection.onEvent("Browser.downloadProgress", (params) => {
    const event = readRecord(DownloadProgressEvent, params);
    if (event) observer.onProgress(event);
  });
  const dispose = async () => {
    stopBegins();
    stopProgress();
  };
  try {
    // The browser sends these events only when asked. "default" leaves the profile's download folder in force.
    await connection.send("Browser.setDownloadBehavior", { behavior: "default", eventsEnabled: true });
  } catch (error) {
    await dispose();
    throw error;
  }
  return dispose;
}
