/*
 * Sorts skills by where they come from: it builds the tabs a user can pick and finds the tab for a
 * given source string. Old built-in ids are mapped to the current one before the lookup. A source
 * that has no tab gets an entry made up for it, so the lookup always returns something to show.
 */
import { BUILT_IN_SOURCE, PERSONAL_SOURCE } from "@korvane/protocol";
import { uniqBy } from "es-toolkit";
import { toTitleCase } from "#shared/toTitleCase.ts";
import type { Translate } from "../../../i18n/i18n.ts";
import type { EnterpriseAppScope } from "../../../shell/access/AccessContext.ts";

export interface SkillSourceTab {
  id: string;
  label: string;
  iconUrl: string | null;
  kind: "all" | "personal" | "official" | "plugin" | "unknown";
}

export const ALL_SOURCES = "all";
const LEGACY_BUILT_IN_SOURCES = ["quorell", "korvane"];

/**
 * The match is exact and minds case: "quorell" becomes the built-in source, "Quorell" stays as it
 * is.
 */
export function normalizeSkillSource(source: string): string {
  return LEGACY_BUILT_IN_SOURCES.includes(source) ? BUILT_IN_SOURCE : source;
}

/** "AMAZON_VC" reads "Amazon Vc", and "plugin:lark" reads "Plugin Lark". */
export function formatSkillSourceLabel(source: string): string {
  return toTitleCase(source.toLowerCase());
}

export function buildSkillSourceTabs(
  t: Translate<"skills">,
  applications: Pick<EnterpriseAppScope, "appCode" | "appName" | "appIcon">[] = [],
): SkillSourceTab[] {
  const tabs: SkillSourceTab[] = [
    { id: ALL_SOURCES, label: t("all"), iconUrl: null, kind: "all" },
    { id: PERSONAL_SOURCE, label: t("personal"), iconUrl: null, kind: "personal" },
    { id: BUILT_IN_SOURCE, label: t("korvane"), iconUrl: null, kind: "official" },
  ];
  for (const { appCode: id, appName, appIcon } of applications) {
    tabs.push({ id, label: appName ?? formatSkillSourceLabel(id), iconUrl: appIcon ?? null, kind: "official" });
  }
  // The first entry with an id wins, so an application whose code equals a fixed id, or repeats an
  // earlier one, adds no second tab.
  return uniqBy(tabs, ({ id }) => id);
}

export function resolveSkillSource(source: string, tabs: SkillSourceTab[]): SkillSourceTab {
  const id = normalizeSkillSource(source);
  // This kind counts only when no tab matches.
  const kind = id.startsWith("plugin:") ? "plugin" : "unknown";
  return tabs.find((tab) => tab.id === id) ?? { id, label: formatSkillSourceLabel(id), iconUrl: null, kind };
}
