import { missingSkillsOf } from "@korvane/protocol";
import { differenceWith, isEqual } from "es-toolkit";
import type { ModelSkills } from "../../ground/model/TurnModel.ts";
import { pickedSkillsOf } from "../requests/userMessages.ts";
import type { Run } from "./Run.ts";

/**
 * Reads the skills that hold in the run's session. Of those that have gone missing the user is told at the message,
 * before any work; one that is there again is followed again. A sub-agent follows what its parent does.
 */
export function takeUpSkills(run: Run): ModelSkills {
  if (run.parent) return run.parent.modelSkills;
  const { services, store, transcript, stream, turn } = run;
  const sent = transcript.messages.find(({ messageId }) => messageId === turn.userMessageId);
  const before = store.messages.aboutSkills(turn.sessionId).filter(({ messageId }) => messageId !== sent?.messageId);
  const { missing, ...skills } = services.skills.forModel(pickedSkillsOf([...before, ...(sent ? [sent] : [])]));
  const toTell = differenceWith(missing, before.flatMap(missingSkillsOf), isEqual);
  if (sent && !isEqual(toTell, missingSkillsOf(sent))) {
    const { missing_skills: _told, ...metadata } = sent.metadata ?? {};
    sent.metadata = { ...metadata, ...(toTell.length > 0 && { missing_skills: toTell }) };
    store.messages.save(turn.sessionId, sent, sent.parts.length);
    // No event brings a message's metadata: whoever looks on reads the session again.
    stream.beginEpoch(services.surroundings.newId());
  }
  return skills;
}
