/*
 * Connects the composer's file callbacks to the desktop bridge on `window`. The bridge and the
 * current language are looked up at each call, so importing this needs neither.
 */
import { textLookup } from "#shared/i18n/textLookup.ts";
import { chatControlTexts } from "../../../i18n/chatControlTexts.ts";
import { currentLanguage, translate } from "../../../i18n/i18n.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import type { ChatComposerProps } from "./ChatComposerProps.ts";
import { projectFileReference } from "./pickers/fileReferences.ts";

/** How every composer reaches the files of this machine: `<ChatComposer {...desktopComposerFiles} />`. */
export const desktopComposerFiles = {
  maxAttachments: 5,
  onAttachmentLimitReached: () => void toast.warning(translate("attachmentLimitReached")),
  getFilePath: (file) => window.desktopAPI.getFilePath(file),
  async onSaveImageToTemp(file) {
    try {
      // A picture without a name is saved as "screenshot.png".
      return await window.desktopAPI.file.saveImageToTemp(await file.arrayBuffer(), file.name || "screenshot.png");
    } catch (error) {
      toast.error(textLookup(chatControlTexts, currentLanguage())("pictureNotPasted"));
      // The toast only informs the user; the caller must still learn that there is no saved path.
      throw error;
    }
  },
  // The bridge's entries become the composer's file references here.
  listProjectFiles: async (projectPath, query) =>
    (await window.desktopAPI.file.listProjectFiles(projectPath, query)).map(projectFileReference),
  onPickFiles: () => window.desktopAPI.dialog.pickFiles(),
  onPickDirectory: () => window.desktopAPI.dialog.pickDirectory(),
} satisfies Partial<ChatComposerProps>;
