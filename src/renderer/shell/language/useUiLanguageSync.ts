import { delay } from "es-toolkit";
import { useEffect } from "react";
import { errorMessage } from "#shared/errorMessage.ts";
import { changeLanguage } from "../../i18n/i18n.ts";
import { useLanguage } from "../../i18n/useTranslation.ts";
import { useReadyScope } from "../state/sessionScope.ts";
import { toAgentUiLocale, updateAgentUiLocale } from "./agentUiLocale.ts";
import { readLanguagePreference, resolveUiLanguage } from "./languagePreference.ts";

const MAX_ATTEMPTS = 3;
const RETRY_DELAY_MS = 1000;

/** Whenever a company's agent context becomes ready, page and agent take that company's language. */
export function useUiLanguageSync(): void {
  const scope = useReadyScope();
  useEffect(() => {
    if (!scope) return;
    const run = new AbortController();
    applyCompanyLanguage(scope.companyId, run.signal).catch((error) => {
      if (!run.signal.aborted) console.warn("[language] the company's language could not be applied", error);
    });
    return () => {
      run.abort();
      console.info(
        "[language] initializer cancelled (contextReady or companyId changed → possible logout/tenant switch)",
      );
    };
  }, [scope]);
}

/** The store browsers' extension speaks the page's language. */
export function useBrowserModeUiLocaleSync(): void {
  const locale = useLanguage();
  useEffect(() => {
    window.browserModeAPI.setUiLocale(locale).catch((error) => {
      console.warn("[browser-mode][ui-locale] sync failed", { locale, error: errorMessage(error) });
    });
  }, [locale]);
}

async function applyCompanyLanguage(companyId: string, signal: AbortSignal): Promise<void> {
  const rendererLocale = await resolveUiLanguage(readLanguagePreference(companyId));
  signal.throwIfAborted();
  await changeLanguage(rendererLocale);

  const uiLocale = toAgentUiLocale(rendererLocale);
  console.info("[language] preference.update →", { uiLocale, rendererLocale });
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    signal.throwIfAborted();
    const outcome = await updateAgentUiLocale(uiLocale).catch((error) =>
      console.warn("[language] preference.update transport error", error, { attempt }),
    );
    if (outcome === "ok") return console.info("[language] preference.update ✓");
    if (outcome === "permanent") return console.error("[language] preference.update permanent error, giving up");
    await delay(RETRY_DELAY_MS, { signal });
  }
  console.warn("[language] preference.update gave up after retries", { companyId, uiLocale, rendererLocale });
}
