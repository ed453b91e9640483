import type { SkillFiles } from "../SkillFolders.ts";

export interface OfferedSkill {
  code: string;
  /** Tells one version from another, and is kept as given: the App Store compares it with its own. */
  sha256: string;
  files: SkillFiles;
}

/** What a source has for us today. */
export type SkillOffer =
  | { source: string; state: "open"; skills: OfferedSkill[] }
  /** An application that the member may not use (any more). */
  | { source: string; state: "withdrawn" }
  | { source: string; state: "unknown"; error: string };
