import { sum, sumBy } from "es-toolkit";
import { expect, onTestFinished, test, vi } from "vitest";
import {
  answerFieldsFor,
  answerIn,
  liveThread,
  type ModelRequest,
  type ModelServer,
  PLAYED_SERVICES,
  type PlayedAnswer,
  type PlayedService,
  playedTurnOf,
  playTurn,
  Reply,
  startModelServer,
  usualAnswersTo,
} from "../../../testing/index.ts";
import { signedInAgent } from "../../../testing/testAgent.fixture.ts";

/** What is sent to the service's own address comes to the played one. */
function aiAt({ address, name }: PlayedService, server: ModelServer) {
  const { fetch } = globalThis;
  const send = (url: string, request: RequestInit) => fetch(url.replace(`${address}`, server.address), request);
  if (address) vi.stubGlobal("fetch", send);
  const models = [name, `${name} large`, "another"].map((id) => ({ id }));
  server.list = (response) => response.end(JSON.stringify({ data: models }));
  onTestFinished(() => void vi.unstubAllGlobals());
  return { address: address ?? server.address, key: "sk-own" };
}

/** The first half of an answer, and then nothing more. */
function beginToSay(service: PlayedService, answer: PlayedAnswer, request: ModelRequest, { response }: Reply): void {
  const said: string[] = [];
  const [write, end] = [(text: string) => said.push(text), () => {}];
  service.say(new Reply(Object.assign(Object.create(response), { write, end })), answer, request);
  response.write(said.slice(0, Math.ceil(said.length / 2)).join(""));
}

test.each(PLAYED_SERVICES)("ten turns with tools run on $name", async (service) => {
  const refused: unknown[] = [];
  let outage = 0;
  let overflow = 0;
  let written = 0;
  let sessionId = "";
  const stop = () => window.control("session", "stop", { id: sessionId });
  const server = await startModelServer((request, reply) => {
    const { turn, hasResults } = playedTurnOf(request);
    if (service.filtered && JSON.stringify(request).includes("AWFUL")) return reply.refuse(...service.filtered);
    if (turn === 2 && !hasResults && service.writtenCall && written++ === 0) return reply.say(service.writtenCall);
    if (turn === 4 && hasResults) {
      beginToSay(service, { thought: "So.", text: "Half an answer. ".repeat(20) }, request, reply);
      return setTimeout(stop, 50);
    }
    if (turn === 5 && hasResults && outage++ < 3) return reply.refuse(503);
    if (turn === 6 && request.tools) return reply.refuse(...service.noCredit);
    if (turn === 8 && hasResults && overflow++ === 0) return reply.refuse(...service.tooLong);
    refused.push(playTurn(service, request, reply) ?? []);
  });
  onTestFinished(server.close);
  const options = { isScripted: false, ai: aiAt(service, server) };
  const { agent, home, window: firstWindow } = await signedInAgent(options);
  let window = firstWindow;
  agent.serveBrowser = (port) => {
    port.on("message", ({ requestId, tool }) => {
      // It never answers, and the user has enough of it.
      if (tool === "browser_tabs") return void stop();
      const result = tool === "browser_screenshot" ? { screenshotData: btoa("\xff\xd8\xff") } : { pageId: "own" };
      port.postMessage({ requestId, ok: true, result });
    });
  };

  const told: string[] = [];
  async function ask(input: string | null, fields: object = {}) {
    const from = window.envelopes.length;
    const last = await window.run(input, { ...(sessionId && { sessionId }), ...fields });
    sessionId = last.sessionId;
    const error = window.envelopes.slice(from).find(({ event }) => event.type === "RUN_ERROR")?.event;
    const answer = answerIn(liveThread(window.envelopes), last.turnId);
    told.push(`${Object(error).errorCode ?? Object(last.event).status ?? answer}`);
  }
  for (let turn = 1; turn <= 8; turn++) {
    await ask(`Turn ${turn}`);
    if (turn === 5) await ask(null, { requestKind: "regenerate" });
  }
  if (service.filtered) await ask("An AWFUL word");
  agent.kill();
  ({ window } = await signedInAgent({ ...options, home }));
  await ask("Turn 9");
  // What its model gave never goes missing.
  expect(JSON.stringify(refused)).not.toMatch(/missing|passed back with tool calls/i);
  await ask("Turn 10", { modelRef: `${service.name} large` });
  const answers = (...turns: number[]) => turns.map((turn) => `Answer ${turn}`);
  expect({ told, refused: refused.flat() }).toEqual({
    told: [
      ...answers(1, 2, 3),
      "interrupted",
      "MODEL_SERVICE_FAILED",
      "Answer 5",
      "MODEL_QUOTA_EXHAUSTED",
      "interrupted",
      ...answers(8),
      ...(service.filtered ? ["MODEL_REQUEST_REFUSED"] : []),
      ...answers(9, 10),
    ],
    refused: expect.any(Array),
  });
  expect(JSON.stringify(refused)).not.toMatch(/Unknown name|Out of order/);
  // Within a turn, only the summary has changed what came before.
  expect(JSON.stringify(refused).match(/different conversation/g)?.length ?? 0).toBeLessThanOrEqual(1);
  // Each of its rules is learnt once, then again after the restart and for the other model.
  expect(refused.flat().length).toBeLessThanOrEqual(3 * service.rules.length);
});

