/** Followed by a company id. */
export const LANGUAGE_KEY_PREFIX = "korvane.language.";
/** Followed by an account id, a dot and a company id. */
export const WORKBENCH_LAYOUT_KEY_PREFIX = "korvane.workbench-layout.";

/** What a backup carries of the page's local storage, by storage key. */
export interface RendererPreferences {
  language: Record<string, "en" | "zh-CN" | "zh-Hans">;
  workbenchLayout: Record<string, object>;
}
