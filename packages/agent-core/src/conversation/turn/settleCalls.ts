import { type ActionApprovalPart, AgentUiLocale, type ToolCallPart, type WaitingCard } from "@korvane/protocol";
import { dropWhile, isEqual } from "es-toolkit";
import { wordingFor } from "../../ground/model/wording.ts";
import type { ActionExecution, TargetOutcome } from "../../ground/store/ActionExecution.ts";
import type { Turn } from "../../ground/store/Turn.ts";
import { noteOutsideText } from "../tools/leave.ts";
import { PastWork } from "../tools/PastWork.ts";
import { leaveIn } from "../tools/pastCalls.ts";
import {
  type Operation,
  type Origin,
  type PreparedCall,
  type ToolWork,
  toolsFor,
  type WorkResult,
} from "../tools/Tool.ts";
import { failedOutput, NOTES } from "../tools/ToolOutput.ts";
import { Run, type RunChild } from "./Run.ts";
import { recordArtifacts } from "./recordArtifacts.ts";
import type { UserNeeded } from "./waitings.ts";

/** Runs the open calls that can run. Returns what the rest need of the user: approvals first, then one question. */
export async function settleCalls(run: Run, runChild: RunChild): Promise<UserNeeded | undefined> {
  cancelBehindQuestion(run);
  const calls = run.transcript.openCalls();
  const { newId } = run.services.surroundings;
  const toApprove: { call: ToolCallPart; operation: Operation }[] = [];
  const refused: Operation[] = [];
  const alongside: Promise<void>[] = [];
  let question: UserNeeded | undefined;
  for (const call of calls) {
    const prepared = prepareCall(run, call, runChild);
    const approval = approvalsOf(run, call).findLast(
      (it) =>
        isStillMeant(it, prepared) ||
        AgentUiLocale.options.some((locale) => isStillMeant(it, prepareIn(locale, run, call, runChild))),
    );
    if ("cards" in prepared) question ??= { kind: "clarification", call, ...prepared };
    else if (prepared.operation && !approval && !prepared.operation.isAllowed) {
      const { operation } = prepared;
      if (refused.some(({ yeses }) => areFor(operation, yeses.slice(0, 1)))) reject(run, call);
      else if (!toApprove.some((it) => areFor(operation, it.operation.yeses))) toApprove.push({ call, operation });
    } else if (toApprove.length > 0) {
      // It keeps its place: a look at a page must not come before the click that waits for approval.
    } else if (prepared.runsAlongside) {
      const running = carryOut(run, call, prepared, approval);
      // Awaited below. Until then its failure must not count as one that nobody handles.
      running.catch(() => {});
      alongside.push(running);
    } else {
      if (approval?.authorizationStatus === "rejected" && prepared.operation) refused.push(prepared.operation);
      await carryOut(run, call, prepared, approval);
    }
  }
  await Promise.all(alongside);
  // Sub-agents may have changed what a command would run. Otherwise it was prepared just now.
  for (const asked of alongside.length > 0 ? toApprove : [])
    asked.operation = operationNow(run, asked.call, runChild) ?? asked.operation;
  const [first, ...others] = toApprove;
  if (first?.operation.asOfNow) {
    const shown = await first.operation.asOfNow().catch(failedOutput);
    if ("ok" in shown) {
      run.transcript.endCall(first.call, "failed", shown);
      // Its answer holds no more.
      for (const approval of approvalsOf(run, first.call))
        run.transcript.changeApproval(approval, { toolExecutionStatus: "failed" });
      return settleCalls(run, runChild);
    }
    if (shown.isAllowed) {
      await carryOut(run, first.call, prepareCall(run, first.call, runChild) as ToolWork);
      return settleCalls(run, runChild);
    }
    first.operation = shown;
  }
  // What fails there may depend on what the first does.
  for (const asked of others)
    asked.operation = (await asked.operation.asOfNow?.().catch(() => undefined)) ?? asked.operation;
  if (first) return { kind: "approval", calls: toApprove.filter(({ operation }) => !operation.isAllowed) };
  const cards = questionsOfChildren(run, runChild);
  // A sub-agent may ask again, and the pages show no question that has been answered.
  if (cards.length > 0) return { kind: "child-approval", waitingId: `child-action:${newId()}`, cards };
  if (!question && calls.length > 0) run.enterPhase("toolResultReady");
  return question;
}

