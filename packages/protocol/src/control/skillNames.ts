export const PERSONAL_SOURCE = "personal";
export const BUILT_IN_SOURCE = "Korvane";
export const SKILL_NAME_MAX_LENGTH = 64;

export type SkillNameFault = "empty" | "characters" | "length";

/** Why this can't be a skill's name, and so a folder's. Undefined when it can. */
export function skillNameFault(name: string): SkillNameFault | undefined {
  if (name === "") return "empty";
  if (name === "." || name === ".." || /[\p{Cc}\s/\\:*?"<>|]/u.test(name)) return "characters";
  return name.length > SKILL_NAME_MAX_LENGTH ? "length" : undefined;
}
