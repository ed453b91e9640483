/*
 * Gives each call of the waiting tool its result as the very next part. A first pass over all
 * messages collects the calls as questions and the results as replies, since a result may lie in
 * another message than its call. A second pass finds the id of each question's waiting, puts
 * locally known cards into the call and inserts a result, a stored one before a local one. Ids are
 * compared first; where the content of the cards has to decide, only a single match is accepted.
 */
import { isPlainObject, type WaitingAnswer, type WaitingCard } from "@korvane/protocol";
import { asRecord } from "#shared/looseRecords.ts";
import type { UiMessage, UiMessagePart, UiToolResultPart } from "../../../runtime/messages/UiMessage.ts";
import { parseJson } from "../../../runtime/tools/toolArguments.ts";
import { normalizeToolName, WAITING_TOOL } from "../../../runtime/tools/toolNames.ts";
import { type CardIdentity, cardIdentityOf } from "./cardIdentity.ts";
import { callIdOf, getMessageTurnId, toolNameOf, withChangedParts } from "./messageParts.ts";

/** All by the id of a waiting. */
export interface LocalWaitings {
  localWaitingAnswersById?: ReadonlyMap<string, readonly WaitingAnswer[]>;
  localWaitingCardsById?: ReadonlyMap<string, readonly WaitingCard[]>;
  /**
   * Leads from the waiting to the call, so `waitingIdOf` has to search it by value.
   */
  waitingToolCallIdsById?: ReadonlyMap<string, string>;
}

interface Question extends CardIdentity {
  callId: string;
  /** Its turn or, without one, its message. */
  owner: string;
  args: unknown;
}

interface Reply {
  part: UiToolResultPart;
  callId: string;
  owner: string;
}

/**
 * Puts each answer right after its question, wherever it was stored. An answer that the user has just given
 * stands in for the stored one until that comes.
 */
export function attachWaitingAnswers(messages: readonly UiMessage[], local: LocalWaitings): readonly UiMessage[] {
  const { questions, replies } = findQuestionsAndReplies(messages);
  if (questions.length === 0) return messages;

  return messages.map((message) =>
    withChangedParts(message, (part, index) => {
      const question = part.type === "tool-call" && questions.find(({ callId }) => callId === callIdOf(part));
      if (!question) return part;
      const waitingId = waitingIdOf(question, questions, local) ?? "";
      const known = local.localWaitingCardsById?.get(waitingId);
      // An empty list counts as none, so it can't replace the cards that the call itself carries.
      const cards = known?.length ? known : undefined;
      const call = cards ? { ...part, arguments: JSON.stringify(withCards(question.args, cards)) } : part;

      const next = message.parts[index + 1];
      // A result already in its place is kept, even when there is a local answer, and no second
      // one is inserted.
      if (next?.type === "tool-result" && next.toolCallId === question.callId && next.toolName === WAITING_TOOL)
        return call;
      const answers = local.localWaitingAnswersById?.get(waitingId);
      const result =
        storedResultOf(question, questions, replies) ??
        (answers && { output: { data: { resolution: "answered", ...(cards && { cards }), answers } } });
      // The type, id and name come after the spread, so a result stored under the waiting's id
      // comes out under the call's.
      return result
        ? [call, { ...result, type: "tool-result", toolCallId: question.callId, toolName: WAITING_TOOL }]
        : call;
    }),
  );
}

function findQuestionsAndReplies(messages: readonly UiMessage[]) {
  const questions: Question[] = [];
  const replies: Reply[] = [];
  for (const message of messages) {
    for (const part of message.parts.filter(isOfWaitingTool)) {
      const callId = callIdOf(part);
      if (callId === undefined) continue;
      const owner = getMessageTurnId(message) ?? message.id;
      if (part.type === "tool-result") replies.push({ part, callId, owner });
      else if (part.type === "tool-call" && message.role === "assistant") {
        const args = parseJson(part.arguments);
        questions.push({ callId, owner, args, ...cardIdentityOf(args) });
      }
    }
  }
  return { questions, replies };
}

function isOfWaitingTool(part: UiMessagePart): boolean {
  return normalizeToolName(toolNameOf(part) ?? "") === WAITING_TOOL;
}

/** A result may be stored under the id of the waiting instead of the call's. It counts when no doubt is left. */
function storedResultOf(question: Question, questions: Question[], replies: Reply[]): UiToolResultPart | undefined {
  // When several results were stored for the call, the last one holds.
  const own = replies.findLast(({ callId }) => callId === question.callId);
  const { owner, signature } = question;
  if (own || !signature) return own?.part;
  // If two calls of the same owner ask the same, a result under another id could belong to either,
  // so neither gets it.
  if (!only(questions.filter((other) => other.owner === owner && other.signature === signature))) return undefined;

  // What remains are results of the same owner whose id is that of no known call.
  const orphans = replies.filter((reply) => {
    if (reply.owner !== owner || questions.some(({ callId }) => callId === reply.callId)) return false;
    const { waitingId, cards } = asRecord(asRecord(reply.part.output).data);
    // The added colons make only whole segments match: the waiting `w1` fits the ids `w1` and
    // `run:w1`, but not `xw1`.
    const namesWaiting = typeof waitingId === "string" && `:${reply.callId}`.endsWith(`:${waitingId}`);
    return namesWaiting && cardIdentityOf(cards).signature === signature;
  });
  return only(orphans)?.part;
}

/**
 * An id that is stated somewhere wins: first the locally recorded one, then one in the call's
 * arguments. Only without any are the question's cards compared with the local ones.
 */
function waitingIdOf(question: Question, questions: Question[], local: LocalWaitings): string | undefined {
  const [recorded] = [...(local.waitingToolCallIdsById ?? [])].find(([, callId]) => callId === question.callId) ?? [];
  const { waitingId, input } = asRecord(question.args);
  const named = [recorded, waitingId, asRecord(input).waitingId].find((id) => typeof id === "string");
  if (named) return named;

  // The signature goes first because it compares the words as well as the ids. A mark shared by
  // two questions is passed over. If several local waitings match, the search ends without an id
  // instead of trying the looser mark.
  for (const way of ["signature", "ids"] as const) {
    const mark = question[way];
    if (!mark || !only(questions.filter((other) => other[way] === mark))) continue;
    const matches = [...(local.localWaitingCardsById ?? [])].filter(([, cards]) => cardIdentityOf(cards)[way] === mark);
    if (matches.length > 0) return only(matches)?.[0];
  }
  return undefined;
}

/**
 * The cards go into `input` if the call has one, and to the top level otherwise; the other fields
 * are kept.
 */
function withCards(args: unknown, cards: readonly WaitingCard[]): object {
  const fields = asRecord(args);
  return isPlainObject(fields.input) ? { ...fields, input: { ...fields.input, cards } } : { ...fields, cards };
}

/**
 * Several items give the same as none, which is how the callers turn doubt into no match.
 */
function only<Item>(items: Item[]): Item | undefined {
  return items.length === 1 ? items[0] : undefined;
}
