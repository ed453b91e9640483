/*
 * Connects the channels for files, dialogs and previews with the functions that do the work.
 * Arguments come from a page and are untyped, so each handler that takes some narrows them first,
 * by a schema, pathOf or Object, and then passes them on. Handlers that open a dialog take the
 * window from the sender, and the shell supplies the platform, the desktop and the temp folder.
 */
import { resolve } from "node:path";
import { replaceByCopy } from "@korvane/files";
import { checked, oneOf, z } from "@korvane/protocol";
import type { Shell } from "@korvane/shell";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import { errorMessage } from "#shared/errorMessage.ts";
import type { UiLanguage } from "#shared/uiLanguage.ts";
import type { IpcRegistry } from "../IpcRegistry.ts";
import { listPreviewDirectory } from "./listPreviewDirectory.ts";
import { openFile } from "./openFile.ts";
import { pathOf } from "./pathOf.ts";
import { readCsvPage } from "./readCsvPage.ts";
import { readPreviewText } from "./readPreviewText.ts";
import { revealInFolder } from "./revealInFolder.ts";
import { saveTempImage } from "./saveTempImage.ts";
import { searchProjectFiles } from "./searchProjectFiles.ts";
import { statPreviewFile } from "./statPreviewFile.ts";

/**
 * Callers put "" in place of null or undefined before this check, so a missing argument passes
 * while a number is still refused.
 */
const anyText = z.string();
const WebLink = z.url({ protocol: /^https?$/, error: "Only http and https links can be opened" });
/**
 * An ArrayBuffer becomes a view on the same memory, without a copy; a Uint8Array passes as it is.
 */
const ImageBytes = oneOf([z.instanceof(Uint8Array), z.instanceof(ArrayBuffer).transform((all) => new Uint8Array(all))]);

/** What pages may do with local files. None of it needs a start-up phase or a signed-in person. */
export function registerFileIpc(registry: IpcRegistry, shell: Shell, getLanguage: () => UiLanguage): void {
  registerShellIpc(registry, shell, getLanguage);
  registerDialogIpc(registry, shell);
  registry
    .handle(IpcChannels.FILE_SAVE_TEMP_IMAGE, (_sender, bytes, fileName) =>
      saveTempImage(shell.app.path("temp"), checked(ImageBytes, bytes), checked(anyText, fileName ?? ""), Date.now()),
    )
    .handle(IpcChannels.FILE_LIST_PROJECT_FILES, (_sender, folder, query) =>
      searchProjectFiles(checked(anyText, folder ?? ""), checked(anyText, query ?? "")),
    );
  registerFilePreviewIpc(registry, shell);
}

/**
 * Opening turns a failure into its message, so the page gets a text either way. The other two
 * channels reject.
 */
function registerShellIpc(registry: IpcRegistry, shell: Shell, getLanguage: () => UiLanguage): void {
  registry
    .handle(IpcChannels.SHELL_OPEN_FILE, (_sender, path) =>
      openFile(shell, pathOf(path), getLanguage()).catch(errorMessage),
    )
    .handle(IpcChannels.SHELL_SHOW_ITEM, (_sender, path) => revealInFolder(shell, pathOf(path)))
    .handle(IpcChannels.SHELL_OPEN_EXTERNAL, (_sender, link) => shell.desktop.openExternal(checked(WebLink, link)));
}

/**
 * Picking one file or folder unwraps the list, and an empty list becomes null; picking several
 * files returns the list itself.
 */
function registerDialogIpc(registry: IpcRegistry, { dialogs }: Shell): void {
  registry
    .handle(
      IpcChannels.DIALOG_PICK_FILE,
      async ({ window }) => (await dialogs.open(window, { pick: "file" }))[0] ?? null,
    )
    .handle(IpcChannels.DIALOG_PICK_FILES, ({ window }) => dialogs.open(window, { pick: "files" }))
    .handle(
      IpcChannels.DIALOG_PICK_DIRECTORY,
      async ({ window }) => (await dialogs.open(window, { pick: "folder" }))[0] ?? null,
    );
}

function registerFilePreviewIpc(registry: IpcRegistry, shell: Shell): void {
  registry
    .handle(IpcChannels.FILE_PREVIEW_STAT, (_sender, path) => statPreviewFile(pathOf(path), shell.platform))
    .handle(IpcChannels.FILE_PREVIEW_READ_TEXT, (_sender, path) => readPreviewText(pathOf(path)))
    .handle(IpcChannels.FILE_PREVIEW_READ_CSV_PAGE, (_sender, path, paging) =>
      readCsvPage(pathOf(path), Object(paging)),
    )
    .handle(IpcChannels.FILE_PREVIEW_LIST_DIRECTORY, (_sender, path) => listPreviewDirectory(pathOf(path)))
    .handle(IpcChannels.FILE_PREVIEW_COPY_IMAGE, async (_sender, path) => {
      // A false result has to become an error, or the page would take the copy for done.
      if (!(await shell.desktop.copyImage(pathOf(path)))) throw new Error("无法读取图片，无法复制到剪贴板");
    })
    .handle(IpcChannels.FILE_PREVIEW_SAVE_AS, async ({ window }, path) => {
      // The path is checked before the dialog opens, so a bad one rejects without bothering the
      // user.
      const source = pathOf(path);
      const target = await shell.dialogs.save(window, { defaultPath: source });
      // Cancelling is a normal outcome and differs from a failed copy, which rejects.
      if (!target) return false;
      await replaceByCopy(resolve(target), source);
      return true;
    });
}