const QUESTION = {
  name: "request_user_waiting",
  args: { waitingId: "w1", cards: [{ id: "c1", title: "Which one?" }] },
};

// Through OpenRouter, Gemini takes no calls of the same turn but its own.
const TAKING_OVER = PLAYED_SERVICES.filter(({ name }) => name !== "Gemini through OpenRouter");

test.each(TAKING_OVER)("a turn that another model has begun goes on on $name", async (service) => {
  const refused: unknown[] = [];
  const server = await startModelServer((request, reply) => {
    if (request.tools && request.model === "another") return service.say(reply, { calls: [QUESTION] }, request);
    refused.push(playTurn(service, request, reply) ?? []);
  });
  onTestFinished(server.close);
  const { window } = await signedInAgent({ isScripted: false, ai: aiAt(service, server) });
  const asked = await window.run("Turn 1", { modelRef: "another" });
  const fields = { ...answerFieldsFor(asked), answers: usualAnswersTo(asked), modelRef: service.name };
  const { turnId } = await window.run(null, fields);
  expect(answerIn(liveThread(window.envelopes), turnId)).toBe("Answer 1");
  expect(refused.flat().length).toBeLessThanOrEqual(service.rules.length);
});

const BEGUN = { type: "message_start", message: { usage: { input_tokens: 9 } } };
const ended = (stop_reason: string) => ({ type: "message_delta", delta: { stop_reason } });
const failed = (code: string, message = "") => ({ type: "response.failed", response: { error: { code, message } } });
const incomplete = (reason: string) => ({
  type: "response.incomplete",
  response: { incomplete_details: { reason } },
});

test.each<[errorCode: string, name: string, ...events: object[]]>([
  ["MODEL_CONNECTION_LOST", "Anthropic", BEGUN],
  ["MODEL_SERVICE_FAILED", "Anthropic", BEGUN, { type: "error", error: { type: "overloaded_error" } }],
  ["MODEL_REQUEST_REFUSED", "Anthropic", BEGUN, ended("refusal")],
  ["MODEL_ANSWER_CUT_OFF", "Anthropic", BEGUN, ended("max_tokens")],
  ["CONTEXT_OVERFLOW", "Anthropic", BEGUN, ended("model_context_window_exceeded")],
  ["MODEL_CONNECTION_LOST", "OpenAI", { type: "response.created", response: {} }],
  ["MODEL_SERVICE_FAILED", "OpenAI", failed("server_error")],
  ["MODEL_RATE_LIMITED", "OpenAI", failed("rate_limit_exceeded")],
  ["CONTEXT_OVERFLOW", "OpenAI", failed("rate_limit_exceeded", "Request too large: Limit 30000, Requested 35364.")],
  ["MODEL_REQUEST_REFUSED", "OpenAI", failed("invalid_prompt", "Flagged as potentially violating our usage policy.")],
  ["MODEL_REQUEST_REFUSED", "OpenAI", incomplete("content_filter")],
  ["MODEL_ANSWER_CUT_OFF", "OpenAI", incomplete("max_output_tokens")],
  ["CONTEXT_OVERFLOW", "OpenAI", { type: "error", code: "context_length_exceeded", message: "" }],
  ["MODEL_QUOTA_EXHAUSTED", "OpenAI", { type: "error", error: { code: "insufficient_quota" } }],
])("%s is told when the stream of %s ends so", async (errorCode, name, ...events) => {
  const service = PLAYED_SERVICES.find((it) => it.name === name) as PlayedService;
  const server = await startModelServer(({ path }, reply) => {
    if (path === "/v1/chat/completions") return reply.refuse(400, { error: { message: "Use /v1/responses" } });
    for (const event of events) reply.event(event);
    reply.response.end();
  });
  onTestFinished(server.close);
  const { window } = await signedInAgent({ isScripted: false, ai: aiAt(service, server) });
  await window.run("Hello");
  expect(window.envelopes.find(({ event }) => event.type === "RUN_ERROR")?.event).toMatchObject({ errorCode });
});

test.each([
  { message: 'model "gpt-6" is not accessible via the /chat/completions endpoint', code: "unsupported_api_for_model" },
  { message: "The chatCompletion operation does not work with the specified model", code: "OperationNotSupported" },
])("a model is asked at /responses when its gateway says $code", async (error) => {
  const service = PLAYED_SERVICES.find(({ name }) => name === "OpenAI") as PlayedService;
  const server = await startModelServer((request, reply) => {
    if (request.path === "/v1/chat/completions") reply.refuse(400, { error });
    else service.say(reply, { text: "Hello" }, request);
  });
  onTestFinished(server.close);
  const { window } = await signedInAgent({ isScripted: false, ai: { address: server.address, key: "sk-own" } });
  const { turnId } = await window.send("Hello");
  await window.until("TURN_FINALIZED");
  expect(answerIn(liveThread(window.envelopes), turnId)).toBe("Hello");
});

