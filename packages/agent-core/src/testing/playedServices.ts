import { isEqual } from "es-toolkit";
import type { ModelRequest, Reply, WireMessage } from "./modelServer.ts";

export interface PlayedAnswer {
  thought?: string;
  text?: string;
  calls?: { name: string; args: object }[];
}

type Refusal = [status: number, body: object];
type Rule = (request: ModelRequest) => Refusal | undefined;

/** A model service as its makers describe it: what it refuses, how it streams, and its words when something fails. */
export interface PlayedService {
  name: string;
  /** Where its own wire is spoken. */
  address?: string;
  rules: Rule[];
  say(reply: Reply, answer: PlayedAnswer, request: ModelRequest): void;
  tooLong: Refusal;
  noCredit: Refusal;
  /** For a word that its filter dislikes, wherever in the talk it stands. */
  filtered?: Refusal;
  /** A call as its model sometimes writes it into the answer. */
  writtenCall?: string;
}

const said = (message: string, more: object = {}) => ({ error: { message, ...more } });

const isAssistant = ({ role }: WireMessage) => role === "assistant";

/** These answers have to bring the model's thoughts along. An empty one counts as missing. */
const wantsThoughts =
  (words: string, isConcerned: (message: WireMessage) => unknown): Rule =>
  ({ messages }) => {
    const place = messages.findIndex((message) => isConcerned(message) && !Object(message).reasoning_content);
    return place < 0 ? undefined : [400, said(`${words} ${place}`, { type: "invalid_request_error" })];
  };

const refusesFields =
  (fields: string[], status: number, bodyOf: (place: number, field: string) => object): Rule =>
  ({ messages }) => {
    for (const [place, message] of messages.entries()) {
      const field = fields.find((name) => name in message || message.tool_calls?.some((call) => name in call));
      if (field) return [status, bodyOf(place, field)];
    }
    return undefined;
  };

const refusesPictures =
  (...refusal: Refusal): Rule =>
  ({ messages }) =>
    JSON.stringify(messages).includes('"image_url"') ? refusal : undefined;

/** The first call of each step since the user's last word needs the signature that came with it. */
const wantsSignatures: Rule = ({ messages }) => {
  const since = messages.findLastIndex(({ role }) => role === "user");
  const isSigned = ({ tool_calls: [call] = [] }: WireMessage) =>
    Boolean(Object(call).extra_content?.google?.thought_signature);
  const words =
    "Function call is missing a thought_signature in functionCall parts. This is required for tools to work correctly.";
  return messages.slice(since).some((message) => message.tool_calls && !isSigned(message))
    ? [400, [{ error: { code: 400, message: words, status: "INVALID_ARGUMENT" } }]]
    : undefined;
};

/** There the signature is found by the call's own id. */
const wantsSignedIds: Rule = ({ messages }) => {
  const since = messages.findLastIndex(({ role }) => role === "user");
  const isSigned = (message: WireMessage) =>
    Object(message).reasoning_details?.some(({ id }: { id?: string }) => id === message.tool_calls?.[0]?.id);
  const message = "Gemini models require OpenRouter reasoning details to be preserved. Missing a thought_signature";
  return messages.slice(since).some((it) => it.tool_calls && !isSigned(it)) ? [400, said(message)] : undefined;
};

/** Its template shows the ids to the model, which answers nothing more once it sees others than its own. */
const wantsKimiIds: Rule = ({ messages }) => {
  const calls = messages.flatMap(({ tool_calls = [] }) => tool_calls);
  const isStrange = calls.some(({ id, function: { name } }, place) => id !== `functions.${name}:${place}`);
  return isStrange ? [400, said("Out of order: the ids of calls")] : undefined;
};

/** It thinks in every second turn. Without those thoughts it wouldn't refuse, but work worse. */
const wantsMarkedThoughts: Rule = (request) => {
  const { turn, hasResults } = playedTurnOf(request);
  const isLost = turn % 2 === 0 && hasResults && !/<think>\\nHm\.\\n<\/think>/.test(JSON.stringify(request.messages));
  return isLost ? [400, said("Out of order: an answer lacks its thoughts")] : undefined;
};

