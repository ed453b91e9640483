import type { ChatMessage } from "@korvane/protocol";
import { groupBy, uniq } from "es-toolkit";
import { textOf } from "../../ground/model/messageText.ts";
import type { ModelInput } from "../../ground/model/TurnModel.ts";
import { mainIdOf } from "../../ground/store/Session.ts";
import type { Turn } from "../../ground/store/Turn.ts";
import { toolsFor } from "../tools/Tool.ts";
import type { Run } from "./Run.ts";
import { withoutEnd } from "./withoutEnd.ts";

/** "And last month?" is about what was asked before it. */
const REQUESTS_FOR_RECALL = 3;

export function modelInputOf(run: Run, attempt = 1): ModelInput {
  const { turn } = run;
  const { store, tools, memories } = run.services;
  const session = store.sessions.require(turn.sessionId);
  const { turns, summary } = rememberedOf(run);
  const messages = readableOf(run, turns);
  const requests = messages.filter(({ role }) => role === "user").reverse();
  const { uiLocale, instructions, language, style, recallEnabled } = store.preferences.read();
  run.memories ??= recallEnabled ? memories.recall(requests.slice(0, REQUESTS_FOR_RECALL).map(textOf)) : [];
  return {
    turnId: turn.id,
    messages,
    summary: summary && [summary, ...attachedIn(run)].join("\n"),
    tools: toolsFor(tools, session, turn).flatMap(({ name, description, parameters, isRare }) =>
      isRare ? [] : { name, description, parameters },
    ),
    mode: turn.mode,
    modelRef: turn.modelRef,
    requestKind: turn.requestKind,
    isLastAnswer: run.roundsLeft === 1,
    isTaskRun: turn.taskId !== null && !run.isAttended,
    attempt,
    ...run.modelSkills,
    plan: turn.plan,
    project: session.project,
    projectPath: session.projectPath,
    storeId: session.storeId,
    outputFolder: store.folder.ofWork(session),
    chatFolder: session.parent && store.folder.ofSession(mainIdOf(session)),
    locale: uiLocale,
    personalization: { instructions, language, style },
    echoes: run.echoes(),
    memories: run.memories,
  };
}

/** A summary may name a file without its path. */
function attachedIn({ services: { store }, turn }: Run): string[] {
  const paths = store.inputFiles.ofSession(turn.sessionId).flatMap(({ filePath }) => filePath ?? []);
  return uniq(paths).map((path) => `[Attached: ${JSON.stringify(path)}]`);
}

/** The turns' messages without what the model's service refuses. A request knows how the turn before it has ended. */
export function readableOf(run: Run, turns: Turn[]): ChatMessage[] {
  const messages = groupBy(run.messagesOf(turns), ({ turnId }) => turnId ?? "");
  const [first] = turns;
  const [before] = first ? run.services.store.turns.lastOf(first.sessionId, 1, first.position) : [];
  return turns.flatMap(({ id, endRefusedBy }, place) => {
    const own = messages[id] ?? [];
    const isRefused = endRefusedBy === run.turn.modelRef || run.leftOutOnTrial.includes(id);
    const previous_status = (turns[place - 1] ?? before)?.status;
    return (isRefused ? withoutEnd(own) : own).map((message) =>
      message.role === "user" ? { ...message, metadata: { ...message.metadata, previous_status } } : message,
    );
  });
}

/** The session's turns that the model gets whole, and what stands for those before them. */
export function rememberedOf({ services: { store }, turn: { sessionId }, compactionOnTrial }: Run) {
  const { firstKeptTurnPosition = 0, summary = null } = compactionOnTrial ?? store.compactionOf(sessionId) ?? {};
  return { turns: store.turns.since(sessionId, firstKeptTurnPosition), summary };
}
