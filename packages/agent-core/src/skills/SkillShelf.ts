/*
 * Lists skills by reading the folders anew on each call; nothing is cached, so a change on disk
 * shows in the next one. Both `list` and `instructionsOf` start from `#all`, which joins the
 * runtime's skills, if there is a runtime root, with the company's personal ones.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { CheckedControlParams, SkillRecord } from "@korvane/protocol";

/** The skills on disk: a folder for each source, in it a folder for each skill, in that a SKILL.md. */
export class SkillShelf {
  constructor(
    private readonly runtimeRoot: string | undefined,
    private readonly companyFolder: string,
  ) {}

  list({ scope, query = "", queryMode }: CheckedControlParams<"skill", "list">): SkillRecord[] {
    return this.#all().filter(({ source, name, description }) => {
      const searched = queryMode === "full" ? `${name} ${description}` : name;
      // The scopes `all` and `frontend` take in every source, while another scope must equal the
      // source. An empty query matches every skill.
      return ["all", "frontend", source].includes(scope) && searched.toLowerCase().includes(query.toLowerCase());
    });
  }

  /** Leaves out a name that it doesn't know. */
  instructionsOf(names: string[]): { name: string; text: string }[] {
    if (names.length === 0) return [];
    const skills = this.#all().filter(({ name }) => names.includes(name));
    return skills.map(({ name, skillPath }) => ({ name, text: readFileSync(skillPath, "utf8") }));
  }

  #all(): SkillRecord[] {
    return [
      ...(this.runtimeRoot ? skillsIn(join(this.runtimeRoot, "skills"), "Korvane") : []),
      ...skillsIn(join(this.companyFolder, "skills", "personal"), "personal"),
    ];
  }
}

function skillsIn(folder: string, source: string): SkillRecord[] {
  return (existsSync(folder) ? readdirSync(folder).sort() : []).flatMap((name) => {
    const skillPath = join(folder, name, "SKILL.md");
    if (!existsSync(skillPath)) return [];
    const frontMatter = /^---\r?\n(.*?)\r?\n---/s.exec(readFileSync(skillPath, "utf8"))?.[1] ?? "";
    // The closing quote must match the opening one: `description: "Makes charts"` gives Makes
    // charts. A skill without a description is still listed, with an empty one.
    const description = /^description:\s*(["']?)(.*?)\1\s*$/m.exec(frontMatter)?.[2] ?? "";
    return { name, description, source, skillPath, enabled: true };
  });
}
