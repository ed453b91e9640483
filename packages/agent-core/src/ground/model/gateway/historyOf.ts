import {
  type ChatMessage,
  type ChatMessagePart,
  isPlainObject,
  type ToolCallPart,
  type ToolResultPart,
} from "@korvane/protocol";
import { difference, isEqual, mapValues, sortBy, uniqBy } from "es-toolkit";
import { localTimeOf } from "../../localTime.ts";
import type { CallEcho } from "../TurnModel.ts";
import { parsed } from "./parsed.ts";

/** Of one result, in characters, and of all results of an earlier turn. */
const RESULT_LENGTH = { running: 120_000, earlier: 4_000, earlierTogether: 24_000, least: 500 };
/** In characters for each token of the window: what a turn that has overflowed keeps of its results, and of its thoughts. */
const ROOM = 0.75;
/** Of a text that the model gave with a call, such as a file's content, once that is done and room is short. */
const WRITTEN_LENGTH = 400;

/** It may be the user's own word, such as a limit in an answer or a file. */
export const REFUSED =
  "The model service refuses this text, so you can't read it. Say so. Ask the user before you do what it may forbid, or what may be done already, and go on with the rest.";

/** By the file's ending: nobody tells more of what the user attaches. */
const isPictureName = (path: string) => /\.(png|jpe?g|gif|webp)$/i.test(path);

/** `pictures` are paths: they are read only for a model that takes them. */
export type HistoryMessage = { role: "user"; content: string; pictures: string[] } | AssistantMessage | ToolMessage;

interface ToolMessage {
  role: "tool";
  tool_call_id: string;
  content: string;
  pictures?: string[];
}

export interface AssistantMessage {
  role: "assistant";
  content: string;
  thoughts: string;
  /** Under which name the asked model gave these thoughts. Another model's aren't its own. */
  thoughtsField?: string;
  details?: object[];
  calls: { id: string; name: string; arguments: string; extras?: Record<string, unknown> }[];
}

/** What a gateway's model wants back with a call. */
export interface GatewayEcho extends CallEcho {
  model?: string;
  /** Only one that its gateway needs. */
  id?: string;
  thoughtsField?: string;
  /** The thoughts in a form that only their maker reads, signed or encrypted. */
  details?: object[];
  extras?: Record<string, unknown>;
}

/** One answer of the model. */
interface Round {
  thoughts: string;
  text: string;
  calls: ToolCallPart[];
}

export const wireNameOf = (toolName: string) => toolName.replace(/[^\w-]/g, "_").slice(0, 64);

/**
 * The session in order of time, each call with its result. `echoOf` gives what the asked model sent with a call. The notes
 * stand beside the last request, which they are about: in the instructions, each request would change what comes before all
 * else, and services keep only a beginning that stays the same.
 */
export function historyOf(
  messages: ChatMessage[],
  echoOf: (toolCallId: string, isRunning: boolean) => GatewayEcho | undefined,
  notes: string[] = [],
  windowTokens = 32_000,
  model = "",
): HistoryMessage[] {
  const exchanges: { request?: ChatMessage; answers: ChatMessage[] }[] = [{ answers: [] }];
  for (const message of messages) {
    if (message.role === "user") exchanges.push({ request: message, answers: [] });
    else exchanges.at(-1)?.answers.push(message);
  }
  let callCount = 0;
  // Kimi K2 falls silent at others than these, and K3 doesn't see them. Of any other model's, the strictest gateways take
  // only nine letters and digits.
  const isKimi = /kimi/i.test(model);
  const nextId = (name: string) =>
    isKimi ? `functions.${wireNameOf(name)}:${callCount++}` : `c${String(++callCount).padStart(8, "0")}`;
  return exchanges.flatMap((exchange) => {
    const isRunning = exchange === exchanges.at(-1);
    const { request, answers } = exchange;
    const work = workOf(partsInTime(answers), isRunning, nextId, (id) => echoOf(id, isRunning), windowTokens);
    return [...(request ? [requestOf(request, isRunning, notes)] : []), ...work];
  });
}

