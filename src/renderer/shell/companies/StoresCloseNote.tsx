import { useEffect, useState } from "react";
import { useTexts } from "../../i18n/useTranslation.ts";
import { appShellTexts } from "../appShellTexts.ts";
import { isStoreBrowserRunning } from "./companySwitch.ts";

/** For a question whose yes closes the store browsers, and with them what is being typed there. */
export function StoresCloseNote() {
  const texts = useTexts(appShellTexts);
  const [isShown, setShown] = useState(false);
  // It may stand for hours, as on the card of an update.
  useEffect(() => {
    const ask = () => void isStoreBrowserRunning().then(setShown);
    ask();
    return window.browserModeAPI.onEvent(({ type }) => type.startsWith("runtime:") && ask());
  }, []);
  return isShown && <strong className="mt-3 block font-medium">{texts("storesClose")}</strong>;
}
