import { readFile, stat } from "node:fs/promises";
import { omit, pick, sum, uniq } from "es-toolkit";
import type { RequestSize } from "./ContextWindow.ts";
import type { AssistantMessage, HistoryMessage } from "./historyOf.ts";
import type { ModelHabits } from "./ModelHabits.ts";
import type { CompletionMessage } from "./OwnWire.ts";
import type { SmallerPictures } from "./SmallerPictures.ts";

const MOST_PICTURES = 10;
/** Services take 5 MB, and count those of the text that it's sent as, which is a third longer. */
const LARGEST_BYTES = 3.75 * 1024 * 1024;
const TOO_LARGE = ", as it has more than 3.75 MB. Make a smaller copy and read that";
/** How a file of each type begins. Pictures from the web often have another one's name, and services refuse such. */
const TYPES = { png: /^\x89PNG/, jpeg: /^\xff\xd8\xff/, gif: /^GIF8/, webp: /^RIFF.{4}WEBP/s };

/** Its maker gives it for calls that another model has made. */
const FOREIGN_SIGNATURE = { thought_signature: "skip_thought_signature_validator" };

const THOUGHT_FIELDS = ["reasoning_content", "reasoning", "reasoning_details"];

/**
 * The history as this model takes it, its pictures still as paths, and what of it the model might refuse. `hasOwnWire`:
 * there, a tool's result can hold pictures.
 */
export function wireMessagesOf(history: HistoryMessage[], habits: ModelHabits, hasOwnWire: boolean) {
  const sent = { fields: new Set<string>(), pictures: picturesFor(history, habits) };
  const messages = inStrictOrder(hasOwnWire ? history : withPicturesApart(history)).map((message) => {
    if (message.role !== "assistant") return message;
    const { fields, ...answer } = answerFor(message, habits);
    for (const name of fields) sent.fields.add(name);
    return answer;
  });
  return { messages, sent };
}

type WireMessage = ReturnType<typeof wireMessagesOf>["messages"][number];

/** Each question repeats the results of all before it. */
const knownSizes = new WeakMap<object, number>();

/** Without pictures, which are still paths here. */
export function sizeOf(messages: WireMessage[], ...others: unknown[]): RequestSize {
  const bytesOf = (value: unknown) => Buffer.byteLength(JSON.stringify(value));
  const sizes = messages.map((message) => {
    const bytes = knownSizes.get(message) ?? bytesOf(omit(message as Record<string, unknown>, THOUGHT_FIELDS));
    knownSizes.set(message, bytes);
    return bytes;
  });
  const asked = messages.findLastIndex(({ role }) => role === "user");
  const thoughtsIn = (message: WireMessage) => Object.values(pick(message as Record<string, unknown>, THOUGHT_FIELDS));
  const thoughts = messages.slice(asked).flatMap(thoughtsIn);
  const instructions = bytesOf(others);
  return { bytes: sum(sizes) + instructions, instructions, thoughts: sum(thoughts.map(bytesOf)) };
}

export function withPictures(
  messages: WireMessage[],
  shown: string[],
  smaller: SmallerPictures,
): Promise<CompletionMessage[]> {
  const lookAt = async (path: string) => (shown.includes(path) ? pictureAt(path, smaller) : {});
  return Promise.all(messages.map((message) => ("pictures" in message ? withOwnPictures(message, lookAt) : message)));
}

/** Those that tools have taken follow all results of an answer's calls, as if the user had sent them. */
function withPicturesApart(history: HistoryMessage[]): HistoryMessage[] {
  const taken: string[] = [];
  return history.flatMap((message, place): HistoryMessage[] => {
    if (message.role !== "tool") return [message];
    taken.push(...(message.pictures ?? []));
    const result = message.pictures ? omit(message, ["pictures"]) : message;
    if (taken.length === 0 || history[place + 1]?.role === "tool") return [result];
    return [
      result,
      { role: "assistant", content: "I'll look at the picture.", thoughts: "", calls: [] },
      { role: "user", content: "[The picture that you asked for, not the user's word]", pictures: taken.splice(0) },
    ];
  });
}

