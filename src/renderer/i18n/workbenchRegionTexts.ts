import en from "#resources/i18n/more/en/workbenchRegions.json";
import zhCN from "#resources/i18n/more/zh-CN/workbenchRegions.json";

/** The names that fill `{{region}}` in `workbenchRegionUnavailable`. */
export const workbenchRegionTexts = { en, "zh-CN": zhCN };
