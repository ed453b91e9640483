/*
 * Turns the thread's messages into the rows to draw: one for a user's message, one for a run of
 * assistant messages of the same turn. Facts about the messages are gathered first and then
 * grouped. What needs the whole thread is worked out once, before the rows, so that a row can be
 * laid out from its own group and those answers. User rows are built here, turn rows in
 * layOutTurn.
 */
import { ifValid, ModelSwitchNotice, parseProposedPlan } from "@korvane/protocol";
import type { UiMessage } from "../../../runtime/messages/UiMessage.ts";
import { describeMessages, type MessageFacts } from "./describeMessages.ts";
import { findPendingProcessLine } from "./findPendingProcessLine.ts";
import { layOutTurn } from "./layOutTurn.ts";
import { ACTION_TOOL, textsOf, toolNameOf } from "./messageParts.ts";
import type { ThreadRow, UserRow } from "./ThreadRow.ts";
import { isPlanDecisionPending, type ThreadState } from "./ThreadState.ts";

/**
 * Holds at least one entry, so the first can be read without a check.
 */
type Item = [MessageFacts, ...MessageFacts[]];

/** Decides what the thread shows of the normalized messages. */
export function layOutThread(
  messages: readonly UiMessage[],
  state: ThreadState,
  planSourceIds: ReadonlySet<string>,
): { rows: ThreadRow[]; isPlanGenerating: boolean } {
  const facts = describeMessages(messages, state, planSourceIds);
  const items = groupThreadItems(facts);
  const currentTurn = facts.filter(({ isCurrentTurn }) => isCurrentTurn).map(({ message }) => message);
  // layOutTurn compares its own entries and messages with these by identity, so they must come
  // from the same facts as the rows.
  const wholeThread = {
    pendingLine: findPendingProcessLine(currentTurn, state.contextCompaction ?? null),
    planDocument: facts.findLast((entry) => plansIn(entry).some(({ plan }) => plan)),
  };
  const isAnswered = facts.some((entry) => entry.isAfterLastUser && (entry.isWork || entry.isFinalResult));
  const actingTurnIds = new Set(facts.filter(carriesOutOperations).map(({ turnId }) => turnId));
  const spokenTurnIds = new Set(facts.filter(({ isWork, isFinal }) => isWork || isFinal).map(({ turnId }) => turnId));
  // A later item replaces an earlier one of the same turn. When t1 has a user's row and then an
  // assistant's, its operation results go under the assistant's.
  const lastItemOfTurn = new Map(items.map((item) => [item[0].turnId, item]));
  const keys = new Set<string>();

  const rows = items.map((item): ThreadRow => {
    const [first] = item;
    const { message, turnId, finalization } = first;
    const isUser = message.role === "user";
    // A turn's key doesn't depend on its messages' ids, so the row keeps it while more messages
    // join.
    let key = isUser || !turnId ? message.id : `turn:${turnId}`;
    // A user's message in the middle of a turn splits it into two rows: the first gets "turn:t1",
    // the second "turn:t1+".
    while (keys.has(key)) key += "+";
    keys.add(key);
    // A finalization that doesn't mention actionResultsQueryEnabled counts as enabled; it takes an
    // explicit false to turn the results off.
    const hasResults =
      actingTurnIds.has(turnId) &&
      lastItemOfTurn.get(turnId) === item &&
      finalization &&
      finalization.actionResultsQueryEnabled !== false;
    return {
      key,
      body: isUser
        ? layOutUserMessage(first, state, { isAnswered, hasAnswer: spokenTurnIds.has(turnId) })
        : layOutTurn(item, state, wholeThread),
      resultsOfTurnId: hasResults && turnId ? turnId : undefined,
      offersRecommendations: offersRecommendations(item, state),
    };
  });
  return { rows, isPlanGenerating: isPlanGenerating(facts, state) };
}

/** A user's message stands alone; the assistant's stand together for as long as they are of one turn. */
function groupThreadItems(facts: MessageFacts[]): Item[] {
  const items: Item[] = [];
  const groupOf = ({ message, turnId }: MessageFacts) => (message.role === "assistant" ? turnId : null);
  for (const entry of facts) {
    const open = items.at(-1);
    // Null stands for a user's message or an assistant's without a turn, and must not match
    // another null, or unrelated messages would share a row.
    if (open && groupOf(entry) !== null && groupOf(entry) === groupOf(open[0])) open.push(entry);
    else items.push([entry]);
  }
  return items;
}

function layOutUserMessage(
  { message, isLastUserMessage, finalization, execution }: MessageFacts,
  state: ThreadState,
  { isAnswered, hasAnswer }: { isAnswered: boolean; hasAnswer: boolean },
): UserRow {
  const payload = state.payloadMap?.get(message.id);
  const notice = state.modelSwitchMap?.get(message.id) ?? payload?.data.modelSwitch;
  const error = isLastUserMessage ? state.runError : undefined;
  const isAtWork = Boolean(state.isRequestPending || state.isStreaming || state.activeTurnId);
  // An error of scope "agent" offers a retry without marking the message itself as failed.
  return {
    kind: "user",
    message,
    payload,
    modelSwitch: ifValid(ModelSwitchNotice, notice),
    failed: Boolean(error && error.scope !== "agent"),
    offersRetry: Boolean(error),
    isPlanning: isLastUserMessage && isAtWork && !isAnswered && state.sessionStatus !== "waiting",
    // While there is an error card, that tells of it.
    cutOff: finalization && finalization.status !== "completed" && !hasAnswer && !error ? execution : undefined,
  };
}

function carriesOutOperations({ message }: MessageFacts): boolean {
  return message.parts.some((part) => part.type === "tool-call" && toolNameOf(part) === ACTION_TOOL);
}

function offersRecommendations(item: Item, state: ThreadState): boolean {
  if (isPlanDecisionPending(state.planReview)) return false;
  return item.some(
    ({ message, turnId, isFinalResult }) =>
      isFinalResult &&
      turnId === state.recommendationTurnId &&
      message.id !== state.suppressedRecommendationSourceMessageId,
  );
}

function isPlanGenerating(facts: MessageFacts[], { activeTurnId }: ThreadState): boolean {
  const turnId = activeTurnId ?? facts.findLast(({ message }) => message.role === "assistant")?.turnId;
  // Finalized messages are left out, so a plan text that broke off in a finished turn doesn't
  // count as still being written.
  const texts = facts.filter((entry) => turnId && entry.turnId === turnId && !entry.finalization).flatMap(plansIn);
  // Texts without any plan are skipped; the last one that has or begins a plan decides.
  return texts.findLast(({ plan, generating }) => plan || generating)?.generating ?? false;
}

function plansIn({ message, isPlanMessage }: MessageFacts) {
  return isPlanMessage ? textsOf(message).map((text) => parseProposedPlan(text, false)) : [];
}
