import type { FilePreviewStat } from "#shared/files/filePreview.ts";
import { openWithSystem } from "../../files/openWithSystem.ts";
import { translate } from "../../i18n/i18n.ts";
import { getErrorMessageText } from "../../shell/getErrorMessageText.ts";
import { getAppState } from "../../shell/state/useAppStateStore.ts";
import { toast } from "../../ui-kit/feedback/toast.ts";
import { fileIconKey } from "../registry/fileIconKey.ts";
import type { WorkspaceOrigin } from "../tabs/model/WorkspaceTabsState.ts";
import { buildTabInput } from "./buildTabInput.ts";
import { fromHere } from "./fromHere.ts";
import { openTabInput } from "./openTabInput.ts";

export interface FilePreviewRequest {
  path: string;
  openedBy?: "chat" | "direct-local";
  /** Given when the file came by a link. */
  workspaceOrigin?: WorkspaceOrigin;
}

const statsInFlight = new Map<string, Promise<FilePreviewStat>>();
let requestCount = 0;

/** Shows a file in a tab, or hands it to the system. Rejects when neither works: see `showFileOpenFailure`. */
export async function openFilePreview(request: FilePreviewRequest): Promise<void> {
  const { openedBy = "direct-local", workspaceOrigin } = request;
  const isByLink = workspaceOrigin !== undefined;
  const path = request.path.replaceAll("\\", "/");
  const requestNumber = ++requestCount;
  const { session } = getAppState();
  const getOptions = fromHere();
  const stat = await statOnce(path);
  if (session !== getAppState().session) return;

  if (stat.status === "ready" && stat.openDisposition === "external") {
    return leaveToSystem(stat.resolvedPath, isByLink);
  }
  const input = {
    ...buildTabInput({ kind: "file-preview", params: { path } }),
    origin: workspaceOrigin ?? { type: "file", openedBy },
    title: stat.fileName,
    icon: fileIconKey(stat),
    payload: { path: stat.status === "ready" ? stat.resolvedPath : stat.path, initialStat: stat, isByLink },
  };
  // Of several files asked for at once, the last one comes to the front.
  openTabInput(input, "system", requestNumber === requestCount ? getOptions() : { activate: false });
}

/** Any web page can send a link, and must not start a program on this machine with it. */
export function leaveToSystem(path: string, isByLink: boolean): Promise<void> {
  return isByLink ? window.desktopAPI.shell.showItemInFolder(path) : openWithSystem(path);
}

/** For `openFilePreview(…).catch(showFileOpenFailure)`. */
export function showFileOpenFailure(error: unknown): void {
  toast.error({ title: translate("filePreviewFailed"), description: getErrorMessageText(error) });
}

function statOnce(path: string): Promise<FilePreviewStat> {
  const stat = statsInFlight.get(path) ?? window.filePreviewAPI.stat(path).finally(() => statsInFlight.delete(path));
  statsInFlight.set(path, stat);
  return stat;
}
