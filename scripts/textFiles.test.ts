import { expect, test } from "vitest";
import { TRANSLATION_NAMESPACES, TranslationResources } from "#shared/i18n/translationResources.ts";
import { readNamespaces, readTopics, type TextFile } from "./textFiles.mjs";

const HAN = /\p{Script=Han}/u;

/** Names and terms that Chinese readers know in Latin letters. Words in capitals, such as ERP, need no entry. */
const LATIN_TERMS = /Korvane|Entity ID|Vendor Code|SellerID|SKILL\.md|zh-CN/g;

const namespaces = readNamespaces();
const files = [...namespaces, ...readTopics()];

test("each namespace holds all its texts, and the pages get each from its own file", () => {
  const counts = namespaces.map(({ name, english, chinese }) => [
    name,
    [Object.keys(english).length, Object.keys(chinese).length],
  ]);
  expect(Object.fromEntries(counts)).toEqual({
    analysis: [134, 126],
    appstore: [177, 177],
    browser: [133, 133],
    chat: [437, 435],
    common: [516, 509],
    inbox: [44, 40],
    "inbox-notifications": [19, 19],
    plugins: [72, 74],
    schedule: [113, 107],
    settings: [129, 129],
    skills: [112, 108],
  });
  for (const name of TRANSLATION_NAMESPACES.filter((namespace) => namespace !== "chat")) {
    const { en: english, "zh-CN": chinese } = TranslationResources;
    expect(namespaces).toContainEqual({ name, english: english[name], chinese: chinese[name] });
  }
});

test("both languages hold the same keys, apart from plural forms and five file-type labels", () => {
  const lacks = (texts: object, key: string) => !Object.keys(texts).map(baseKey).includes(baseKey(key));
  expect(findKeys("english", (key, _text, { chinese }) => lacks(chinese, key))).toEqual([
    "chat:artifact.types.notebook",
    "chat:artifact.types.python",
  ]);
  expect(findKeys("chinese", (key, _text, { english }) => lacks(english, key))).toEqual([
    "chat:artifact.groups.notebook",
    "chat:artifact.groups.python",
    "chat:artifact.groups.webPage",
  ]);
});

test.each(["english", "chinese"] as const)("no %s text is blank, and a singular has its plural", (language) => {
  const isUnusable = (key: string, text: string, file: TextFile) =>
    text.trim() === "" || !(key.replace(/_one$/, "_other") in file[language]);
  expect(findKeys(language, isUnusable)).toEqual([]);
});

test("both languages use the same placeholders", () => {
  const differs = (key: string, text: string, { chinese }: TextFile) => {
    const counterpart = chinese[key] ?? chinese[`${baseKey(key)}_other`] ?? chinese[baseKey(key)];
    // English alone spells a plural with {{suffix}}.
    return counterpart !== undefined && placeholders(text.replace("{{suffix}}", "")) !== placeholders(counterpart);
  };
  expect(findKeys("english", differs)).toEqual([]);
});

test("no text is left in the other language", () => {
  const isEnglish = (text: string) =>
    !HAN.test(text) && /[a-z]/.test(withoutPlaceholders(text).replace(LATIN_TERMS, ""));
  expect(findKeys("chinese", (_key, text) => isEnglish(text))).toEqual([]);
  expect(findKeys("english", (_key, text) => HAN.test(text))).toEqual(["schedule:running"]);
});

test("the Chinese text of a media template label leads to exactly one key", () => {
  const entries = Object.entries(TranslationResources["zh-CN"].common);
  const keys = entries.map(([key]) => key);
  const labels = entries.slice(keys.indexOf("mediaImageSuite"), keys.indexOf("mediaImageCountHelp") + 1);
  expect(labels).toHaveLength(101);
  expect(labels.filter(([, label]) => entries.filter(([, text]) => text === label).length > 1)).toEqual([]);
});

function findKeys(
  language: "english" | "chinese",
  matches: (key: string, text: string, file: TextFile) => boolean,
): string[] {
  return files.flatMap((file) =>
    Object.entries(file[language])
      .filter(([key, text]) => matches(key, text, file))
      .map(([key]) => `${file.name}:${key}`),
  );
}

function baseKey(key: string): string {
  return key.replace(/_(one|other)$/, "");
}

/** Anything in braces counts, so that a mistyped `{name}}` shows up as a difference. */
function placeholders(text: string): string {
  return [...new Set(text.match(/\{+[^{}]*\}+/g))].sort().join();
}

function withoutPlaceholders(text: string): string {
  return text.replace(/\{\{\w+\}\}/g, "");
}
