/*
 * Binds the channels for windows, dialogs, files and plans to functions once, when the bridge
 * starts. Members made with `request` return a promise of the main process's answer, those made
 * with `listen` take a listener and return the function that removes it, and the window controls
 * send without an answer. The platform name and a file's path come from the shell itself, over no
 * channel.
 */
import type { BridgeShell } from "@korvane/shell/bridge";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import type { MainChannels } from "./mainChannels.ts";

export function createDesktopApi({ request, send, listen }: MainChannels, shell: BridgeShell) {
  return {
    platform: shell.platform,
    onDeepLink: listen(IpcChannels.DEEP_LINK),
    onFilePreviewOpen: listen(IpcChannels.FILE_PREVIEW_OPEN),
    onPlanOpen: listen(IpcChannels.PLAN_OPEN),
    isFullScreen: request(IpcChannels.WINDOW_GET_FULLSCREEN),
    onFullScreenChanged: listen(IpcChannels.WINDOW_FULLSCREEN_CHANGED),
    getWindowVisibility: request(IpcChannels.WINDOW_GET_VISIBILITY),
    onWindowVisibilityChanged: listen(IpcChannels.WINDOW_VISIBILITY_CHANGED),
    windowControls: {
      // The arrow takes no parameters, so that a click event, handed over when a page uses this
      // directly as a handler, isn't passed on to the channel.
      minimize: () => send(IpcChannels.WINDOW_MINIMIZE)(),
      maximize: () => send(IpcChannels.WINDOW_MAXIMIZE)(),
      toggleFullScreen: () => send(IpcChannels.WINDOW_TOGGLE_FULLSCREEN)(),
      close: () => send(IpcChannels.WINDOW_CLOSE)(),
    },
    shell: {
      openFile: request(IpcChannels.SHELL_OPEN_FILE),
      showItemInFolder: request(IpcChannels.SHELL_SHOW_ITEM),
      openExternal: request(IpcChannels.SHELL_OPEN_EXTERNAL),
    },
    dialog: {
      pickFile: request(IpcChannels.DIALOG_PICK_FILE),
      pickFiles: request(IpcChannels.DIALOG_PICK_FILES),
      pickDirectory: request(IpcChannels.DIALOG_PICK_DIRECTORY),
    },
    file: {
      saveImageToTemp: request(IpcChannels.FILE_SAVE_TEMP_IMAGE),
      listProjectFiles: request(IpcChannels.FILE_LIST_PROJECT_FILES),
    },
    plan: {
      read: request(IpcChannels.PLAN_DOCUMENT_READ),
      write: request(IpcChannels.PLAN_DOCUMENT_WRITE),
    },
    // Gives the path itself, not a promise, because the shell resolves the page's File object
    // without asking over a channel.
    getFilePath: (file: File) => shell.getFilePath(file),
  };
}

export function createFilePreviewApi({ request }: MainChannels) {
  return {
    stat: request(IpcChannels.FILE_PREVIEW_STAT),
    readText: request(IpcChannels.FILE_PREVIEW_READ_TEXT),
    readCsvPage: request(IpcChannels.FILE_PREVIEW_READ_CSV_PAGE),
    listDirectory: request(IpcChannels.FILE_PREVIEW_LIST_DIRECTORY),
    copyImage: request(IpcChannels.FILE_PREVIEW_COPY_IMAGE),
    saveAs: request(IpcChannels.FILE_PREVIEW_SAVE_AS),
  };
}
