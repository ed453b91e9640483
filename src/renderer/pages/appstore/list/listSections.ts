import { uniq } from "es-toolkit";
import { matchesText } from "../matchesText.ts";
import type { EnterpriseApplication } from "../service/applicationRecords.ts";

export interface AppSection {
  id: string;
  /** Null for the member's own applications, which come first and without a heading. */
  category: string | null;
  applications: EnterpriseApplication[];
}

/** Written exactly like this. */
const EXCLUDED_APP_CODES = ["slack", "jungle_scout"];

/** Only names are searched. */
export function findApplications(applications: readonly EnterpriseApplication[], searchText: string) {
  return applications.filter(
    ({ appCode, appName }) => !EXCLUDED_APP_CODES.includes(appCode) && matchesText(searchText, appName),
  );
}

/** What the member may use comes twice: as their own, and in its category. */
export function listSections(applications: readonly EnterpriseApplication[]): AppSection[] {
  const mine = applications.filter(({ userAppStatus }) => userAppStatus === "authorized");
  const categories = uniq(applications.map(({ bizCategory }) => bizCategory));
  return [
    ...(mine.length > 0 ? [{ id: "mine", category: null, applications: mine }] : []),
    ...categories.map((category, index) => ({
      id: `category-${index}`,
      category,
      applications: applications.filter(({ bizCategory }) => bizCategory === category),
    })),
  ];
}