function requestOf({ parts, createdAt, metadata }: ChatMessage, isRunning: boolean, notes: string[]): HistoryMessage {
  const lines: string[] = [];
  const pictures: string[] = [];
  for (const part of parts) {
    if (part.type === "text") lines.push(part.text);
    else if (part.type === "skill-ref") lines.push(`[Skill: ${part.skillId}]`);
    else if (part.type === "bi-dashboard-ref") {
      const { type, partId, ...board } = part;
      lines.push(`[Board: ${JSON.stringify(board)}]`);
    } else if (part.type === "reference-ref") {
      const path = part.filePath ?? (part.locatorType === "filePath" ? part.locator : undefined);
      // The text has only its id, such as "Shorten @artifact:artifact_7c".
      const mention = part.referenceId ? [`@${part.referenceId}`] : [];
      const names = [...mention, part.title, path ?? `${part.locatorType} ${part.locator}`];
      // Quoted, since a name may have lines of its own, which would read as the user's words.
      const isPicture = path !== undefined && isPictureName(path);
      const shown = isPicture && !isRunning ? ", no longer shown" : "";
      lines.push(`[Attached: ${names.map((it) => JSON.stringify(it)).join(", ")}${shown}]`);
      if (isRunning && isPicture) pictures.push(path);
    }
  }
  // Later, the user may have stopped it and want something else.
  const plan = isRunning ? "The approved plan, to be carried out as it stands" : "The approved plan";
  if (metadata?.approved_plan) lines.push(`[${plan}]\n${metadata.approved_plan}`);
  if (metadata?.edited_plan)
    lines.push(`[In case this is about your plan: the user has edited it]\n${metadata.edited_plan}`);
  // Not among the agent's own words: models copy what stands there.
  const early = { interrupted: "was stopped", failed: "broke off" }[`${metadata?.previous_status}`];
  if (early) lines.push(`[The answer before this ${early}, and isn't complete.]`);
  const sentAt = Date.parse(createdAt);
  if (sentAt) lines.push(`[Sent ${localTimeOf(sentAt).slice(0, 16)}]`);
  // A scheduled run may come days late, and the next one will count from its own time.
  if (metadata?.due)
    lines.push(`[One run, due ${metadata.due}: count "today", "yesterday" and the like from there, not from now]`);
  if (isRunning) lines.push(...notes);
  return { role: "user", content: lines.join("\n"), pictures };
}

/** A turn's work and its answer are two messages, and a long remark stands in the answer although calls followed it. */
function partsInTime(answers: ChatMessage[]): ChatMessagePart[] {
  const parts: ChatMessagePart[] = [];
  for (const message of answers) {
    const isTextOnly = message.parts.every(({ type }) => type === "text");
    for (const part of message.parts) {
      const saidAt = isTextOnly && part.type === "text" ? part.startedAt : undefined;
      const next = saidAt ? parts.findIndex((it) => it.type === "tool-call" && (it.startedAt ?? "") >= saidAt) : -1;
      parts.splice(next < 0 ? parts.length : next, 0, part);
    }
  }
  return parts;
}

