/** In the order of the navigation. */
export const SETTINGS_SECTIONS = ["general", "usage", "personalization", "data-transfer", "notifications"] as const;
/**
 * Derived from the list, so a name added there extends the type.
 */
export type SettingsSection = (typeof SETTINGS_SECTIONS)[number];

/**
 * An unknown, null or missing name gives "general".
 */
export function normalizeSettingsSection(section: string | null | undefined): SettingsSection {
  return SETTINGS_SECTIONS.find((known) => known === section) ?? "general";
}
