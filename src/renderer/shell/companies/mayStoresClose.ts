/*
 * Settles whether a restart may go ahead: at once when no store browser is found running,
 * otherwise by the user's answer to a warning.
 */
import { raceWithTimeout } from "#shared/failures/raceWithTimeout.ts";
import { textLookup } from "#shared/i18n/textLookup.ts";
import { currentLanguage } from "../../i18n/i18n.ts";
import { Dialog } from "../../ui-kit/overlays/Dialog.tsx";
import { appShellTexts } from "../appShellTexts.ts";
import { isStoreBrowserRunning } from "./companySwitch.ts";

/** For a restart, which closes the store browsers, and with them what is being typed there. */
export async function mayStoresClose(restart: string): Promise<boolean> {
  if (!(await raceWithTimeout(isStoreBrowserRunning))) return true;
  return new Promise((resolve) =>
    Dialog.warning({
      title: restart,
      children: textLookup(appShellTexts, currentLanguage())("storesClose"),
      confirmText: restart,
      onConfirm: () => resolve(true),
      onCancel: () => resolve(false),
      // Closing without a choice counts as no. A promise keeps its first result, so a close that
      // follows the yes changes nothing.
      onClose: () => resolve(false),
    }),
  );
}
