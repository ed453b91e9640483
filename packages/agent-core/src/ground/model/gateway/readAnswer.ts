import { isPlainObject } from "@korvane/protocol";
import { createParser } from "eventsource-parser";
import * as z from "zod";
import type { ModelChunk } from "../TurnModel.ts";
import { failureOfStatus, GatewayFailure } from "./gatewayErrors.ts";

/** The wire doesn't say whether a text is the answer or a remark before a call. A longer one counts as the answer. */
const LONGEST_REMARK = 200;

const text = z.string().nullish();
const CallPiece = z.object({
  index: z.number().nullish(),
  id: text,
  function: z.object({ name: text, arguments: text }).nullish(),
});
const Delta = z.object({
  content: text,
  reasoning_content: text,
  reasoning: text,
  tool_calls: z.array(CallPiece).nullish(),
});
const StreamEvent = z.object({
  choices: z.array(z.object({ delta: Delta.nullish(), finish_reason: text })).nullish(),
  error: z.unknown().optional(),
});

interface Call {
  index?: number | null;
  id?: string | null;
  name: string;
  json: string;
}

/** A streamed completion as chunks. Calls come last, and only out of an answer that has ended as it should. */
export async function* readAnswer(stream: AsyncIterable<string>): AsyncIterable<ModelChunk> {
  const calls: Call[] = [];
  let held = "";
  let isAnswering = false;
  let ending: string | null | undefined;
  const events: string[] = [];
  const parser = createParser({ onEvent: ({ data }) => events.push(data) });

  reading: for await (const received of stream) {
    parser.feed(received);
    for (const data of events.splice(0)) {
      if (data === "[DONE]") break reading;
      const { delta, finish_reason } = choiceIn(data) ?? {};
      const reasoning = delta?.reasoning_content || delta?.reasoning;
      if (reasoning) yield { kind: "reasoning", delta: reasoning };
      for (const piece of delta?.tool_calls ?? []) addPiece(calls, piece);
      held += delta?.content ?? "";
      isAnswering ||= calls.length === 0 && held.length > LONGEST_REMARK;
      if (isAnswering && held) {
        yield { kind: "text", delta: held, final: true };
        held = "";
      }
      ending = finish_reason;
      if (ending) break reading;
    }
  }

  if (!ending) throw new GatewayFailure("MODEL_CONNECTION_LOST");
  if (ending === "error") throw new GatewayFailure("MODEL_SERVICE_FAILED");
  const isWhole = ending !== "length" && ending !== "content_filter";
  const wholeCalls = isWhole ? calls.map(chunkOf) : [];
  if (held.trim()) yield { kind: "text", delta: held, final: calls.length === 0 };
  if (!isWhole) throw new GatewayFailure(ending === "length" ? "MODEL_ANSWER_CUT_OFF" : "MODEL_REQUEST_REFUSED");
  yield* wholeCalls;
}

function choiceIn(data: string) {
  const event = StreamEvent.safeParse(parsed(data)).data;
  if (!event) throw new GatewayFailure("MODEL_ANSWER_UNREADABLE");
  if (!event.error) return event.choices?.[0];
  // A failure after the status line has gone out; some gateways put the status that it would have had into it.
  const code = isPlainObject(event.error) ? event.error.code : undefined;
  throw failureOfStatus(typeof code === "number" ? code : 500, data);
}

/** Some gateways number no call, or all alike, and tell them apart by id. */
function addPiece(calls: Call[], { index, id, function: given }: z.infer<typeof CallPiece>): void {
  const call = calls.findLast((begun) => begun.index === index && (!id || begun.id === id));
  if (!call) calls.push({ index, id, name: given?.name ?? "", json: given?.arguments ?? "" });
  else {
    call.name ||= given?.name ?? "";
    call.json += given?.arguments ?? "";
  }
}

function chunkOf({ name, json }: Call): ModelChunk {
  const args = parsed(json.trim() || "{}");
  if (!isPlainObject(args)) throw new GatewayFailure("MODEL_ANSWER_UNREADABLE");
  return { kind: "tool", name, args };
}

export function parsed(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    // Whoever asks checks the value, and this passes no check.
    return undefined;
  }
}