/** Its schemas know few keywords, and one type each. */
const wantsPlainSchemas: Rule = ({ tools }) => {
  const strange = /"(\$schema|additionalProperties|propertyNames)":|"type":\[|"properties":\{\}|"array"(?!,"items")/;
  const [found] = strange.exec(JSON.stringify(tools)) ?? [];
  const message = `Invalid JSON payload received. Unknown name ${found} at 'tools[0].function.parameters'`;
  return found ? [400, [{ error: { code: 400, message } }]] : undefined;
};

/** Signed thoughts hold only after the very words that they came after, and at their place in the answer. */
const signatureAfter = ({ system, tools, messages }: Partial<ModelRequest>, place: number) =>
  `${JSON.stringify([system, tools, messages]).length} ${place}`;
const refusesMovedThoughts: Rule = ({ system, tools, messages }) => {
  const isMoved = messages.some(({ content }, place) => {
    const before = { system, tools, messages: messages.slice(0, place) };
    return [content].flat().some((block, inAnswer) => {
      const { type, signature } = Object(block);
      return type === "thinking" && signature !== signatureAfter(before, inAnswer);
    });
  });
  const message = "Invalid `signature` in `thinking` block. The block is bound to a different conversation.";
  return isMoved ? [400, said(message, { type: "invalid_request_error" })] : undefined;
};

/** What Anthropic's documents demand of each request. */
const wantsMessagesInOrder: Rule = (request) => {
  const { messages } = request;
  const json = JSON.stringify(request);
  const blocksIn = (message: WireMessage | undefined, type: string) =>
    [message?.content].flat().filter((block) => Object(block).type === type);
  const faults = messages.flatMap((message, place) => {
    const called = blocksIn(messages[place - 1], "tool_use").map((block) => Object(block).id);
    const results = [message.content].flat().slice(0, called.length);
    const isAnswered = isEqual(
      called,
      results.map((block) => Object(block).tool_use_id),
    );
    return isAnswered && blocksIn(message, "tool_result").length === called.length
      ? []
      : [`messages.${place}: tool_result`];
  });
  if (messages[0]?.role !== "user" || messages.at(-1)?.role !== "user") faults.push("must end with a user message");
  if (/[{,]"text":"(\\n|\s)*"/.test(json)) faults.push("text content blocks must contain non-whitespace text");
  if (json.split(',"cache_control":').length > 5)
    faults.push("A maximum of 4 blocks with cache_control may be provided");
  return faults.length > 0 ? [400, said(`Out of order: ${faults}`)] : undefined;
};

/** What OpenAI's documents demand: each call has its result, thoughts go before what they led to, pictures have a detail. */
const wantsItemsInOrder: Rule = ({ messages }) => {
  const idsOf = (type: string) => messages.flatMap((item) => (Object(item).type === type ? Object(item).call_id : []));
  const isLoose = messages.some((item, place) => {
    const next = Object(messages[place + 1]);
    return Object(item).type === "reasoning" && !/^(reasoning|function_call|assistant)$/.test(next.type ?? next.role);
  });
  const isBare = /"input_image"(?![^}]*"detail")/.test(JSON.stringify(messages));
  const isWhole = isEqual(idsOf("function_call"), idsOf("function_call_output")) && !isLoose && !isBare;
  return isWhole ? undefined : [400, said("Out of order: provided without its required item")];
};

const wantsToolsAtResponses: Rule = ({ path }) => {
  const message =
    "Function tools with reasoning_effort are not supported for gpt-6 in /v1/chat/completions. To use function tools, use /v1/responses or set reasoning_effort to 'none'.";
  return path === "/v1/responses" ? undefined : [400, said(message, { param: "reasoning_effort" })];
};

const refusesWish =
  (wish: string, message: string, param?: string): Rule =>
  (request) =>
    JSON.stringify(request).includes(wish) ? [400, said(message, { param })] : undefined;

const wantsAnswerBeforeUser: Rule = ({ messages }) => {
  const isStray = messages.some(({ role }, place) => role === "user" && messages[place - 1]?.role === "tool");
  const message = "Unexpected role 'user' after role 'tool'";
  return isStray ? [400, { object: "error", message, type: "invalid_request_message_order", code: "3230" }] : undefined;
};

/** The templates of many local models: users and answers in turn, whatever was called in between. */
const wantsTurns =
  (status: number, bodyOf: (words: string) => object): Rule =>
  ({ messages }) => {
    const spoken = messages.filter(
      (message) => message.role === "user" || (isAssistant(message) && !message.tool_calls),
    );
    return spoken.some(({ role }, place) => (role === "user") !== (place % 2 === 0))
      ? [status, bodyOf("Conversation roles must alternate user/assistant/user/assistant/...")]
      : undefined;
  };

const callsOf = ({ calls = [] }: PlayedAnswer) =>
  calls.map(({ name, args }, index) => ({ index, id: `call_${index}`, name, json: JSON.stringify(args) }));
const endingOf = ({ calls }: PlayedAnswer) => (calls ? "tool_calls" : "stop");

/** Thoughts in this field, then the text, then each call in two pieces. */
const plainly =
  (field?: string) =>
  (reply: Reply, answer: PlayedAnswer): void => {
    if (field) reply.delta({ role: "assistant", content: null, [field]: answer.thought ?? "" });
    if (answer.text) reply.delta({ content: answer.text });
    for (const { index, id, name, json } of callsOf(answer)) {
      reply.delta({ tool_calls: [{ index, id, type: "function", function: { name, arguments: "" } }] });
      reply.delta({ tool_calls: [{ index, function: { arguments: json } }] });
    }
    reply.finish(endingOf(answer));
  };

export const PLAYED_SERVICES: PlayedService[] = [
  {
    name: "DeepSeek",
    rules: [
      wantsThoughts(
        "The reasoning_content must be passed back with tool calls. Message",
        ({ tool_calls }) => tool_calls,
      ),
      wantsThoughts("The reasoning_content in the thinking mode must be passed back to the API. Message", isAssistant),
      refusesPictures(
        400,
        said("Failed to deserialize the JSON body: messages[1]: unknown variant `image_url`, expected `text`"),
      ),
    ],
    say: plainly("reasoning_content"),
    tooLong: [400, said("This model's maximum context length is 131072 tokens. However, you requested 140000 tokens")],
    noCredit: [402, said("Insufficient Balance")],
    filtered: [400, said("Content Exists Risk", { type: "invalid_request_error" })],
    writtenCall: '<｜DSML｜tool_calls>\n<｜DSML｜invoke name="todo_write">',
  },
  {
    name: "Kimi",
    rules: [
      wantsThoughts(
        "thinking is enabled but reasoning_content is missing in assistant tool call message at index",
        ({ tool_calls }) => tool_calls,
      ),
    ],
    say: plainly("reasoning_content"),
    tooLong: [400, said("Invalid request: Your request exceeded model token limit: 262144 (requested: 270000)")],
    noCredit: [429, said("Your account is suspended", { type: "exceeded_current_quota_error" })],
    filtered: [400, said("The request was rejected because it was considered high risk", { type: "content_filter" })],
  },
  {
    name: "Kimi K2 on vLLM",
    rules: [wantsKimiIds],
    say: plainly("reasoning"),
    tooLong: [400, said("This model's maximum context length is 131072 tokens. However, you requested 140000 tokens")],
    noCredit: [402, {}],
    writtenCall: "<|tool_calls_section_begin|><|tool_call_begin|>functions.todo_write:2",
  },
  {
    name: "GLM",
    rules: [],
    say: plainly("reasoning_content"),
    tooLong: [400, said("Prompt exceeds max length", { code: "1261" })],
    noCredit: [429, said("余额不足或无可用资源包,请充值。", { code: "1113" })],
    filtered: [400, said("系统检测到输入或生成内容可能包含不安全或敏感内容", { code: "1301" })],
  },
  {
    name: "Doubao",
    rules: [],
    say: plainly("reasoning_content"),
    tooLong: [400, said("Total tokens of image and text exceed max message tokens", { code: "InvalidParameter" })],
    noCredit: [403, said("The request failed because your account has an overdue balance.", { type: "Forbidden" })],
    filtered: [400, said("The request failed because the input text may contain sensitive information.")],
  },
  {
    name: "MiniMax",
    rules: [wantsMarkedThoughts],
    say: (reply, { thought, ...answer }) =>
      plainly()(reply, { ...answer, text: `<think>\n${thought ?? ""}\n</think>\n\n${answer.text ?? ""}` }),
    tooLong: [400, said("invalid params, context window exceeds limit (2013)", { type: "bad_request_error" })],
    noCredit: [500, said("insufficient balance (1008)", { type: "api_error" })],
    filtered: [400, said("input new_sensitive (1026)", { type: "bad_request_error" })],
    writtenCall: ']<]minimax[>[<tool_call>\n]<]minimax[>[<invoke name="todo_write">',
  },
  {
    name: "Gemini",
    rules: [wantsSignatures, wantsPlainSchemas],
    say(reply, answer) {
      if (answer.text) reply.delta({ content: answer.text });
      // Both calls have the number 0 and an empty id; only the first is signed.
      for (const { index, name, json } of callsOf(answer)) {
        const signature = index === 0 && { extra_content: { google: { thought_signature: "c2lnbmVk" } } };
        reply.delta({ tool_calls: [{ index: 0, id: "", function: { name, arguments: json }, ...signature }] });
      }
      reply.finish("stop");
    },
    tooLong: [400, [said("The input token count (1200000) exceeds the maximum number of tokens allowed (1048576).")]],
    noCredit: [429, [said("Your prepayment credits are depleted.", { status: "RESOURCE_EXHAUSTED" })]],
  },
  {
    name: "Groq",
    rules: [
      refusesFields(["reasoning_content", "reasoning"], 400, (place, field) =>
        said(
          `'messages.${place}' : for 'role:assistant' the following must be satisfied[('messages.${place}' : property '${field}' is unsupported)]`,
        ),
      ),
      refusesPictures(400, said("'messages.1' : for 'role:user' messages[1].content must be a string")),
    ],
    say: plainly("reasoning"),
    tooLong: [413, said("Request too large for model `x` on tokens per minute (TPM): Limit 6000, Requested 9000")],
    noCredit: [400, said("Organization has been restricted: spend limit reached", { code: "blocked_api_access" })],
  },
  {
    name: "Cerebras",
    rules: [
      refusesFields(["reasoning_content", "reasoning"], 422, (place, field) => ({
        message: `body.messages.${place}.assistant.${field}: property 'body.messages.${place}.assistant.${field}' is unsupported`,
        type: "invalid_request_error",
        code: "wrong_api_format",
      })),
    ],
    say: plainly("reasoning"),
    tooLong: [
      400,
      { message: "Please reduce the length of the messages or completion.", code: "context_length_exceeded" },
    ],
    noCredit: [402, { message: "Payment required" }],
  },
  {
    name: "Mistral",
    rules: [
      wantsAnswerBeforeUser,
      refusesFields(["reasoning_content", "reasoning", "extra_content"], 422, (place, field) => ({
        detail: [{ type: "extra_forbidden", loc: ["body", "messages", place, "assistant", field] }],
      })),
    ],
    say(reply, answer) {
      const thinking = [{ type: "text", text: answer.thought ?? "" }];
      reply.delta({ role: "assistant", content: [{ type: "thinking", thinking }] });
      if (answer.text) reply.delta({ content: [{ type: "text", text: answer.text }] });
      const tool_calls = callsOf(answer).map(({ index, id, name, json }) => ({
        index,
        id,
        function: { name, arguments: json },
      }));
      reply.delta({ content: "", ...(tool_calls.length > 0 && { tool_calls }) }, endingOf(answer));
      reply.response.end("data: [DONE]\n\n");
    },
    tooLong: [400, { message: "Prompt contains 40000 tokens, too large for model with 32768 maximum context length" }],
    noCredit: [402, { detail: "You have run out of credits" }],
  },
  {
    name: "llama.cpp with Mistral's template",
    rules: [
      wantsTurns(500, (words) => said(words, { code: 500, type: "server_error" })),
      refusesPictures(500, said("image input is not supported - hint: you may need to provide the mmproj")),
    ],
    say: plainly("reasoning_content"),
    tooLong: [400, said("the request exceeds the available context size", { type: "exceed_context_size_error" })],
    noCredit: [402, {}],
  },
  {
    name: "Ollama with Gemma",
    rules: [wantsTurns(400, (words) => said(words))],
    say(reply, answer) {
      reply.event({ system_fingerprint: "fp_ollama", choices: [] });
      // The thoughts stand in the text, their marks cut anywhere, and the arguments are an object.
      for (const piece of ["<th", `ink>${answer.thought ?? ""}</thi`, `nk>\n\n${answer.text ?? ""}`]) {
        reply.delta({ content: piece });
      }
      for (const { name, args } of answer.calls ?? []) {
        reply.delta({ tool_calls: [{ function: { name, arguments: args } }] });
      }
      reply.finish("stop");
    },
    tooLong: [400, said("input length exceeds the context length")],
    noCredit: [402, {}],
  },
  {
    name: "OpenRouter",
    rules: [refusesPictures(404, said("No endpoints found that support image input", { code: 404 }))],
    say(reply, answer) {
      reply.response.write(": OPENROUTER PROCESSING\n\n");
      plainly("reasoning")(reply, answer);
    },
    tooLong: [400, said("This endpoint's maximum context length is 32768 tokens. However, you requested about 40000")],
    noCredit: [402, said("Insufficient credits. Add more using https://openrouter.ai/settings/credits", { code: 402 })],
  },
  {
    name: "Gemini through OpenRouter",
    rules: [wantsSignedIds],
    say(reply, answer) {
      const [call] = callsOf(answer);
      const signature = { type: "reasoning.encrypted", data: "c2lnbmVk", id: call?.id, index: 0 };
      if (call) reply.delta({ reasoning_details: [signature] });
      plainly("reasoning")(reply, answer);
    },
    tooLong: [400, said("The input token count (1200000) exceeds the maximum number of tokens allowed (1048576).")],
    noCredit: [402, said("Insufficient credits. Add more using https://openrouter.ai/settings/credits", { code: 402 })],
  },
  {
    name: "Qwen",
    rules: [],
    say(reply, answer) {
      reply.delta({ content: null, reasoning_content: answer.thought ?? "" });
      if (answer.text) reply.delta({ content: answer.text, reasoning_content: null });
      for (const { index, id, name, json } of callsOf(answer)) {
        reply.delta({ tool_calls: [{ index, id, function: { name, arguments: "" } }] });
        reply.delta({ tool_calls: [{ index, id: "", function: { name: "", arguments: json } }] });
      }
      reply.finish(endingOf(answer));
    },
    tooLong: [400, said("<400> InternalError.Algo.InvalidParameter: Range of input length should be [1, 204800]")],
    noCredit: [400, said("Access denied, please make sure your account is in good standing.", { code: "Arrearage" })],
    filtered: [400, said("Input data may contain inappropriate content.", { code: "data_inspection_failed" })],
    writtenCall: "<tool_call>\n<function=todo_write>",
  },
  {
    name: "xAI",
    rules: [],
    say(reply, answer) {
      if (answer.text) reply.delta({ content: answer.text });
      // Whole calls, without a number or an id.
      const tool_calls = callsOf(answer).map(({ name, json }) => ({ function: { name, arguments: json } }));
      if (tool_calls.length > 0) reply.delta({ tool_calls });
      // It never says why it ended.
      reply.response.end("data: [DONE]\n\n");
    },
    tooLong: [
      400,
      {
        code: "Client specified an invalid argument",
        error: "This model's maximum prompt length is 131072 but the request contains 140000 tokens.",
      },
    ],
    noCredit: [
      403,
      { error: "Your team has either used all available credits or reached its monthly spending limit." },
    ],
  },
  {
    name: "SiliconFlow",
    rules: [],
    say(reply, answer) {
      reply.delta({ reasoning_content: answer.thought ?? "" });
      if (answer.text) reply.delta({ content: answer.text });
      for (const { index, id, name, json } of callsOf(answer)) {
        // Each piece has an id of its own.
        for (const [place, piece] of [json.slice(0, 5), json.slice(5, 9), json.slice(9)].entries()) {
          const named = place === 0 && { name };
          reply.delta({ tool_calls: [{ index, id: `${id}-${place}`, function: { ...named, arguments: piece } }] });
        }
      }
      reply.finish(endingOf(answer));
    },
    tooLong: [
      400,
      { code: 20015, message: "length of prompt_tokens (34000) must be less than max_seq_len (32768).", data: null },
    ],
    noCredit: [403, { code: 30001, message: "Sorry, your account balance is insufficient" }],
  },
  {
    name: "Anthropic",
    address: "https://api.anthropic.com/v1",
    rules: [
      wantsMessagesInOrder,
      refusesMovedThoughts,
      refusesWish('"adaptive"', "adaptive thinking is not supported on this model"),
    ],
    say(reply, { thought = "", text = "", calls = [] }, request) {
      const blocks: object[][] = [];
      const think = (delta: string) =>
        blocks.push([
          { type: "thinking", thinking: "" },
          { type: "thinking_delta", thinking: delta },
          { type: "signature_delta", signature: signatureAfter(request, blocks.length) },
        ]);
      think(thought);
      if (text)
        blocks.push([
          { type: "text", text: "" },
          { type: "text_delta", text },
        ]);
      for (const [place, { name, args }] of calls.entries()) {
        if (place > 0) think("And this.");
        const begun = { type: "tool_use", id: `toolu_${place}`, name, input: {} };
        blocks.push([begun, { type: "input_json_delta", partial_json: JSON.stringify(args) }]);
      }
      reply.event({ type: "message_start", message: { usage: { input_tokens: 9, cache_read_input_tokens: 9_000 } } });
      for (const [index, [content_block, ...deltas]] of blocks.entries()) {
        reply.event({ type: "content_block_start", index, content_block });
        for (const delta of deltas) reply.event({ type: "content_block_delta", index, delta });
      }
      reply.event({ type: "message_delta", delta: { stop_reason: calls.length > 0 ? "tool_use" : "end_turn" } });
      reply.response.end();
    },
    tooLong: [400, said("prompt is too long: 213462 tokens > 200000 maximum")],
    noCredit: [400, said("Your credit balance is too low to access the API. Please go to Plans & Billing")],
  },
  {
    name: "OpenAI",
    rules: [
      wantsToolsAtResponses,
      wantsItemsInOrder,
      refusesWish(
        '"summary":"auto"',
        "Your organization must be verified to generate reasoning summaries.",
        "reasoning.summary",
      ),
    ],
    say(reply, answer, { path }) {
      if (path !== "/v1/responses") return plainly()(reply, answer);
      const { thought, text, calls = [] } = answer;
      if (thought) {
        reply.event({ type: "response.reasoning_summary_text.delta", delta: thought });
        reply.event({ type: "response.output_item.done", item: REASONING });
      }
      if (text) reply.event({ type: "response.output_text.delta", delta: text });
      for (const [output_index, { name, args }] of calls.entries()) {
        const item = { type: "function_call", call_id: `call_${output_index}`, name, arguments: "" };
        reply.event({ type: "response.output_item.added", output_index, item });
        const delta = JSON.stringify(args);
        reply.event({ type: "response.function_call_arguments.delta", output_index, delta });
      }
      reply.event({ type: "response.completed", response: { usage: { input_tokens: 9_000 } } });
      reply.response.end();
    },
    tooLong: [400, said("Your input exceeds the context window of this model.", { code: "context_length_exceeded" })],
    noCredit: [429, said("You exceeded your current quota, check your plan.", { code: "insufficient_quota" })],
  },
];

const REASONING = { type: "reasoning", id: "rs_1", summary: [], encrypted_content: "gAAAA" };
const FOLLOW_UPS = JSON.stringify(["A", "B", "C"].map((prompt) => ({ prompt })));
const TODO = { name: "todo_write", args: { goal: "Sum up", items: [{ subject: "Look", status: "pending" }] } };
const CALLS: Record<number, PlayedAnswer["calls"]> = {
  2: ["a.txt", "b.txt"].map((path) => ({ name: "write", args: { path, content: "A note" } })),
  3: [{ name: "bm_screenshot", args: {} }],
  7: [{ name: "bm_tabs", args: {} }],
};

/** The number in the last message that a person wrote, and whether tools have answered since. */
export function playedTurnOf({ messages }: ModelRequest) {
  const numberIn = (content: unknown) => Number(/Turn (\d+)/.exec(JSON.stringify(content))?.[1] ?? 0);
  const asked = messages.findLastIndex(({ role, content }) => role === "user" && numberIn(content) > 0);
  return {
    turn: numberIn(messages[asked]?.content),
    hasResults: /"(tool|tool_result|function_call_output)"/.test(JSON.stringify(messages.slice(asked))),
  };
}

/** Answers "Turn 3" with that turn's calls and, after their results, with "Answer 3". Returns why it refuses. */
export function playTurn(service: PlayedService, request: ModelRequest, reply: Reply): unknown {
  if (!request.tools) return void service.say(reply, { text: FOLLOW_UPS }, request);
  for (const rule of service.rules) {
    const [status, body] = rule(request) ?? [];
    if (!status) continue;
    reply.refuse(status, body);
    return body;
  }
  const { turn, hasResults } = playedTurnOf(request);
  if (hasResults) service.say(reply, { thought: "So.", text: `Answer ${turn}` }, request);
  else service.say(reply, { ...(turn % 2 === 0 && { thought: "Hm." }), calls: CALLS[turn] ?? [TODO] }, request);
  return undefined;
}