const approvalsOf = ({ transcript }: Run, call: ToolCallPart) =>
  transcript.partsOf("action-approval").filter(({ toolCallId }) => toolCallId === call.toolCallId);

/** The model wrote that without knowing the answer, also when the question turns out to be none that can be shown. */
function cancelBehindQuestion({ transcript }: Run): void {
  const isOther = ({ toolName }: ToolCallPart) => toolName !== "request_user_waiting";
  for (const call of dropWhile(transcript.openCalls(), isOther).filter(isOther)) {
    const data = { toolExecutionStatus: "cancelled" };
    transcript.endCall(call, "cancelled", { ok: false, data, note: NOTES.behindQuestion });
  }
}

/** Whether one of them, said to another operation, would allow this one. Then it is asked about later, if at all. */
const areFor = ({ places, yeses: [own] }: Operation, yeses: Operation["yeses"]) =>
  yeses.some(({ leave }) => leave && leave.act === own?.leave?.act && places.includes(leave.where));

/** Only the main session can ask, so it does for its sub-agents. */
function questionsOfChildren(run: Run, runChild: RunChild): WaitingCard[] {
  const { store, session, transcript } = run;
  const open = transcript.openCalls().map(({ toolCallId }) => toolCallId);
  const children = store.sessions
    .childrenOf(session.id)
    .filter(({ parent }) => open.includes(parent?.toolCallId ?? ""));
  const cards = children.flatMap(({ id }) => {
    const turn = store.turns.latestOf(id);
    return turn?.waiting ? cardsAsOfNow(run, turn, turn.waiting.cards, runChild) : [];
  });
  return cards.map((card, index) => ({ ...card, index, totalCount: cards.length }));
}

/** Since a sub-agent stopped for its question, others may have changed what its command would run. Now all are at rest. */
function cardsAsOfNow(parent: Run, turn: Turn, cards: WaitingCard[], runChild: RunChild): WaitingCard[] {
  const run = new Run(parent.services, turn);
  run.parent = parent;
  return cards.map((card) => {
    const approval = run.transcript.partsOf("action-approval").find(({ cardId }) => cardId === card.id);
    const call = run.transcript.openCalls().find(({ toolCallId }) => toolCallId === approval?.toolCallId);
    const operation = call && operationNow(run, call, runChild);
    // What only a look at a page or a file tells was found when the sub-agent asked.
    return operation && !operation.asOfNow ? { ...card, content: operation.targets } : card;
  });
}

function operationNow(run: Run, call: ToolCallPart, runChild: RunChild): Operation | undefined {
  const prepared = prepareCall(run, call, runChild);
  return "operation" in prepared ? prepared.operation : undefined;
}

/**
 * Whether a call would still do what was allowed: while the card waited, a server may have got another address. What
 * only a look at a page or a file can tell, the tool itself checks again.
 */
function isStillMeant(approval: ActionApprovalPart, prepared: PreparedCall): boolean {
  const { operation } = "cards" in prepared ? {} : prepared;
  if (approval.authorizationStatus !== "allowed" || !operation || operation.isAllowed) return true;
  const isLookedAt = operation.asOfNow !== undefined;
  return leaveIn(approval) !== undefined && (isLookedAt || isEqual(operation.targets, approval.preview.content));
}

/** As it would be shown in that language. The user may have changed it since they were asked. */
function prepareIn(locale: AgentUiLocale, run: Run, call: ToolCallPart, runChild: RunChild): PreparedCall {
  const { say } = run;
  run.say = wordingFor(locale);
  try {
    return prepareCall(run, call, runChild);
  } finally {
    run.say = say;
  }
}

