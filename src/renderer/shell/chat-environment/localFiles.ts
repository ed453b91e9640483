/*
 * Gives the chat file addresses and reads by way of the page's bridges. ChatEnvironmentProvider
 * spreads the object into ChatProviders, so its keys are prop names.
 */
import { toFilePreviewQueryUrl, toVideoThumbnailUrl } from "@korvane/protocol";
import { loadable } from "@korvane/shell/page";

/** How the chat's views reach files on this machine. */
export const localFiles = {
  buildLocalFileUrl: (path: string) => loadable(toFilePreviewQueryUrl(path)),
  buildLocalVideoThumbnailUrl: (path: string) => loadable(toVideoThumbnailUrl(path)),
  revealLocalFile: (path: string) => window.desktopAPI.shell.showItemInFolder(path),
  readLocalText: (path: string) => window.filePreviewAPI.readText(path),
  readCsvPage: (...request: Parameters<Window["filePreviewAPI"]["readCsvPage"]>) =>
    window.filePreviewAPI.readCsvPage(...request),
  // A file whose stat isn't "ready" is reported as not executable instead of raising an error.
  async getLocalFileInfo(path: string) {
    const stat = await window.filePreviewAPI.stat(path);
    return { isExecutable: stat.status === "ready" && stat.isExecutable };
  },
};
