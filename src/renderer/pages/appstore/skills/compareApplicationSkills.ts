import type { SkillRecord } from "@korvane/protocol";
import type { ApplicationSkill } from "../service/applicationRecords.ts";

/** "invalid" is an application that names a skill twice: no sync can help there. */
export type SkillsMatchState = "matched" | "mismatched" | "invalid";

/** Whether the agent has exactly the application's skills, in these versions. */
export function compareApplicationSkills(
  appCode: string,
  offered: readonly ApplicationSkill[],
  agentSkills: readonly SkillRecord[],
): SkillsMatchState {
  const wanted = new Map(offered.map(({ skillCode, sha256 }) => [skillCode, sha256]));
  if (wanted.size < offered.length) return "invalid";
  const held = new Map(
    agentSkills.flatMap(({ source, skillCode, sha256 }) =>
      source === appCode && skillCode ? [[skillCode, sha256] as const] : [],
    ),
  );
  const isSame = held.size === wanted.size && [...wanted].every(([code, sha256]) => held.get(code) === sha256);
  return isSame ? "matched" : "mismatched";
}
