import { type ChatMessage, openRecord, WaitingAnswer, WaitingCard, z } from "@korvane/protocol";
import { startOf, textOf } from "../../ground/model/messageText.ts";
import { ModelError, type ModelInput } from "../../ground/model/TurnModel.ts";
import type { Turn } from "../../ground/store/Turn.ts";
import { modelInputOf, readableOf, rememberedOf } from "./modelInput.ts";
import type { Run } from "./Run.ts";
import { resultsOf } from "./resultsOf.ts";
import { waitToAskAgain } from "./waitToAskAgain.ts";

/** Shares of what the model can read at once, without its instructions and tools. */
const FULL = 0.75;
const KEPT = 0.4;
const ONE_READING = 0.5;
const LEAST_ROOM = 0.1;
/** A turn in a long session costs no more than one in a short session. */
const MOST_TURNS = 100;
const SUMMARY_LENGTH = 12_000;

const Answered = openRecord({ cards: z.array(WaitingCard), answers: z.array(WaitingAnswer) });

/**
 * Has the model sum up the session's older turns before its window is full, since some services then drop the beginning
 * without a word. As many of the latest turns as fit stay whole. `isRefused`: the service has found the request too long.
 */
export async function makeRoom(run: Run, isRefused = false): Promise<void> {
  const { services, store, turn, transcript } = run;
  const { model, surroundings } = services;
  const { turns, summary: earlierSummary } = rememberedOf(run);
  const [first = turn] = store.turns.logicalTurnOf(turn);
  const earlier = exchangesOf(turns.filter(({ position }) => position < first.position));
  const input = modelInputOf(run);
  const reading = await model.readingOf(input);
  const { limit, tokens } = reading;
  const { tokens: instructions } = await model.readingOf({ ...input, messages: [] });
  // However short the session, it wouldn't fit. Its turns stay whole for when the model has been given more room.
  if (instructions >= limit) return;
  const shareOfReading = (tokens: number) =>
    (tokens - instructions) / Math.max(limit - instructions, limit * LEAST_ROOM);
  const shareOf = async (messages: ChatMessage[]) =>
    shareOfReading((await model.readingOf({ ...input, messages })).tokens);
  // The model reads an earlier turn in short, since another request comes after it.
  const next: ChatMessage = { messageId: "", turnId: turn.id, role: "user", parts: [], createdAt: "" };
  const shareOfEarlier = (some: Turn[]) => shareOf([...run.messagesOf(some), next]);

  if (!isRefused && earlier.length <= MOST_TURNS && shareOfReading(reading.tokens) <= FULL) return;
  const ownShare = await shareOf(run.messagesOf(store.turns.logicalTurnOf(turn)));
  // The running turn isn't summed up: its own work is shortened, from the first such mark on.
  const triggerReason = isRefused || ownShare > ONE_READING ? "overflow" : "threshold";
  const marks = transcript.partsOf("context-compaction");
  if (!isRefused && tokens <= limit && marks.some((mark) => mark.triggerReason === triggerReason)) return;

  let keptFrom = earlier.length;
  for (let share = ownShare; keptFrom > Math.max(0, earlier.length - MOST_TURNS / 2); keptFrom--) {
    share += await shareOfEarlier(earlier[keptFrom - 1] ?? []);
    if (share > KEPT) break;
  }
  // Refused although all of it should fit: we can't tell how much does.
  const leaving = earlier.slice(0, isRefused && keptFrom === 0 ? earlier.length : keptFrom);

  services.log.info("summing up a session", {
    sessionId: turn.sessionId,
    turns: leaving.length,
    isRefused,
    ...reading,
  });
  const compaction = transcript.beginCompaction(`compaction_${surroundings.newId()}`, triggerReason);
  let summary = earlierSummary;
  let isWhole = true;
  try {
    for (const portion of await portionsOf(leaving, shareOfEarlier)) {
      const messages = readableOf(run, portion);
      const written = (await summaryOf(run, { ...input, summary, messages })).trim();
      isWhole &&= written !== "";
      summary = (written || plainSummaryOf(summary, messages)).slice(0, SUMMARY_LENGTH);
    }
  } catch (error) {
    if (!(error instanceof ModelError)) throw error;
    // What the service can't sum up now it may later, as long as all turns fit.
    if (!isRefused) return transcript.endCompaction(compaction, "failed");
    summary = plainSummaryOf(earlierSummary, readableOf(run, leaving.flat())).slice(0, SUMMARY_LENGTH);
  }
  const lastLeaving = leaving.at(-1)?.at(-1);
  // Words that the model didn't choose are worse than the turns, so they only do where those can't all stay.
  const isUsed = lastLeaving !== undefined && (isWhole || isRefused || earlier.length > MOST_TURNS);
  if (isUsed && summary) {
    run.compactionOnTrial = { firstKeptTurnPosition: lastLeaving.position + 1, summary };
    if (!isRefused) run.keepCompaction();
  }
  transcript.endCompaction(compaction, isUsed || triggerReason === "overflow" ? "succeeded" : "failed");
}

async function summaryOf(run: Run, input: ModelInput): Promise<string> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await run.services.model.summarize(input, run.signal);
    } catch (error) {
      if (!(error instanceof ModelError)) throw error;
      await waitToAskAgain(run, error, attempt);
    }
  }
}

/** What the user sees as one turn stays together. */
function exchangesOf(turns: Turn[]): Turn[][] {
  const exchanges: Turn[][] = [];
  for (const turn of turns) {
    const last = exchanges.at(-1);
    if (last?.[0]?.logicalTurnId === turn.logicalTurnId) last.push(turn);
    else exchanges.push([turn]);
  }
  return exchanges;
}

/** As much as the model can read at once, again and again. */
async function portionsOf(exchanges: Turn[][], shareOf: (exchange: Turn[]) => Promise<number>): Promise<Turn[][]> {
  const portions: Turn[][] = [];
  let share = Number.POSITIVE_INFINITY;
  for (const exchange of exchanges) {
    const own = await shareOf(exchange);
    share += own;
    if (share > ONE_READING) {
      portions.push([]);
      share = own;
    }
    portions.at(-1)?.push(...exchange);
  }
  return portions;
}

/** For when the model gives no summary: the user's words come first. */
function plainSummaryOf(summary: string | null, messages: ChatMessage[]): string {
  const lines = messages.flatMap((message) => [
    `${message.role}: ${startOf(textOf(message), message.role === "user" ? 500 : 200)}`,
    ...answersIn(message),
  ]);
  const joined = (kept: string[]) => [summary ?? "", ...kept].join("\n").trim();
  const whole = joined(lines);
  return whole.length > SUMMARY_LENGTH ? joined(lines.filter((line) => line.startsWith("user:"))) : whole;
}

function answersIn(message: ChatMessage): string[] {
  return resultsOf({ messages: [message] }, "request_user_waiting", Answered).flatMap(({ cards, answers }) =>
    answers.map(({ cardId, selectedOptionIds, freeText }) => {
      const card = cards.find(({ id }) => id === cardId);
      const chosen = card?.options?.filter(({ id }) => selectedOptionIds?.includes(id)) ?? [];
      const said = [...chosen.map(({ label }) => label), freeText ?? ""].filter(Boolean).join(", ");
      return `user: ${startOf(card?.title ?? "", 200)} ${startOf(said, 500)}`;
    }),
  );
}
