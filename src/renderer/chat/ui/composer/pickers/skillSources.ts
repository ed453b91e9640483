export interface ComposerSkill {
  id: string;
  name: string;
  slug: string;
  description?: string;
  source?: string;
  /** Heads the skill's group in place of its source's name. */
  sourceLabel?: string;
  enabled?: boolean;
}

const BUILTIN_SKILL_SOURCES = ["builtin", "korvane", "quorell"];
const FIRST_SOURCES = ["builtin", "personal"];

export function skillSourceKey(source = ""): string {
  const key = source.trim();
  if (key === "" || BUILTIN_SKILL_SOURCES.includes(key.toLowerCase())) return "builtin";
  return key.toLowerCase() === "personal" ? "personal" : key;
}

/** Built-in skills, then personal ones, then the other sources by name. Within a source the order stays. */
export function sortSkillsBySource<Skill extends ComposerSkill>(skills: readonly Skill[]): Skill[] {
  const { compare } = new Intl.Collator(undefined, { sensitivity: "base", numeric: true });
  const rank = (key: string) => (FIRST_SOURCES.includes(key) ? FIRST_SOURCES.indexOf(key) : FIRST_SOURCES.length);
  return skills.toSorted((a, b) => {
    const [first, second] = [skillSourceKey(a.source), skillSourceKey(b.source)];
    return rank(first) - rank(second) || compare(first, second);
  });
}

/** "plugin:crm_tools" reads "Crm Tools". */
export function titleCaseSkillSource(key: string): string {
  const words = key.replace(/^plugin:/i, "").match(/[^-_:]+/g) ?? [];
  return words.map((word) => word.charAt(0).toUpperCase() + word.slice(1).toLowerCase()).join(" ");
}
