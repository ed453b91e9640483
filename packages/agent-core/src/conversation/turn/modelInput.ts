import { startOf, textOf } from "../../ground/model/messageText.ts";
import type { ModelInput } from "../../ground/model/TurnModel.ts";
import type { CompanyStore } from "../../ground/store/CompanyStore.ts";
import type { Turn } from "../../ground/store/Turn.ts";
import { requestedSkillsOf } from "../requests/userMessages.ts";
import { toolsFor } from "../tools/Tool.ts";
import type { Run } from "./Run.ts";

/** A turn in a long session costs no more than one in a short session. */
const REMEMBERED_TURNS = 40;
const SUMMARY_LENGTH = 4_000;
/** "And last month?" is about what was asked before it. */
const REQUESTS_FOR_RECALL = 3;

export function modelInputOf(run: Run, attempt = 1): ModelInput {
  const { turn } = run;
  const { store, tools, skills, memories } = run.services;
  const session = store.sessions.require(turn.sessionId);
  const { turns, summary } = rememberedOf(store, turn);
  const messages = store.messages.ofTurns(turns);
  const requests = messages.filter(({ role }) => role === "user").reverse();
  run.modelSkills ??= skills.forModel(requests[0] ? requestedSkillsOf(requests[0]) : []);
  const { uiLocale, instructions, language, style, recallEnabled } = store.preferences.read();
  return {
    turnId: turn.id,
    messages,
    summary,
    tools: toolsFor(tools, session, turn).map(({ name, description, parameters }) => ({
      name,
      description,
      parameters,
    })),
    mode: turn.mode,
    modelRef: turn.modelRef,
    requestKind: turn.requestKind,
    attempt,
    ...run.modelSkills,
    plan: turn.plan,
    project: session.project,
    storeId: session.storeId,
    outputFolder: store.folder.ofSession(session.id),
    locale: uiLocale,
    personalization: { instructions, language, style },
    echoes: Object.fromEntries(
      store.callEchoes.ofSession(session.id).map(({ toolCallId, echo }) => [toolCallId, echo]),
    ),
    memories: recallEnabled ? memories.recall(requests.slice(0, REQUESTS_FOR_RECALL).map(textOf)) : [],
  };
}

/** From now on the model gets only the start of each earlier message. The user's thread stays whole. */
export function compactSession(store: CompanyStore, turn: Turn): void {
  const { turns, summary } = rememberedOf(store, turn);
  const [firstKept = turn] = store.turns.logicalTurnOf(turn);
  const lines = store.messages
    .ofTurns(turns.filter(({ position }) => position < firstKept.position))
    .map((message) => `${message.role}: ${startOf(textOf(message), 200)}`);
  store.saveCompaction(turn.sessionId, {
    firstKeptTurnPosition: firstKept.position,
    summary: [summary ?? "", ...lines].join("\n").trim().slice(-SUMMARY_LENGTH),
  });
}

function rememberedOf(store: CompanyStore, { sessionId }: Turn) {
  const { firstKeptTurnPosition = 0, summary = null } = store.compactionOf(sessionId) ?? {};
  const turns = store.turns.lastOf(sessionId, REMEMBERED_TURNS);
  return { turns: turns.filter(({ position }) => position >= firstKeptTurnPosition), summary };
}
