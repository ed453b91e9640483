/*
 * Turns the skill folders under one directory into offered skills, leaving out those without the
 * skill document.
 */
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { namesIn, readSkillFiles, type SkillFiles } from "../SkillFolders.ts";
import { SKILL_DOCUMENT } from "../skillDocument.ts";
import type { OfferedSkill } from "./SkillOffer.ts";

export function shippedSkills(folder: string): OfferedSkill[] {
  return namesIn(folder)
    .filter((name) => existsSync(join(folder, name, SKILL_DOCUMENT)))
    .map((name) => builtInSkill(name, readSkillFiles(join(folder, name))));
}

export function builtInSkill(code: string, files: SkillFiles): OfferedSkill {
  const digest = createHash("sha256");
  // The path's end and the content's length are marked, so bytes that move between files change
  // the digest. The order of the files counts too.
  for (const [path, content] of Object.entries(files)) digest.update(`${path}\0${content.length}\0`).update(content);
  return { code, sha256: digest.digest("hex"), files };
}
