import { useMemo, useSyncExternalStore } from "react";
import { type TextCatalog, type TextKey, type TextLookup, textLookup } from "#shared/i18n/textLookup.ts";
import type { TranslationNamespace } from "#shared/i18n/translationResources.ts";
import type { UiLanguage } from "#shared/uiLanguage.ts";
import { bindTranslate, currentLanguage, onDidChangeLanguage, type Translate } from "./i18n.ts";

/**
 * A screen's lookup: `const { t } = useTranslation("skills")`, then `t("title")` or `t("common:cancel")`.
 * No provider is needed. `t` changes exactly when the language does, so it serves as a memo's dependency.
 */
export function useTranslation<Namespace extends TranslationNamespace>(
  namespace: Namespace,
): { t: Translate<Namespace>; language: UiLanguage } {
  const language = useLanguage();
  return useMemo(() => ({ t: bindTranslate(namespace, language), language }), [namespace, language]);
}

/** The same for a topic of `resources/i18n/more`: `const t = useTexts(kitTexts)`. */
export function useTexts<Catalog extends TextCatalog>(catalog: Catalog): TextLookup<TextKey<Catalog>> {
  const language = useLanguage();
  return useMemo(() => textLookup(catalog, language), [catalog, language]);
}

/** The language on screen; the component draws again when it changes. */
export function useLanguage(): UiLanguage {
  return useSyncExternalStore(onDidChangeLanguage, currentLanguage);
}
