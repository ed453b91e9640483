import analysisEn from "#resources/i18n/en/analysis.json";
import appstoreEn from "#resources/i18n/en/appstore.json";
import browserEn from "#resources/i18n/en/browser.json";
import chatEn from "#resources/i18n/en/chat.json";
import commonEn from "#resources/i18n/en/common.json";
import inboxEn from "#resources/i18n/en/inbox.json";
import inboxNotificationsEn from "#resources/i18n/en/inbox-notifications.json";
import pluginsEn from "#resources/i18n/en/plugins.json";
import scheduleEn from "#resources/i18n/en/schedule.json";
import settingsEn from "#resources/i18n/en/settings.json";
import skillsEn from "#resources/i18n/en/skills.json";
import analysisZh from "#resources/i18n/zh-CN/analysis.json";
import appstoreZh from "#resources/i18n/zh-CN/appstore.json";
import browserZh from "#resources/i18n/zh-CN/browser.json";
import chatZh from "#resources/i18n/zh-CN/chat.json";
import commonZh from "#resources/i18n/zh-CN/common.json";
import inboxZh from "#resources/i18n/zh-CN/inbox.json";
import inboxNotificationsZh from "#resources/i18n/zh-CN/inbox-notifications.json";
import pluginsZh from "#resources/i18n/zh-CN/plugins.json";
import scheduleZh from "#resources/i18n/zh-CN/schedule.json";
import settingsZh from "#resources/i18n/zh-CN/settings.json";
import skillsZh from "#resources/i18n/zh-CN/skills.json";
import type { UiLanguage } from "../uiLanguage.ts";
import type { TextKey, TranslationDictionary } from "./textLookup.ts";

export const TRANSLATION_NAMESPACES = [
  "analysis",
  "appstore",
  "chat",
  "common",
  "inbox",
  "inbox-notifications",
  "settings",
  "browser",
  "skills",
  "schedule",
  "plugins",
] as const;
export type TranslationNamespace = (typeof TRANSLATION_NAMESPACES)[number];

export const DEFAULT_NAMESPACE = "common";

/** The plain keys of one namespace, for tables that hold keys and read them when they are shown. */
export type NamespaceKey<Namespace extends TranslationNamespace> = TextKey<{
  [Language in UiLanguage]: (typeof TranslationResources)[Language][Namespace];
}>;

/** A key of any namespace, written with the namespace in front: "analysis:failedToCreateNode". */
export type PrefixedKey = {
  [Namespace in TranslationNamespace]: `${Namespace}:${NamespaceKey<Namespace>}`;
}[TranslationNamespace];

/** Every namespace in both languages. Only the pages import this; the main process takes `mainTexts.ts`. */
export const TranslationResources = {
  en: {
    analysis: analysisEn,
    appstore: appstoreEn,
    browser: browserEn,
    chat: { ...chatEn, approval: { ...chatEn.approval, viewFull: commonEn.approvalViewFull } },
    common: commonEn,
    inbox: inboxEn,
    "inbox-notifications": inboxNotificationsEn,
    plugins: pluginsEn,
    schedule: scheduleEn,
    settings: settingsEn,
    skills: skillsEn,
  },
  "zh-CN": {
    analysis: analysisZh,
    appstore: appstoreZh,
    browser: browserZh,
    chat: { ...chatZh, approval: { ...chatZh.approval, viewFull: commonZh.approvalViewFull } },
    common: commonZh,
    inbox: inboxZh,
    "inbox-notifications": inboxNotificationsZh,
    plugins: pluginsZh,
    schedule: scheduleZh,
    settings: settingsZh,
    skills: skillsZh,
  },
} satisfies Record<UiLanguage, Record<TranslationNamespace, TranslationDictionary>>;