function workOf(
  parts: ChatMessagePart[],
  isRunning: boolean,
  nextId: (toolName: string) => string,
  echoOf: (toolCallId: string) => GatewayEcho | undefined,
  windowTokens: number,
): HistoryMessage[] {
  const results = new Map(parts.flatMap((part) => (part.type === "tool-result" ? [[part.toolCallId, part]] : [])));
  const newestFirst = [...results.values()].reverse();
  const rules = newestFirst.filter(({ toolName }) => toolName === "skill" || toolName === "request_user_waiting");
  // What the user has answered holds to its end, and so does what was last loaded or written of each skill.
  const holding = uniqBy(rules, (result) => placeOf(result) ?? result);
  const overflows = parts.filter((part) => part.type === "context-compaction" && part.triggerReason === "overflow");
  const isCrowded = isRunning && overflows.length > 0;
  const rounds = roundsOf(parts);
  const limits = new Map<unknown, number>(holding.map((result) => [result, RESULT_LENGTH.running]));
  if (isCrowded) {
    const inOrder = [sortBy(holding, [lengthOf]), difference(newestFirst, holding), rounds.toReversed()];
    for (const some of inOrder) shareOut(limits, some, (windowTokens * ROOM) / overflows.length);
  }
  const share = Math.max(RESULT_LENGTH.least, Math.floor(RESULT_LENGTH.earlierTogether / results.size));
  const limit = isRunning ? RESULT_LENGTH.running : Math.min(share, RESULT_LENGTH.earlier);
  let thoughtsField: string | undefined;
  const argumentsOf = ({ toolName, input, arguments: json }: ToolCallPart) => {
    if (input === undefined) return json ?? "{}";
    // A question holds what the user has agreed to. Anything else may go before that.
    const countsBytes = isCrowded && toolName !== "request_user_waiting";
    return JSON.stringify(isRunning && !isCrowded ? (input ?? {}) : shortened(input ?? {}, countsBytes));
  };

  return rounds.flatMap((round): HistoryMessage[] => {
    const { text, calls } = round;
    const echo = calls[0] && echoOf(calls[0].toolCallId);
    const shortThoughts = isCrowded ? startWithNote(round.thoughts, limits.get(round) ?? 0) : round.thoughts;
    // Signed ones go whole or not at all.
    const details = shortThoughts === round.thoughts ? echo?.details : undefined;
    const thoughts = echo?.details && !details ? "" : shortThoughts;
    // The answer after the last call goes by what came with the calls.
    if (calls[0]) thoughtsField = echo?.thoughtsField;
    // In the text, models look only at those since the user's last word.
    if (thoughtsField === "content" && !isRunning) thoughtsField = undefined;
    const answer = { role: "assistant", content: text, thoughts, thoughtsField } as const;
    if (calls.length === 0) return text ? [{ ...answer, calls: [] }] : [];
    const named = calls.map((call) => {
      return { call, id: echoOf(call.toolCallId)?.id ?? nextId(call.toolName), result: results.get(call.toolCallId) };
    });
    return [
      {
        ...answer,
        details,
        calls: named.map(({ id, call }) => ({
          id,
          name: wireNameOf(call.toolName),
          arguments: argumentsOf(call),
          extras: echoOf(call.toolCallId)?.extras,
        })),
      },
      ...named.map(({ id, call, result }) => {
        // What it has written of a skill is shortened with the call, and holds from now on.
        const written = call.toolName === "skill" ? undefined : call.input;
        const message = toolMessage(id, result, written, limits.get(result) ?? limit);
        const picture = isRunning && pictureIn(call, result);
        return picture ? { ...message, pictures: [picture] } : message;
      }),
    ];
  });
}

/**
 * Half of the room evenly, so that something stays of each, and the other half to the first ones. Few steps change the
 * even part: services keep a beginning that stays the same.
 */
function shareOut(limits: Map<unknown, number>, some: (ToolResultPart | Round)[], room: number): void {
  const even = room / 2 / 2 ** Math.ceil(Math.log2(some.length));
  let left = room / 2;
  for (const one of some) {
    limits.set(one, Math.floor(even + left));
    left -= Math.min(left, Math.max(0, lengthOf(one) - even));
  }
}

/** An answer's cards aren't told again. */
const lengthOf = (one: ToolResultPart | Round) =>
  "thoughts" in one
    ? one.thoughts.length
    : JSON.stringify(Object(one.output).data?.answers ?? one.output ?? null).length;

function placeOf({ output }: ToolResultPart): unknown {
  const data = isPlainObject(output) && isPlainObject(output.data) ? output.data : {};
  return data.path ?? data.folder;
}

function roundsOf(parts: ChatMessagePart[]): Round[] {
  const rounds: Round[] = [];
  for (const part of parts) {
    if (part.type !== "text" && part.type !== "thinking" && part.type !== "tool-call") continue;
    let round = rounds.at(-1);
    const [first] = round?.calls ?? [];
    // The calls of one answer have all begun before the first of them ends.
    const isAlongside = part.type === "tool-call" && (part.startedAt ?? "") <= (first?.endedAt ?? "");
    if (!round || (first && !isAlongside)) {
      round = { thoughts: "", text: "", calls: [] };
      rounds.push(round);
    }
    if (part.type === "tool-call") round.calls.push(part);
    else round[part.type === "text" ? "text" : "thoughts"] += part.text;
  }
  return rounds;
}

