import { useCallback, useEffect, useRef, useState } from "react";
import type { BrowserStoreEntry } from "#shared/browser-mode/BrowserStoreEntry.ts";
import { translate } from "../../../i18n/i18n.ts";
import { useLanguage } from "../../../i18n/useTranslation.ts";
import { getErrorMessageText } from "../../../shell/getErrorMessageText.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";

interface StoreList {
  /** A reload keeps them until it has new ones, also when it fails. */
  stores: BrowserStoreEntry[];
  status: "loading" | "loaded" | "failed";
}

/** The stores that are assigned to the user. Only the latest request counts. */
export function useStoreList(): StoreList & { reload(): void } {
  const [list, setList] = useState<StoreList>({ stores: [], status: "loading" });
  const latestRequest = useRef<object>(null);
  const reload = useCallback(async () => {
    const request = {};
    latestRequest.current = request;
    setList((held) => ({ ...held, status: "loading" }));
    try {
      const { stores } = await window.browserModeAPI.getStoresList();
      if (latestRequest.current === request) setList({ stores, status: "loaded" });
    } catch (error) {
      if (latestRequest.current !== request) return;
      setList((held) => ({ ...held, status: "failed" }));
      const message = getErrorMessageText(error);
      toast.error(
        message
          ? translate("browser:accountListLoadFailedWithMessage", { message })
          : translate("browser:accountListLoadFailedRetry"),
      );
    }
  }, []);
  const language = useLanguage();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the list is asked for again in each language
  useEffect(() => {
    void reload();
    return () => {
      latestRequest.current = null;
    };
  }, [reload, language]);
  return { ...list, reload };
}
