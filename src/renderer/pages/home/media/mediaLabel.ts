import { once } from "es-toolkit";
import chineseTexts from "#resources/i18n/zh-CN/common.json";
import { translate } from "../../../i18n/i18n.ts";

type TextKey = Parameters<typeof translate>[0];

/** The media templates are written in Chinese, and each of their texts stands under a key that begins with "media". */
const keysByText = once(() => {
  const entries = Object.entries(chineseTexts).filter(([key]) => key.startsWith("media"));
  return new Map(entries.reverse().map(([key, text]) => [text, key as TextKey]));
});

/** A title, label or help text of a media template in the language on screen. */
export function mediaLabel(text = ""): string {
  const key = keysByText().get(text);
  return key ? translate(key) : text;
}
