// The two namespaces that the main process shows, kept apart so that its bundle carries no others.
import commonEn from "#resources/i18n/en/common.json";
import notificationsEn from "#resources/i18n/en/inbox-notifications.json";
import commonZh from "#resources/i18n/zh-CN/common.json";
import notificationsZh from "#resources/i18n/zh-CN/inbox-notifications.json";

/** The update notice and the import and migration dialogs: `mainCommonTexts[language].migrationQuit`. */
export const mainCommonTexts = { en: commonEn, "zh-CN": commonZh };

/** The tray, the taskbar badge, native notifications and the close-to-tray dialogs. */
export const mainNotificationTexts = { en: notificationsEn, "zh-CN": notificationsZh };
