import { createInstance } from "i18next";
import { fillPlaceholders, type TextLookup } from "#shared/i18n/textLookup.ts";
import {
  DEFAULT_NAMESPACE,
  type NamespaceKey,
  type PrefixedKey,
  TRANSLATION_NAMESPACES,
  type TranslationNamespace,
  TranslationResources,
} from "#shared/i18n/translationResources.ts";
import { DEFAULT_LANGUAGE, normalizeUiLanguage, SUPPORTED_UI_LANGUAGES, type UiLanguage } from "#shared/uiLanguage.ts";

/** A lookup bound to a namespace. It takes that namespace's plain keys, and any other key with its prefix. */
export type Translate<Namespace extends TranslationNamespace = typeof DEFAULT_NAMESPACE> = TextLookup<
  NamespaceKey<Namespace> | PrefixedKey
>;

/** The one runtime of a window. Its own `t` is untyped: read texts through `translate` and `useTranslation`. */
export const i18n = createRuntime();

/** For code outside any screen. Call it when the text is shown, not when a table of texts is built. */
export const translate: Translate = bindTranslate(DEFAULT_NAMESPACE);

/** Without a language, the lookup follows the current one. */
export function bindTranslate<Namespace extends TranslationNamespace>(
  namespace: Namespace,
  language?: UiLanguage,
): Translate<Namespace> {
  return (key: string, values = {}) => {
    const count = values.count === undefined ? undefined : Number(values.count);
    // The runtime only picks the text. It would read values named `context` or `ns` as options, and fill
    // placeholders that stand inside a value, such as a skill's Markdown on its way to the agent.
    const text = i18n.t(key, { ns: namespace, lng: language, count, skipInterpolation: true });
    return fillPlaceholders(text, values);
  };
}

export function currentLanguage(): UiLanguage {
  return normalizeUiLanguage(i18n.language);
}

export async function changeLanguage(language: UiLanguage): Promise<void> {
  await i18n.changeLanguage(language);
}

/** Returns the function that stops listening. */
export function onDidChangeLanguage(listener: (language: UiLanguage) => void): () => void {
  const notify = () => listener(currentLanguage());
  i18n.on("languageChanged", notify);
  return () => i18n.off("languageChanged", notify);
}

function createRuntime() {
  const runtime = createInstance();
  // The browser picks Chinese glyph shapes, and a screen reader its voice, by this attribute.
  runtime.on("languageChanged", (language) => globalThis.document?.documentElement.setAttribute("lang", language));
  // With the resources at hand and `initAsync` off, the runtime is ready when this call returns.
  void runtime.init({
    resources: TranslationResources,
    ns: TRANSLATION_NAMESPACES,
    defaultNS: DEFAULT_NAMESPACE,
    supportedLngs: SUPPORTED_UI_LANGUAGES,
    fallbackLng: DEFAULT_LANGUAGE,
    lng: normalizeUiLanguage(globalThis.document && navigator.language),
    initAsync: false,
  });
  return runtime;
}
