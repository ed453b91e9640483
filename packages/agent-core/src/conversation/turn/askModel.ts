import { isPlainObject, parseProposedPlan } from "@korvane/protocol";
import { difference, intersection, isEqual, takeRightWhile, uniqWith } from "es-toolkit";
import { parsed } from "../../ground/model/gateway/parsed.ts";
import { textOf } from "../../ground/model/messageText.ts";
import { type ModelChunk, ModelError } from "../../ground/model/TurnModel.ts";
import type { Tool } from "../tools/Tool.ts";
import { makeRoom } from "./makeRoom.ts";
import { modelInputOf, rememberedOf } from "./modelInput.ts";
import { PieceJoiner } from "./PieceJoiner.ts";
import type { Run } from "./Run.ts";
import { hasRetryButton, waitToAskAgain } from "./waitToAskAgain.ts";

type CallChunk = Extract<ModelChunk, { kind: "tool" }>;

/** Streams one answer of the model into the transcript. Its tool calls are left open. */
export async function askModel(run: Run): Promise<void> {
  try {
    await askUntilAnswered(run);
  } finally {
    run.services.modelQueue.leave(run);
  }
}

async function askUntilAnswered(run: Run): Promise<void> {
  const { model, modelQueue } = run.services;
  let hasCompacted = false;
  let hasBrokenOff = false;
  await makeRoom(run);
  for (let attempt = 1; ; attempt++) {
    let hasSpoken = false;
    const takeBack = run.transcript.mark();
    const sayAnew = () => {
      takeBack();
      // Whoever looks on reads the session again.
      run.stream.beginEpoch(run.services.surroundings.newId());
    };
    const pieces = new PieceJoiner((chunk) => write(run, chunk), run.signal);
    try {
      const request = () => model.respond(modelInputOf(run, attempt), run.signal);
      for await (const chunk of modelQueue.ask(run, request)) {
        if (run.signal.aborted) trackDropped(run, chunk);
        run.signal.throwIfAborted();
        run.keepCompaction();
        run.keepLeftOut();
        if (chunk.kind !== "reasoning") hasSpoken = true;
        else if (chunk.takesBack) {
          pieces.flush();
          sayAnew();
          hasSpoken = false;
        }
        pieces.add(chunk);
      }
      pieces.flush();
      // A plan that the model has marked ends with its answer at the latest.
      const isPlanOpen =
        run.turn.mode === "plan" && parseProposedPlan(textOf(run.transcript.answer()), false).generating;
      if (isPlanOpen) run.transcript.addText("\n</proposed_plan>", true);
      return run.transcript.endProse();
    } catch (error) {
      pieces.flush();
      if (!(error instanceof ModelError)) throw error;
      const needsRoom = error.code === "CONTEXT_OVERFLOW" && !hasCompacted;
      if (hasSpoken) {
        // A person has read that text and can press Retry. Where nobody sits, it is worth one more answer, and so is one
        // that ends in a call written as text: models copy that from then on.
        const isGivenAnew = !hasRetryButton(run) || error.code === "MODEL_ANSWER_UNREADABLE";
        const isWorthAnother = needsRoom || (isGivenAnew && !hasBrokenOff && error.retryable);
        if (!isWorthAnother || run.transcript.openCalls().length > 0) throw error;
        hasBrokenOff = true;
        sayAnew();
      }
      run.transcript.endProse();
      if (error.isFiltered && leaveOutRefused(run)) continue;
      if (needsRoom) {
        hasCompacted = true;
        await makeRoom(run, true);
      } else {
        await waitToAskAgain(run, error, attempt);
      }
    }
  }
}

/**
 * Else no request of that chat might be taken any more. The service has taken all that the model has answered, so it can
 * only refuse what came after that: the last results, turns that were refused before, or one more that nobody has answered.
 * False when nothing is left to try.
 */
function leaveOutRefused(run: Run): boolean {
  const { position, modelRef } = run.turn;
  const earlier = rememberedOf(run).turns.filter((it) => it.position < position && it.endRefusedBy !== modelRef);
  const refused = earlier.filter((it) => it.endRefusedBy || it.error?.code === "MODEL_REQUEST_REFUSED");
  const unanswered = takeRightWhile(earlier, ({ status }) => status !== "completed");
  const others = difference(unanswered, refused);
  const withOne = others.map((turn) => [...refused, turn]);
  const ends = [intersection(unanswered, refused), refused, ...withOne, [...refused, ...others]];
  const steps = [run.transcript.newestFindings(), ...ends.map((turns) => turns.map(({ id }) => id))];
  const worthIt = uniqWith(steps, isEqual).filter(({ length }) => length > 0);
  const next = worthIt[worthIt.findIndex((step) => isEqual(step, run.leftOutOnTrial)) + 1];
  run.leftOutOnTrial = next ?? [];
  return next !== undefined;
}

function write(run: Run, chunk: ModelChunk): void {
  if (chunk.kind === "reasoning") {
    run.enterPhase("reasoning");
    run.transcript.addReasoning(chunk.delta);
  } else if (chunk.kind === "text") {
    run.enterPhase("responding");
    // A plan is an answer also when calls follow it: the pages fold the work away.
    const isPlan = run.turn.mode === "plan" && chunk.delta.includes("<proposed_plan>");
    run.transcript.addText(chunk.delta, chunk.final || isPlan);
  } else {
    run.enterPhase("toolCalling");
    const { tools, surroundings } = run.services;
    const { name, args: given } = calledTool(chunk, tools);
    const toolCallId = `call_${surroundings.newId()}`;
    const args = given && (tools.find((tool) => tool.name === name)?.sealSecrets?.(given) ?? given);
    if (chunk.echo) {
      run.store.callEchoes.save(run.turn, toolCallId, { toolCallId, echo: chunk.echo });
      run.echoes()[toolCallId] = chunk.echo;
    }
    run.transcript.beginCall(toolCallId, name, args);
  }
}

/** A rare tool of ours is called through another. Its secrets, questions and lines are its own all the same. */
function calledTool({ name, args }: CallChunk, tools: Tool[]): Pick<CallChunk, "name" | "args"> {
  if (name !== "tool_action" || !args) return { name: name.trim() || "unnamed", args };
  const { arguments: given = {} } = args;
  // Some models write them as JSON text. The pages know which of them are secrets only by their names.
  const read = typeof given === "string" ? parsed(given || "{}") : given;
  const rare = tools.find((tool) => tool.isRare && tool.name === args.toolName);
  // What can't be read isn't kept: it may hold a secret.
  if (!isPlainObject(read)) return { name: rare?.name ?? name, args: null };
  return rare ? { name: rare.name, args: read } : { name, args: { ...args, arguments: read } };
}

function trackDropped({ services: { main, life }, turn }: Run, chunk: ModelChunk): void {
  // The main process would count it for whoever is signed in by now.
  if (life.aborted) return;
  main.track("chat_late_runtime_event_discarded", {
    session_id: turn.sessionId,
    turn_id: turn.id,
    request_id: turn.requestId,
    runtime_event_type: chunk.kind,
    discard_reason: "turn_cancelled",
  });
}
