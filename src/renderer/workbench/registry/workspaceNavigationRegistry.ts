/*
 * Lists the sidebar's destinations, each with a translation key, a label and a link inside the
 * app. The table's own keys become `NavigationKey`, by which glyphs and pages refer to a place.
 */
import { type Translate, translate } from "../../i18n/i18n.ts";

export type TextKey = Parameters<Translate>[0];

/** The places that the sidebar leads to. The glyph of each is `NAVIGATION_GLYPHS[key]`. */
export const workspaceNavigationRegistry = {
  home: entry("home", "/home"),
  inbox: entry("inbox", "/inbox"),
  analysis: entry("analysis", "/analysis"),
  skills: entry("skills", "/skill"),
  appstore: entry("appstore:title", "/appstore"),
  plugins: entry("plugins", "/plugin"),
  browser: entry("aiBrowser", "/browser"),
  "workhub/product-management": entry("productManagement", "/workhub/product-management"),
  "workhub/finance-management": entry("financeManagement", "/workhub/finance-management"),
  settings: entry("settings", "/settings"),
  notifications: entry("notifications", "/notifications"),
};

export type NavigationKey = keyof typeof workspaceNavigationRegistry;

function entry(labelKey: TextKey, path: string) {
  return { labelKey, label: () => translate(labelKey), link: `app://workspace${path}` };
}
