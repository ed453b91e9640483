import { SKILL_NAME_MAX_LENGTH, skillNameFault } from "@korvane/protocol";
import type { Wording } from "../../ground/model/wording.ts";

/** What is wrong with the name, in words. Undefined when nothing is. */
export function skillNameProblem(name: string, say: Wording): string | undefined {
  const fault = skillNameFault(name);
  const problems = {
    empty: say("Skill name cannot be empty.", "技能名称不能为空。"),
    characters: say(
      'Skill name cannot contain whitespace, path separators (/ \\), or the characters : * ? " < > |, and cannot be "." or "..".',
      '技能名称不能包含空白字符、路径分隔符（/ \\）或字符 : * ? " < > |，也不能是“.”或“..”。',
    ),
    length: say(
      `Skill name must be no more than ${SKILL_NAME_MAX_LENGTH} characters.`,
      `技能名称不能超过 ${SKILL_NAME_MAX_LENGTH} 个字符。`,
    ),
  };
  return fault && problems[fault];
}
