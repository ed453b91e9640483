import { translate } from "../../../i18n/i18n.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import type { ChatComposerProps } from "./ChatComposerProps.ts";
import { projectFileReference } from "./pickers/fileReferences.ts";

/** How every composer reaches the files of this machine: `<ChatComposer {...desktopComposerFiles} />`. */
export const desktopComposerFiles = {
  maxAttachments: 5,
  onAttachmentLimitReached: () => void toast.warning(translate("attachmentLimitReached")),
  getFilePath: (file) => window.desktopAPI.getFilePath(file),
  onSaveImageToTemp: async (file) =>
    window.desktopAPI.file.saveImageToTemp(await file.arrayBuffer(), file.name || "screenshot.png"),
  listProjectFiles: async (projectPath, query) =>
    (await window.desktopAPI.file.listProjectFiles(projectPath, query)).map(projectFileReference),
  onPickFiles: () => window.desktopAPI.dialog.pickFiles(),
  onPickDirectory: () => window.desktopAPI.dialog.pickDirectory(),
} satisfies Partial<ChatComposerProps>;
