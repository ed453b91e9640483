/*
 * Gives components the file preview's own texts, from a table with English and Chinese entries.
 */
import en from "#resources/i18n/more/en/filePreview.json";
import zhCN from "#resources/i18n/more/zh-CN/filePreview.json";
import { useTexts } from "../../i18n/useTranslation.ts";

const filePreviewTexts = { en, "zh-CN": zhCN };

export function useFilePreviewTexts() {
  return useTexts(filePreviewTexts);
}