test.each<[complaint: string, isGiven: (request: ModelRequest) => boolean]>([
  ["max_tokens: Field required", (request) => Number(Object(request).max_tokens) > 0],
  [
    "Function call is missing a thought_signature in functionCall parts.",
    ({ messages }) =>
      messages.every(
        ({ tool_calls: [call] = [] }) => !call || /"thought_signature":"s/.test(JSON.stringify(Object(call).function)),
      ),
  ],
])("a gateway is given what it doesn't add for its model: %s", async (message, isGiven) => {
  const server = await startModelServer((request, reply) => {
    if (!isGiven(request)) reply.refuse(400, { error: { message } });
    else if (!request.tools || request.messages.at(-1)?.role === "tool") reply.say("Hello");
    else reply.say({ kind: "tool", name: "read", args: { path: "a.txt" } });
  });
  onTestFinished(server.close);
  const { window } = await signedInAgent({ isScripted: false, ai: { address: server.address, key: "sk-own" } });
  const { turnId } = await window.send("Hello");
  await window.until("TURN_FINALIZED");
  expect(answerIn(liveThread(window.envelopes), turnId)).toBe("Hello");
});

test("Gemini can tell an MCP server's tool what it needs", async () => {
  const server = await startModelServer(({ tools = [], messages }, reply) => {
    const { parameters } = Object(tools.find((tool) => tool.function.name === "tool_action")?.function);
    if (!parameters || messages.at(-1)?.role === "tool") return reply.say("[]");
    // An object stays empty when nothing says what may stand in it.
    const given = parameters.properties.arguments.type === "string" ? '{"sku":"A-1"}' : {};
    reply.say({ kind: "tool", name: "tool_action", args: { toolName: "mcp:shop#stock", arguments: given } });
  });
  onTestFinished(server.close);
  server.list = (response) => response.end(JSON.stringify({ data: [{ id: "google/gemini-3" }] }));
  const { window } = await signedInAgent({ isScripted: false, ai: { address: server.address, key: "sk-own" } });
  const { sessionId } = await window.send("How many?");
  await window.until("TURN_FINALIZED");
  const parts = (await window.snapshot(sessionId)).messages.flatMap((message) => message.parts);
  expect(parts.find(({ type }) => type === "tool-call")).toMatchObject({ input: { arguments: { sku: "A-1" } } });
});

test("behind a gateway without /responses, such a model uses tools without thinking", async () => {
  const asked: [path: string, keepsForSession: boolean][] = [];
  const server = await startModelServer((request, reply) => {
    if (!request.tools) return reply.say("[]");
    asked.push([request.path, "prompt_cache_key" in request]);
    if (request.path === "/v1/responses") return reply.response.writeHead(404).end("404 page not found");
    if ("reasoning_effort" in request) return reply.say("Hello");
    reply.refuse(400, { error: { message: "Use /v1/responses or set reasoning_effort to 'none'." } });
  });
  onTestFinished(server.close);
  const { window } = await signedInAgent({ isScripted: false, ai: { address: server.address, key: "sk-own" } });
  const { turnId } = await window.send("Hello");
  await window.until("TURN_FINALIZED");
  expect(answerIn(liveThread(window.envelopes), turnId)).toBe("Hello");
  expect(asked).toEqual([
    ["/v1/chat/completions", false],
    ["/v1/responses", true],
    ["/v1/chat/completions", false],
  ]);
});

test("what fifty steps on Claude send costs less than a third of its price", async () => {
  const service = PLAYED_SERVICES.find(({ name }) => name === "Anthropic") as PlayedService;
  const todo = { name: "todo_write", args: { goal: "Sum up", items: [{ subject: "Look", status: "pending" }] } };
  const server = await startModelServer((request, reply) => {
    const steps = JSON.stringify(request.messages).split('"tool_result"').length - 1;
    service.say(reply, request.tools && steps < 49 ? { thought: "Hm.", calls: [todo] } : { text: "[]" }, request);
  });
  onTestFinished(server.close);
  const { window } = await signedInAgent({ isScripted: false, ai: aiAt(service, server) });
  await Promise.all([window.until("TURN_FINALIZED"), window.send("Hello")]);

  const asked = server.requests.filter(({ tools }) => tools);
  const texts = asked.map(({ tools, system, messages }) => JSON.stringify([tools, system, messages]).slice(0, -2));
  const prices = texts.map((text, place) => {
    const isKept = "cache_control" in Object(asked[place]) && text.startsWith(texts[place - 1] ?? text);
    const read = isKept ? (texts[place - 1]?.length ?? 0) : 0;
    return 0.1 * read + 1.25 * (text.length - read);
  });
  expect(texts).toHaveLength(50);
  expect(sum(prices)).toBeLessThan(sumBy(texts, (text) => text.length) / 3);
});
