import { useEffect, useState } from "react";
import { useTexts } from "../../i18n/useTranslation.ts";
import { appShellTexts } from "../appShellTexts.ts";
import { isStoreBrowserRunning } from "./companySwitch.ts";

/** For a question whose yes closes the store browsers, and with them what is being typed there. */
export function StoresCloseNote() {
  const texts = useTexts(appShellTexts);
  const [isShown, setShown] = useState(false);
  useEffect(() => void isStoreBrowserRunning().then(setShown), []);
  return isShown && <strong className="mt-3 block font-medium">{texts("storesClose")}</strong>;
}
