import { DEFAULT_LANGUAGE, type UiLanguage } from "../uiLanguage.ts";

/** Texts by key; a group holds further texts, which are addressed by a dotted path. */
export type TranslationDictionary = { readonly [key: string]: string | TranslationDictionary };

/** One namespace, or one topic of `resources/i18n/more`, in both languages. The English side names the keys. */
export type TextCatalog = Readonly<Record<UiLanguage, TranslationDictionary>>;

/** The keys of a catalog; a plural pair is asked for by its base key. */
export type TextKey<Catalog extends TextCatalog> = PathsOf<Catalog["en"]>;

/** What fills the `{{name}}` placeholders. `count` also selects the plural form; it may be a text such as "99+". */
export type TextValues = Readonly<Record<string, string | number>>;

export type TextLookup<Key extends string> = (key: Key, values?: TextValues) => string;

type PathsOf<Dictionary> = {
  [Key in keyof Dictionary & string]: Dictionary[Key] extends string
    ? BaseKey<Key>
    : `${Key}.${PathsOf<Dictionary[Key]>}`;
}[keyof Dictionary & string];

type BaseKey<Key> = Key extends `${infer Base}_${"one" | "other"}` ? Base : Key;

/** Reads one catalog in one language: `textLookup(mainCommonTexts, "en")("updateVersion", { version })`. */
export function textLookup<Catalog extends TextCatalog>(
  catalog: Catalog,
  language: UiLanguage,
): TextLookup<TextKey<Catalog>> {
  return (key, values = {}) => {
    const textIn = (candidate: UiLanguage) => findText(catalog[candidate], key, pluralSuffix(candidate, values.count));
    return fillPlaceholders(textIn(language) ?? textIn(DEFAULT_LANGUAGE) ?? key, values);
  };
}

/** One pass over the text, so a value that itself looks like a placeholder stays as the user wrote it. */
export function fillPlaceholders(text: string, values: TextValues): string {
  return text.replace(/\{\{(\w+)\}\}/g, (placeholder, name: string) => String(values[name] ?? placeholder));
}

function pluralSuffix(language: UiLanguage, count: TextValues[string] | undefined): string {
  if (count === undefined) return "";
  return language === "en" && Number(count) === 1 ? "_one" : "_other";
}

function findText(dictionary: TranslationDictionary, key: string, suffix: string): string | undefined {
  return textAt(dictionary, key + suffix) ?? textAt(dictionary, key);
}

function textAt(dictionary: TranslationDictionary, path: string): string | undefined {
  let entry: TranslationDictionary[string] | undefined = dictionary;
  for (const segment of path.split(".")) entry = typeof entry === "object" ? entry[segment] : undefined;
  return typeof entry === "string" ? entry : undefined;
}
