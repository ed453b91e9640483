import { sum } from "es-toolkit";
import { type CompletionMessage, type CompletionPiece, type OwnWire, saying } from "./OwnWire.ts";
import { parsed } from "./parsed.ts";

/** With the thoughts. Each of its models can write as much. */
export const LONGEST_ANSWER = 64_000;
/** Up to here the next request is read at a tenth of the price. */
const cache_control = { type: "ephemeral" };

interface MessagesEvent {
  type?: string;
  index?: number;
  message?: { usage?: Record<string, unknown> };
  content_block?: Piece;
  delta?: Piece & { stop_reason?: string };
  error?: object;
}

interface Piece {
  type?: string;
  id?: string;
  name?: string;
  text?: string;
  thinking?: string;
  signature?: string;
  partial_json?: string;
}

/** Anthropic's. Only here its models keep their thoughts from step to step, and what they have read. */
export const messagesWire: OwnWire = {
  path: "/messages",
  bodyOf: ({ model, messages: [instructions, ...messages], tools }, takes) => ({
    model,
    stream: true,
    max_tokens: LONGEST_ANSWER,
    system: [{ type: "text", text: instructions?.content, cache_control }],
    messages: turnsOf(messages),
    ...(tools && {
      cache_control,
      tools: tools.map(({ function: { parameters, ...tool } }) => ({ ...tool, input_schema: parameters })),
      ...(takes("adaptive") && { thinking: { type: "adaptive", display: "summarized" } }),
    }),
  }),

  eventOf({ type, index, message, content_block, delta, error }: MessagesEvent) {
    if (type === "error") return { error };
    if (type === "message_start") {
      const { input_tokens, cache_creation_input_tokens, cache_read_input_tokens } = Object(message?.usage);
      const counts = [input_tokens, cache_creation_input_tokens, cache_read_input_tokens];
      return { usage: { prompt_tokens: sum(counts.map((it) => Number(it) || 0)) } };
    }
    if (type === "message_delta") return { choices: [{ finish_reason: delta?.stop_reason }] };
    const piece = content_block ?? delta;
    return piece && saying(deltaOf(piece, index));
  },
};

function deltaOf(piece: Piece, index = 0): object {
  const { type, id, name, text, thinking, signature, partial_json } = piece;
  if (type === "tool_use") return { tool_calls: [{ index, id, function: { name } }] };
  if (type === "input_json_delta") return { tool_calls: [{ index, function: { arguments: partial_json } }] };
  if (type === "redacted_thinking") return { reasoning_details: [{ ...piece, index }] };
  if (type === "signature_delta") return { reasoning_details: [{ type: "thinking", index, signature }] };
  if (thinking === undefined) return { content: text };
  return { reasoning: thinking, reasoning_details: [{ type: "thinking", index, text: thinking }] };
}

/** All results of an answer's calls belong into one turn. */
function turnsOf(messages: CompletionMessage[]): object[] {
  const turns: { role: string; content: object[] }[] = [];
  for (const message of messages) {
    const role = message.role === "assistant" ? "assistant" : "user";
    const last = turns.at(-1);
    if (last?.role === role) last.content.push(...blocksOf(message));
    else turns.push({ role, content: blocksOf(message) });
  }
  return turns;
}

function blocksOf(message: CompletionMessage): object[] {
  const { content, tool_call_id, tool_calls = [], reasoning_details = [] } = message;
  const pieces = typeof content === "string" ? [{ text: content }] : content;
  // It refuses an empty one.
  const said = pieces.filter(({ text, image_url }) => image_url || text?.trim()).map(pieceOf);
  if (tool_call_id) return [{ type: "tool_result", tool_use_id: tool_call_id, content: said }];
  const calls = tool_calls.map(({ id, function: { name, arguments: json } }) => {
    return { type: "tool_use", id, name, input: Object(parsed(json)) };
  });
  const blocks = [...said, ...calls];
  for (const { index = 0, ...thought } of reasoning_details) blocks.splice(index, 0, asGiven(thought));
  return blocks;
}

const asGiven = ({ type, text, signature, ...rest }: Piece) =>
  text === undefined ? { type, ...rest } : { type, thinking: text, signature };

function pieceOf({ text, image_url }: CompletionPiece): object {
  if (!image_url) return { type: "text", text };
  const [media_type, data] = image_url.url.replace("data:", "").split(";base64,");
  return { type: "image", source: { type: "base64", media_type, data } };
}