/** Strict services want an answer after each of the user's messages and after the last result, and never two. */
function inStrictOrder(history: HistoryMessage[]): HistoryMessage[] {
  const ordered: HistoryMessage[] = [];
  for (const message of history) {
    const before = ordered.at(-1);
    if (message.role === "assistant" && before?.role === "assistant") {
      const content = [before.content, message.content].filter(Boolean).join("\n\n");
      ordered.splice(-1, 1, { ...message, content });
      continue;
    }
    if (message.role === "user" && before && before.role !== "assistant") {
      ordered.push({ role: "assistant", content: "[No answer came.]", thoughts: "", calls: [] });
    }
    ordered.push(message);
  }
  return ordered;
}

function answerFor(message: AssistantMessage, habits: ModelHabits) {
  const { role, content, thoughts, thoughtsField, details, calls } = message;
  const isMissed = habits.misses("reasoning_content");
  const field = isMissed ? "reasoning_content" : thoughtsField;
  if (field === "content") {
    // As it was said: without its thoughts, MiniMax does a third less well.
    const said = thoughts ? `<think>${thoughts}</think>\n\n${content}` : content;
    return answerFor({ ...message, content: said, thoughtsField: undefined }, habits);
  }
  const ownThoughts = {
    // Kimi and DeepSeek take an empty one for a missing one.
    ...(field && habits.takesField(field) && { [field]: thoughts || (field === "reasoning_content" ? " " : "") }),
    ...(details && habits.takesField("reasoning_details") && { reasoning_details: details }),
  };
  const fields = Object.keys(ownThoughts);
  const tool_calls = calls.map(({ id, name, arguments: json, extras = {} }, place) => {
    const taken = Object.entries(extras).filter(([extra]) => habits.takesField(extra));
    fields.push(...taken.map(([extra]) => extra));
    const isUnsigned = place === 0 && !("extra_content" in extras) && habits.misses("thought_signature");
    return {
      id,
      type: "function",
      function: { name, arguments: json, ...(isUnsigned && habits.signsInFunction && FOREIGN_SIGNATURE) },
      ...Object.fromEntries(taken),
      ...(isUnsigned && { extra_content: { google: FOREIGN_SIGNATURE } }),
    };
  });
  return { role, content, ...ownThoughts, ...(calls.length > 0 && { tool_calls }), fields };
}

function picturesFor(history: HistoryMessage[], habits: ModelHabits): string[] {
  const pictures = history.flatMap((message) => ("pictures" in message && message.pictures) || []);
  const newestFirst = uniq(pictures.reverse());
  // Several at once: each time, all that comes after them is read at the full price.
  const leftOut = Math.ceil(Math.max(0, newestFirst.length - MOST_PICTURES) / 5) * 5;
  return habits.picturesTakenOf(newestFirst.slice(0, newestFirst.length - leftOut).reverse());
}

/** The newest pictures go along, if the model takes any. Each of the others becomes a note. */
async function withOwnPictures(
  { pictures = [], content, ...message }: Exclude<HistoryMessage, AssistantMessage>,
  lookAt: (path: string) => Promise<Look>,
) {
  const lines = [content];
  const images = [];
  for (const path of pictures) {
    const { url, reason = "" } = await lookAt(path);
    if (url) images.push({ type: "image_url", image_url: { url } });
    else lines.push(`[You can't see the picture ${JSON.stringify(path)}${reason}. Say so if it matters.]`);
  }
  const text = lines.join("\n");
  return { ...message, content: images.length > 0 ? [{ type: "text", text }, ...images] : text };
}

interface Look {
  url?: string;
  reason?: string;
}

async function pictureAt(path: string, smaller: SmallerPictures): Promise<Look> {
  try {
    const stats = await stat(path);
    if (!stats.isFile()) return {};
    const content = stats.size > LARGEST_BYTES ? await smaller.of(path, stats.mtimeMs) : await readFile(path);
    if (!content) return { reason: TOO_LARGE };
    const start = content.toString("latin1", 0, 12);
    const type = Object.entries(TYPES).find(([, beginning]) => beginning.test(start))?.[0];
    return type ? { url: `data:image/${type};base64,${content.toString("base64")}` } : {};
  } catch {
    // Moved or deleted since it was attached; the note says what matters.
    return {};
  }
}
