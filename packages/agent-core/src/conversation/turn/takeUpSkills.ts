import { missingSkillsOf, openRecord, z } from "@korvane/protocol";
import { isEqual, uniqBy } from "es-toolkit";
import type { ModelSkills } from "../../ground/model/TurnModel.ts";
import { pickedSkillsOf } from "../requests/userMessages.ts";
import { rememberedOf } from "./modelInput.ts";
import type { Run } from "./Run.ts";
import { resultsOf } from "./resultsOf.ts";

const LoadedSkill = openRecord({ name: z.string(), folder: z.string(), content: z.string() });

/**
 * Reads the skills that hold in the run's session. Whenever others are missing than before, the message says so ahead of
 * any work; one that is there again is followed again. A sub-agent follows what its parent does.
 */
export function takeUpSkills(run: Run): ModelSkills {
  if (run.parent) return run.parent.modelSkills;
  const { services, store, transcript, stream, turn } = run;
  const sent = transcript.messages.find(({ messageId }) => messageId === turn.userMessageId);
  const before = store.messages.aboutSkills(turn.sessionId).filter(({ messageId }) => messageId !== sent?.messageId);
  const messages = run.messagesOf(rememberedOf(run).turns);
  const loaded = resultsOf({ messages }, "skill", LoadedSkill).reverse();
  const skills = services.skills.forModel(
    pickedSkillsOf([...before, ...(sent ? [sent] : [])]),
    uniqBy(loaded, ({ folder }) => folder),
  );
  const lastTold = before.findLast(({ metadata }) => metadata?.missing_skills);
  const toTell = isEqual(skills.missingSkills, missingSkillsOf(lastTold ?? {})) ? undefined : skills.missingSkills;
  const { missing_skills: told, ...metadata } = sent?.metadata ?? {};
  if (sent && !isEqual(toTell, told)) {
    sent.metadata = { ...metadata, ...(toTell && { missing_skills: toTell }) };
    store.messages.save(turn.sessionId, sent, sent.parts.length);
    // No event brings a message's metadata: whoever looks on reads the session again.
    stream.beginEpoch(services.surroundings.newId());
  }
  return skills;
}
