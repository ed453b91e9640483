import { posix } from "node:path";
import { filePathsIn } from "./SkillFolders.ts";
import type { Skill } from "./SkillShelf.ts";
import { SKILL_DOCUMENT } from "./skillDocument.ts";

/** What lies beside a skill's SKILL.md. The detail tab lists a file of the top level under its `kind`. */
export function skillFileTree({ folder }: Skill) {
  return filePathsIn(folder)
    .filter((relativePath) => relativePath !== SKILL_DOCUMENT)
    .map((relativePath) => {
      const { dir: subdir, base: filename } = posix.parse(relativePath);
      return { relativePath, subdir, filename, kind: "files" };
    });
}
