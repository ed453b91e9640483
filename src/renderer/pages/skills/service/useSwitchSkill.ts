import { useCallback } from "react";
import { showSkillError } from "./skillActions.ts";
import { useSetSkillEnabled } from "./skillQueries.ts";

export type SwitchSkill = (skill: { name: string; controlSource: string }, enabled: boolean) => void;

/** Always the same function. It tells the user of a failure. */
export function useSwitchSkill(): SwitchSkill {
  const { mutateAsync } = useSetSkillEnabled();
  return useCallback(
    ({ name, controlSource: source }, enabled) => mutateAsync({ name, source, enabled }).catch(showSkillError),
    [mutateAsync],
  );
}
