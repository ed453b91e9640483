/*
 * Runs the skill check for a mounted tab and exposes its state with a way to run it again. A new
 * run aborts the one before it, so one run at a time can set the state.
 */
import { useEffect, useRef, useState } from "react";
import type { ApplicationSkill } from "../service/applicationRecords.ts";
import { bringSkillsUpToDate, type SkillsSyncState } from "./bringSkillsUpToDate.ts";

/** Checks the skills when the tab is first shown, whenever they change, and at `retry`. */
export function useSkillsSync(appCode: string, skills: readonly ApplicationSkill[], isLive: boolean) {
  const [state, setState] = useState<SkillsSyncState>("idle");
  const running = useRef<AbortController>(null);
  // Sorted text, so a new array with the same skills, or another order of them, starts no new
  // check.
  const versions = JSON.stringify(skills.map(({ skillCode, sha256 }) => `${skillCode}:${sha256}`).sort());

  function check(trigger: "hash_mismatch" | "manual_retry"): void {
    running.current?.abort();
    running.current = new AbortController();
    const { signal } = running.current;
    // Bound to the signal of its own run: the "failed" that an abort leads to is dropped here and
    // can't overwrite the state of the next run.
    const show = (next: SkillsSyncState) => signal.aborted || setState(next);
    void bringSkillsUpToDate({ appCode, skills, trigger, signal, onProgress: show })
      .catch(() => "failed" as const)
      .then(show);
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: the versions stand for the skills
  useEffect(() => {
    if (!isLive) return;
    check("hash_mismatch");
    return () => running.current?.abort();
  }, [isLive, appCode, versions]);

  return { state, retry: () => check("manual_retry") };
}