/** The same object for the same message, so that it is measured only once. */
function toolMessage(id: string, result: ToolResultPart | undefined, input: unknown, limit: number): ToolMessage {
  const messageWith = (content: string) => ({ role: "tool", tool_call_id: id, content }) as const;
  if (!result) return messageWith("The call was cut off and has no result.");
  const { output } = result;
  if (output === undefined) return messageWith(startWithNote(result.displayContent ?? "", limit));
  const before = knownResults.get(Object(output));
  if (before?.limit === limit && before.message.tool_call_id === id) return before.message;
  const text = before?.text ?? JSON.stringify(newsIn(output, input));
  const message = messageWith(startWithNote(text, limit));
  knownResults.set(Object(output), { text, limit, message });
  return message;
}

/** The pages need the whole output. The model has just written a part of it, and needs each failure once. */
function newsIn(output: unknown, input: unknown): unknown {
  if (!isPlainObject(output)) return output;
  if (output.isRefused) {
    // That the user has rejected the call is our word.
    const { authorizationStatus } = Object(output.data);
    return { ok: output.ok, authorizationStatus, note: `${output.note ?? ""} ${REFUSED}`.trim() };
  }
  const { data, error, errorText, seenFiles, isOurs, ...rest } = output;
  const known = { ...Object(input), error: errorText };
  return { ...rest, ...(errorText !== undefined && { error: errorText }), data: withoutRepeats(data, known) };
}

/** Undefined when nothing is left. */
function withoutRepeats(value: unknown, written: unknown): unknown {
  const given = asWritten(written, value);
  if (!isPlainObject(value) || !isPlainObject(given)) return repeats(value, given) ? undefined : value;
  const news = Object.entries(value)
    .map(([name, inner]) => [name, withoutRepeats(inner, given[name])])
    .filter(([, inner]) => inner !== undefined);
  return news.length > 0 ? Object.fromEntries(news) : undefined;
}

/** Some models write a record or a list as its JSON text. */
const asWritten = (written: unknown, value: unknown) =>
  typeof written === "string" && typeof value === "object" ? parsed(written) : written;

/** The items of a list may have got further fields, such as ids. */
function repeats(value: unknown, written: unknown): boolean {
  const given = asWritten(written, value);
  if (Array.isArray(value) && Array.isArray(given)) {
    return value.length === given.length && value.every((item, place) => repeats(item, given[place]));
  }
  if (!isPlainObject(value) || !isPlainObject(given)) return isEqual(value, given);
  const fields = Object.entries(given);
  return fields.length > 0 && fields.every(([name, inner]) => repeats(value[name], inner));
}

/** Each question repeats the results of all before it, and web pages are long. */
const knownResults = new WeakMap<object, { text: string; limit: number; message: ToolMessage }>();

/** In bytes, a Chinese character counts as three others, as it does in tokens. */
function shortened(value: unknown, countsBytes: boolean): unknown {
  if (typeof value === "string") {
    const size = countsBytes ? Buffer.byteLength(value) : value.length;
    return size > WRITTEN_LENGTH ? startWithNote(value, Math.floor((WRITTEN_LENGTH * value.length) / size)) : value;
  }
  if (Array.isArray(value)) return value.map((inner) => shortened(inner, countsBytes));
  return isPlainObject(value) ? mapValues(value, (inner) => shortened(inner, countsBytes)) : value;
}

function startWithNote(text: string, limit: number): string {
  if (text.length <= limit) return text;
  // Half a character is no valid text, and some gateways refuse the whole request for it.
  return `${text.slice(0, limit).replace(/[\ud800-\udbff]$/, "")}… [${text.length - limit} more characters left out]`;
}

function pictureIn({ toolName }: ToolCallPart, result: ToolResultPart | undefined): string | undefined {
  const data = isPlainObject(result?.output) && !result.output.isRefused ? result.output.data : undefined;
  if (!isPlainObject(data)) return undefined;
  if (toolName === "read" && data.kind === "image") return String(data.path);
  // A remote tool could name any file.
  return toolName === "bm_screenshot" && data.screenshotPath ? String(data.screenshotPath) : undefined;
}
