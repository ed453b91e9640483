import { isPlainObject, z } from "@korvane/protocol";
import { createParser } from "eventsource-parser";
import type { ModelChunk } from "../TurnModel.ts";
import { CallPiece, CallPieces } from "./CallPieces.ts";
import { failureOfEnding, failureOfStatus, failureOfStray, GatewayFailure } from "./gatewayErrors.ts";
import { isInCodeAfter, MarkedThoughts } from "./MarkedThoughts.ts";
import { parsed } from "./parsed.ts";
import { WRITTEN_CALL } from "./serviceWords.ts";

/**
 * A shorter text waits for the answer's end. A remark before a call then stands beside it, and an answer that breaks off
 * early is asked for again as if nothing had been said.
 */
const LONGEST_REMARK = 200;
/** Enough of what came instead of a stream to see what it is. */
const STRAY_LENGTH = 2_000;

/** Some gateways give a list of pieces, thoughts among them. */
const Content = z.union([z.string(), z.array(z.looseObject({ type: z.string() }))]).nullish();
const text = z.string().nullish();
const ThoughtPiece = z.looseObject({ type: text, index: z.number().nullish() });
type ThoughtPiece = z.infer<typeof ThoughtPiece>;
const Delta = z.object({
  content: Content,
  refusal: text,
  reasoning_content: text,
  reasoning: text,
  reasoning_details: z.array(ThoughtPiece).nullish(),
  tool_calls: z.array(CallPiece).nullish(),
});
const StreamEvent = z.object({
  choices: z.array(z.object({ delta: Delta.nullish(), finish_reason: text })).nullish(),
  error: z.unknown().optional(),
  base_resp: z.unknown().optional(),
});

/** A streamed completion as chunks. Calls come last, the last one without arguments if the answer reached its length limit. */
export async function* readAnswer(stream: AsyncIterable<string>): AsyncIterable<ModelChunk> {
  const calls = new CallPieces();
  const marked = new MarkedThoughts();
  let held = "";
  let isAnswering = false;
  let ending: string | null | undefined;
  let thoughtsField: string | undefined;
  const details: ThoughtPiece[] = [];
  let said = "";
  let stray = "";
  const events: string[] = [];
  const parser = createParser({ onEvent: ({ data }) => events.push(data) });
  /** What came together is told together: after a stall, or from a quick model, that is a lot. */
  function* answerSoFar(): Iterable<ModelChunk> {
    if (!isAnswering || !held) return;
    yield { kind: "text", delta: held, final: true };
    said += held;
    held = "";
  }

  reading: for await (const received of stream) {
    parser.feed(received);
    if (events.length === 0) stray = (stray + received).slice(0, STRAY_LENGTH);
    for (const data of events.splice(0)) {
      if (data === "[DONE]") {
        ending ||= "stop";
        break reading;
      }
      // Some send an empty one to keep the line open.
      if (!data.trim()) continue;
      const choice = choiceIn(data);
      if (choice instanceof GatewayFailure) {
        yield* answerSoFar();
        throw choice;
      }
      const { delta, finish_reason } = choice ?? {};
      thoughtsField ??= ["reasoning_content", "reasoning"].find((name) => delta && name in delta);
      const written = marked.split(piecesIn(delta?.content, "text") + (delta?.refusal ?? ""));
      if (written.endsThoughts) {
        yield { kind: "reasoning", delta: said + held + written.thought, takesBack: said !== "" };
        [said, held, written.thought, isAnswering] = ["", "", "", false];
      }
      if (written.thought) thoughtsField ??= "content";
      const thought =
        (delta?.reasoning_content || delta?.reasoning || piecesIn(delta?.content, "thinking")) + written.thought;
      if (thought) {
        yield* answerSoFar();
        yield { kind: "reasoning", delta: thought };
      }
      for (const piece of delta?.reasoning_details ?? []) addDetail(details, piece);
      for (const piece of delta?.tool_calls ?? []) calls.add(piece);
      held += written.text;
      isAnswering ||= calls.isEmpty && held.length > LONGEST_REMARK && !hasWrittenCall(held);
      ending = finish_reason?.toLowerCase();
      if (ending) break reading;
    }
    yield* answerSoFar();
  }
  yield* answerSoFar();

  if (!ending) throw failureOfStray(stray);
  held += marked.rest();
  const isWrittenCall = calls.isEmpty && hasWrittenCall(said + held);
  const failure = isWrittenCall ? new GatewayFailure("MODEL_ANSWER_UNREADABLE") : failureOfEnding(ending);
  if (held.trim() && !failure?.isAskedAgain) yield { kind: "text", delta: held, final: calls.isEmpty };
  // The model hears that its call came in half, and can give less at once.
  const isLastCallCut = failure?.code === "MODEL_ANSWER_CUT_OFF" && !calls.isEmpty;
  if (failure && !isLastCallCut) throw failure;
  yield* calls.whole({ thoughtsField, details }, isLastCallCut);
}

/** An answer that only speaks of such a call has it in code. */
function hasWrittenCall(text: string): boolean {
  const start = text.search(WRITTEN_CALL);
  return start >= 0 && !isInCodeAfter(text.slice(0, start));
}

function piecesIn(content: z.infer<typeof Content>, type: "text" | "thinking"): string {
  if (typeof content === "string") return type === "text" ? content : "";
  return (content ?? []).map((piece) => (piece.type === type ? textIn(piece[type]) : "")).join("");
}

function textIn(value: unknown): string {
  if (Array.isArray(value)) return value.map((piece) => textIn(Object(piece).text)).join("");
  return typeof value === "string" ? value : "";
}

/** A thought's text comes in pieces, each repeating what else is known of it. Encrypted ones come whole. */
function addDetail(details: ThoughtPiece[], piece: ThoughtPiece): void {
  const last = details.at(-1);
  if (!last || last.type !== piece.type || last.index !== piece.index || "data" in piece) {
    details.push({ ...piece });
    return;
  }
  for (const [name, value] of Object.entries(piece)) {
    const isPiece = (name === "text" || name === "summary") && typeof last[name] === "string";
    if (value !== null) last[name] = isPiece ? `${last[name]}${value}` : value;
  }
}

function choiceIn(data: string) {
  const event = StreamEvent.safeParse(parsed(data)).data;
  if (!event) return new GatewayFailure("MODEL_ANSWER_UNREADABLE");
  if (!event.error && !Object(event.base_resp).status_code) return event.choices?.[0];
  // A failure after the status line has gone out; some gateways put the status that it would have had into it.
  const code = isPlainObject(event.error) ? event.error.code : undefined;
  return failureOfStatus(typeof code === "number" ? code : 500, JSON.stringify([event.error, event.base_resp]));
}
