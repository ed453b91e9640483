import type { Wording } from "../../ground/model/wording.ts";

export const SKILL_NAME_MAX_LENGTH = 64;

/** Why this can't be a skill's name, and so a folder's. Undefined when it can. */
export function skillNameProblem(name: string, say: Wording): string | undefined {
  if (name === "") return say("Skill name cannot be empty.", "技能名称不能为空。");
  if (name === "." || name === ".." || /[\p{Cc}\s/\\:*?"<>|]/u.test(name)) {
    return say(
      'Skill name cannot contain whitespace, path separators (/ \\), or the characters : * ? " < > |, and cannot be "." or "..".',
      '技能名称不能包含空白字符、路径分隔符（/ \\）或字符 : * ? " < > |，也不能是“.”或“..”。',
    );
  }
  if (name.length > SKILL_NAME_MAX_LENGTH) {
    return say(
      `Skill name must be no more than ${SKILL_NAME_MAX_LENGTH} characters.`,
      `技能名称不能超过 ${SKILL_NAME_MAX_LENGTH} 个字符。`,
    );
  }
  return undefined;
}