/** A call that can't be made fails like any other, so that the model hears of it. */
export function prepareCall(run: Run, { toolName, toolCallId, input }: ToolCallPart, runChild: RunChild): PreparedCall {
  const { session, turn, store, services } = run;
  try {
    const tool = toolsFor(services.tools, session, turn).find(({ name }) => name === toolName);
    if (!tool) throw new Error(run.say("turn.toolUnavailable", { toolName }));
    if (input === null) throw new Error(run.say("turn.argumentsInvalid"));
    const outputFolder = store.folder.ofWork(session);
    return tool.prepare(input, {
      run,
      toolCallId,
      outputFolder,
      workspace: session.projectPath ?? outputFolder,
      past: new PastWork(store, session, {
        messagesOf(turns, id) {
          // A run keeps what it has read: a session may be long, and each call asks.
          const main = run.parent ?? run;
          const reader = [main, ...main.children].findLast((it) => it.turn.sessionId === id);
          return reader?.messagesOf(turns) ?? main.messagesOfOthers(turns);
        },
        findsAddresses: ({ toolName, ok, data }) => ok && originOf(toolName, data, run) === "found",
      }),
      runChild: (task) => runChild(run, task),
    });
  } catch (error) {
    return { work: async () => ({ ...failedOutput(error), isOurs: true }) };
  }
}

function originOf(toolName: string, data: unknown, run: Run): Origin {
  const { resultOrigin = "mixed" } = run.services.tools.find(({ name }) => name === toolName) ?? {};
  return typeof resultOrigin === "function" ? resultOrigin(Object(data), run) : resultOrigin;
}

async function carryOut(run: Run, call: ToolCallPart, { operation, work }: ToolWork, approval?: ActionApprovalPart) {
  const executionId = `execution_${call.toolCallId}`;
  const note = (
    executionStatus: ActionExecution["executionStatus"],
    failureReason: string | null = null,
    outcomes: TargetOutcome[] = [],
  ) => {
    if (!operation) return;
    run.store.executions.save(run.turn, executionId, {
      executionId,
      actionName: operation.title,
      authorizationStatus: executionStatus ? "allowed" : "rejected",
      executionStatus,
      failureReason,
      targets: operation.targets.map((target, place) => ({ ...target, ...outcomes[place] })),
    });
  };

  if (approval && approval.authorizationStatus !== "allowed") {
    note(null, run.say("turn.rejected"));
    reject(run, call);
  } else {
    note("processing");
    run.store.begunCalls.save(run.turn, call.toolCallId, { toolCallId: call.toolCallId });
    const { files = [], shownAs, targetOutcomes, isWaiting, ...output }: WorkResult = await work().catch(failedOutput);
    if (isWaiting) return;
    if (!output.isOurs && originOf(call.toolName, output.data, run) !== "ours") noteOutsideText(run);
    note(statusOf(output.ok, targetOutcomes), output.errorText, targetOutcomes);
    const artifacts = recordArtifacts(run, files);
    run.transcript.endCall(call, output.ok ? "succeeded" : "failed", output, { artifacts, shownAs });
  }
  if (approval) {
    const detailRef = { sessionId: run.turn.sessionId, turnId: run.turn.id, executionId };
    run.transcript.changeApproval(approval, { executionId, detailRef, toolExecutionStatus: call.status });
  }
}

function statusOf(ok: boolean, outcomes: TargetOutcome[] = []): ActionExecution["executionStatus"] {
  const statuses = new Set(outcomes.map(({ executionStatus }) => executionStatus));
  if (statuses.size > 1) return "partial_completed";
  return ok && !statuses.has("failed") ? "completed" : "failed";
}

function reject(run: Run, call: ToolCallPart): void {
  const data = { toolExecutionStatus: "cancelled", authorizationStatus: "rejected" };
  run.transcript.endCall(call, "cancelled", { ok: false, data, note: NOTES.rejected });
}
