import { i18n } from "../../i18n/i18n.ts";
import { useLanguage } from "../../i18n/useTranslation.ts";
import type { WorkspaceTab } from "./model/WorkspaceTabsState.ts";

export function useTabTitle({ title, titleKey }: WorkspaceTab): string {
  useLanguage();
  // The key was stored, perhaps by a version with other texts.
  return titleKey ? i18n.t(titleKey, { defaultValue: title, skipInterpolation: true }) : title;
}
