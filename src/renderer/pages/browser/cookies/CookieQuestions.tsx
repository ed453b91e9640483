import { useEffect, useState } from "react";
import type { BrowserStoreEntry } from "#shared/browser-mode/BrowserStoreEntry.ts";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";
import { browserPageTexts } from "../browserPageTexts.ts";
import { storeNameOf } from "../stores/storeDescriptions.ts";
import { answerCookieQuestion, followCookieQuestions, useCookieQuestions } from "./useCookieQuestions.ts";

/** Asks, on whatever page the user is, when a store's cookies couldn't be fetched: the agent launches stores too. */
export function CookieQuestions() {
  useEffect(followCookieQuestions, []);
  const storeId = useCookieQuestions(({ storeIds }) => storeIds[0]);
  return storeId !== undefined && <CookieQuestion key={storeId} storeId={storeId} />;
}

function CookieQuestion({ storeId }: { storeId: string }) {
  const { t } = useTranslation("browser");
  const more = useTexts(browserPageTexts);
  const [stores, setStores] = useState<BrowserStoreEntry[]>([]);
  useEffect(() => {
    window.browserModeAPI.getStoresList().then(
      (list) => setStores(list.stores),
      // The question can be answered without the store's name.
      () => {},
    );
  }, []);
  const cancel = () => answerCookieQuestion(storeId, "cancel");
  return (
    <Dialog
      open
      variant="warning"
      title={more("cookiesFailed", { target: storeNameOf(stores, storeId) })}
      onOpenChange={cancel}
      cancelText={t("cancelLaunch")}
      onCancel={cancel}
      confirmText={more("openWithoutCookies")}
      onConfirm={() => answerCookieQuestion(storeId, "continue")}
    >
      {more("cookiesFailedDescription")}
    </Dialog>
  );
}
