import { type CompletionMessage, type CompletionPiece, type OwnWire, saying } from "./OwnWire.ts";

interface ResponsesEvent {
  type?: string;
  output_index?: number;
  summary_index?: number;
  delta?: string;
  item?: { type?: string; phase?: string; call_id?: string; name?: string };
  response?: { error?: object; incomplete_details?: { reason?: string }; usage?: { input_tokens?: number } };
  error?: object;
}

/** OpenAI's. Only here its newest models use tools. */
export const responsesWire: OwnWire = {
  path: "/responses",
  bodyOf: ({ model, messages, tools, prompt_cache_key }, takes) => ({
    model,
    prompt_cache_key,
    stream: true,
    // It keeps nothing of the conversation, so the thoughts come along, encrypted, to be given back.
    store: false,
    include: ["reasoning.encrypted_content"],
    input: messages.flatMap(itemsOf),
    ...(tools && {
      // In its strict mode, the model has to give each argument that it may leave out.
      tools: tools.map(({ function: tool }) => ({ type: "function", strict: false, ...tool })),
      ...(takes("summary") && { reasoning: { summary: "auto" } }),
    }),
  }),

  eventOf(event: ResponsesEvent) {
    const { type, output_index: index, summary_index, delta, item, response, error } = event;
    switch (type) {
      case "response.output_text.delta":
        return saying({ content: delta });
      case "response.refusal.delta":
        return saying({ refusal: delta });
      case "response.reasoning_summary_part.added":
        return saying({ reasoning: summary_index ? "\n\n" : "" });
      case "response.reasoning_summary_text.delta":
        return saying({ reasoning: delta });
      case "response.function_call_arguments.delta":
        return saying({ tool_calls: [{ index, function: { arguments: delta } }] });
      case "response.output_item.added":
        if (item?.type !== "function_call") return undefined;
        return saying({ tool_calls: [{ index, id: item.call_id, function: { name: item.name } }] });
      case "response.output_item.done":
        if (item?.phase === "commentary") return saying({ content: "\n\n" });
        return item?.type === "reasoning" ? saying({ reasoning_details: [{ index, data: item }] }) : undefined;
      case "response.completed":
      case "response.incomplete":
        return {
          choices: [{ finish_reason: response?.incomplete_details?.reason ?? "stop" }],
          usage: { prompt_tokens: response?.usage?.input_tokens },
        };
      case "response.failed":
        return { error: response?.error ?? event };
      case "error":
        return { error: error ?? event };
      default:
        return undefined;
    }
  },
};

function itemsOf(message: CompletionMessage): object[] {
  const { role, tool_call_id, tool_calls = [], reasoning_details = [] } = message;
  const content = typeof message.content === "string" ? message.content : message.content.map(pieceOf);
  if (tool_call_id) return [{ type: "function_call_output", call_id: tool_call_id, output: content }];
  const phase = role === "assistant" && { phase: tool_calls.length > 0 ? "commentary" : "final_answer" };
  const items: object[] = [
    ...(content ? [{ role, content, ...phase }] : []),
    ...tool_calls.map(({ id, function: called }) => ({ type: "function_call", call_id: id, ...called })),
  ];
  for (const { index = 0, ...thought } of reasoning_details) items.splice(index, 0, Object(thought).data);
  return items;
}

const pieceOf = ({ text, image_url }: CompletionPiece) =>
  image_url ? { type: "input_image", detail: "auto", image_url: image_url.url } : { type: "input_text", text };
