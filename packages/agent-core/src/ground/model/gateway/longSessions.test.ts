import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { call, think } from "../../../scripted/Scene.ts";
import { answerIn, liveThread, type ModelRequest, type Reply, startModelServer } from "../../../testing/index.ts";
import { companyFolderIn, freshHome, signedInAgent } from "../../../testing/testAgent.fixture.ts";

const RULE = "Never touch SKU B0X2.";
const CHARACTERS_A_TOKEN = 4;
/** After them a turn's last word has been said. */
const FOLLOW_UPS = JSON.stringify(["A", "B", "C"].map((prompt) => ({ prompt })));

const sizeOf = ({ messages, tools }: ModelRequest) =>
  Math.ceil(JSON.stringify([messages, tools]).length / CHARACTERS_A_TOKEN);

/** A model with a small window that sums up only what it is given. */
async function agentWithWindow(windowTokens: number, { isListed = false, refuses = false, isOllama = false }) {
  const asked: ModelRequest[] = [];
  const server = await startModelServer((request, reply) => {
    const text = JSON.stringify(request.messages);
    if (text.includes("Sum up the earlier part")) return reply.say(`Rules: ${text.includes(RULE) ? RULE : "none"}`);
    if (!request.tools) return reply.say(FOLLOW_UPS);
    asked.push(request);
    const tokens = sizeOf(request);
    if (tokens > windowTokens && refuses) return reply.refuse(400, { error: { code: "context_length_exceeded" } });
    if (isOllama) reply.event({ system_fingerprint: "fp_ollama", choices: [] });
    reply.write("x".repeat(6_000));
    reply.delta({}, "stop");
    const usage = { prompt_tokens: Math.min(tokens, windowTokens) };
    reply.response.end(`data: ${JSON.stringify({ choices: [], usage })}\n\ndata: [DONE]\n\n`);
  });
  onTestFinished(server.close);
  const context_length = windowTokens;
  server.list = (response, path) => {
    const isLoaded = isOllama && path === "/api/ps";
    const list = isLoaded
      ? { models: [{ name: "small:latest", context_length }] }
      : { data: [{ id: "small", ...(isListed && { context_length }) }] };
    response.end(JSON.stringify(list));
  };
  const { window } = await signedInAgent({ isScripted: false, ai: { address: server.address, key: "k" } });
  return { window, asked, overflows: () => asked.filter((request) => sizeOf(request) > windowTokens).length };
}

test.each([
  { what: "says how much it takes", service: { isListed: true }, overflowing: 0 },
  { what: "refuses what is too long", service: { refuses: true }, overflowing: 1 },
  { what: "drops the beginning without a word, as Ollama does", service: { isOllama: true }, overflowing: 0 },
])(
  "what the user forbade at first holds forty turns later, with a service that $what",
  async ({ service, overflowing }) => {
    const { asked, window, overflows } = await agentWithWindow(20_000, service);
    const path = join(freshHome(), "prices.csv");
    const files = [{ name: "prices.csv", path }];
    const { sessionId } = await window.run(`${"Be friendly. ".repeat(700)}\n${RULE}`, { data: { context: { files } } });
    for (let turn = 2; turn <= 40; turn++) await window.run(`Question ${turn}`, { sessionId });
    const last = JSON.stringify(asked.at(-1)?.messages);
    expect([RULE, path, "Question 39"].filter((it) => !last.includes(it))).toEqual([]);
    expect(overflows()).toBeLessThanOrEqual(overflowing);
    expect(window.envelopes.filter(({ event }) => event.type === "RUN_ERROR")).toEqual([]);
  },
  60_000,
);

test("whoever runs Ollama as it comes is told what to set, and goes on with the whole chat once that is done", async () => {
  let context_length = 32_000;
  const server = await startModelServer(({ tools }, reply) => {
    reply.event({ system_fingerprint: "fp_ollama", choices: [{ delta: { content: "" } }] });
    // Its window is full before a word is said.
    if (tools && context_length === 4_096) reply.finish("length");
    else reply.say(tools ? "Good day" : FOLLOW_UPS);
  });
  onTestFinished(server.close);
  server.list = (response) => response.end(JSON.stringify({ models: [{ name: "qwen3:8b", context_length }] }));
  const ai = { address: server.address, key: "k", model: "qwen3:8b" };
  const { window } = await signedInAgent({ isScripted: false, ai });
  const rules = "Be friendly. ".repeat(200);
  const { sessionId } = await window.run(rules);
  context_length = 4_096;
  await window.run("Hello", { sessionId });
  expect(window.envelopes.find(({ event }) => event.type === "RUN_ERROR")?.event).toMatchObject({
    message: expect.stringContaining("OLLAMA_CONTEXT_LENGTH"),
  });
  context_length = 32_000;
  const { turnId } = await window.run(null, { sessionId, requestKind: "regenerate" });
  expect(answerIn(liveThread(window.envelopes), turnId)).toBe("Good day");
  expect(JSON.stringify(server.requests.findLast(({ tools }) => tools))).toContain(rules);
});

const TODO = call("todo_write", { goal: "Sum up", items: [{ id: "1", title: "Look", status: "pending" }] });

/** As a service does that skips thoughts from before the user's last word, and takes a picture for 1,000 tokens. */
function countOf({ messages, tools }: ModelRequest): number {
  const asked = messages.findLastIndex(({ role }) => role === "user");
  const read = messages.map((message, place) => ({ ...message, ...(place < asked && { reasoning_content: "" }) }));
  return Math.ceil(JSON.stringify([read, tools]).replace(/data:image[^"]*/g, "x".repeat(4_000)).length / 4);
}

test.each(["between marks", "in a field of their own"])(
  "a talk of thirty messages, long thoughts %s and three pictures is summed up only when the window is nearly full",
  async (place) => {
    const thoughts = "Let me think about it again. ".repeat(207);
    const counts: number[] = [];
    const countsAtSummary: number[] = [];
    const server = await startModelServer((request, reply) => {
      if (JSON.stringify(request.messages).includes("Sum up the earlier part"))
        countsAtSummary.push(counts.at(-1) ?? 0);
      if (!request.tools) return reply.say(FOLLOW_UPS);
      counts.push(countOf(request));
      reply.write(place === "between marks" ? `<think>${thoughts}</think>\n` : think(thoughts));
      const hasTool = counts.length % 3 === 0 && request.messages.at(-1)?.role === "user";
      reply.write(hasTool ? TODO : "Words of an answer. ".repeat(75));
      reply.delta({}, hasTool ? "tool_calls" : "stop");
      const usage = { prompt_tokens: counts.at(-1) };
      reply.response.end(`data: ${JSON.stringify({ choices: [], usage })}\n\ndata: [DONE]\n\n`);
    });
    onTestFinished(server.close);
    server.list = (response) => response.end(JSON.stringify({ data: [{ id: "small", context_length: 20_000 }] }));
    const { home, window } = await signedInAgent({ isScripted: false, ai: { address: server.address, key: "k" } });
    const path = join(freshHome(), "shoe.png");
    writeFileSync(path, "GIF89a".repeat(10_000));
    const { sessionId } = await window.run("Hello");
    for (let turn = 2; turn <= 30; turn++) {
      const files = turn <= 4 ? [{ name: "shoe.png", path, mimeType: "image/png" }] : [];
      await window.run(`Question ${turn}`, { sessionId, data: { context: { files } } });
    }
    expect(countsAtSummary.length).toBeGreaterThan(0);
    expect(Math.min(...countsAtSummary)).toBeGreaterThan((place === "between marks" ? 0.7 : 0.75) * 20_000);
    const folder = join(companyFolderIn(home), "logs");
    const logs = readdirSync(folder).map((name) => readFileSync(join(folder, name), "utf8"));
    expect(logs.join("")).toMatch(
      /"summing up a session",.*"tokens":1\d{4},"limit":20000,"limitKnownFrom":"its service"/,
    );
  },
);

test("a model that needs more steps than a turn has is told so behind its last result, and only there", async () => {
  const told: number[] = [];
  let asked = 0;
  const server = await startModelServer(({ messages, tools }, reply) => {
    if (!tools) return reply.say(FOLLOW_UPS);
    asked++;
    const isLast = `${messages.at(-1)?.content}`.includes("are used up");
    if (JSON.stringify(messages).includes("are used up")) told.push(asked);
    reply.say(isLast || asked > 50 ? "12 of 30 pages" : asked === 49 ? call("no_such_tool", {}) : TODO);
  });
  onTestFinished(server.close);
  const { window } = await signedInAgent({ isScripted: false, ai: { address: server.address, key: "k" } });
  const { sessionId } = await window.run("Read 30 pages");
  await window.run("Go on", { sessionId });
  expect([told, asked, window.envelopes.some(({ event }) => event.type === "RUN_ERROR")]).toEqual([[50], 51, false]);
});

const THOUGHTS = "Let me think about it again. ".repeat(100);

test.each([
  ["", { reasoning_content: THOUGHTS }],
  [" and signs it", { reasoning: THOUGHTS, reasoning_details: [{ type: "reasoning.text", text: THOUGHTS }] }],
])(
  "a model that thinks much%s reads forty pages in one turn, each to its end, and still knows the user's answer",
  async (_how, thoughts) => {
    const path = join(freshHome(), "orders.txt");
    const lacking: number[] = [];
    let pages = 0;
    const server = await startModelServer((request, reply) => {
      if (!request.tools) return reply.say(FOLLOW_UPS);
      if (sizeOf(request) > 32_000) return reply.refuse(400, { error: { code: "context_length_exceeded" } });
      if (request.messages.length === 2)
        return reply.say(call("request_user_waiting", { cards: [{ title: "Any rule?" }] }));
      const text = JSON.stringify(request.messages);
      if (!text.includes(RULE) || (pages > 0 && !text.includes(`Page ${pages}.`))) lacking.push(pages);
      writeFileSync(path, `${"An order. ".repeat(900)}Page ${++pages}.`);
      reply.delta(thoughts);
      reply.say(pages <= 40 ? call("read", { path }) : "All read");
    });
    onTestFinished(server.close);
    const { window } = await signedInAgent({ isScripted: false, ai: { address: server.address, key: "k" } });
    const asked = await window.run("Read them", { data: { context: { files: [{ name: "orders.txt", path }] } } });
    const [card] = asked.event.type === "WAITING_REQUESTED" ? asked.event.cards : [];
    await window.answer(asked, [{ cardId: card?.id ?? "", freeText: `${"Be friendly. ".repeat(50)}${RULE}` }]);
    expect([lacking, pages, window.envelopes.some(({ event }) => event.type === "RUN_ERROR")]).toEqual([[], 41, false]);
  },
);

test("of ten long pages that are read at once, each price is known", async () => {
  const home = freshHome();
  const files = Array.from({ length: 10 }, (_, page) => {
    const path = join(home, `${page}.txt`);
    writeFileSync(path, `${"很好的商品。".repeat(200)}Price ${page}.${"很好的商品。".repeat(3_000)}`);
    return { name: `${page}.txt`, path };
  });
  const read = files.map(({ path }) => call("read", { path, length: 60_000 }));
  let known = "";
  const server = await startModelServer((request, reply) => {
    if (!request.tools) return reply.say(FOLLOW_UPS);
    known = JSON.stringify(request.messages);
    reply.say(...(request.messages.length === 2 ? read : ["Page 3 is best"]));
  });
  onTestFinished(server.close);
  server.list = (response) => response.end(JSON.stringify({ data: [{ id: "usual", context_length: 64_000 }] }));
  const { window } = await signedInAgent({ isScripted: false, ai: { address: server.address, key: "k" } });
  await window.run("Compare them", { data: { context: { files } } });
  expect(files.filter((_, page) => !known.includes(`Price ${page}.`))).toEqual([]);
  expect(known).toContain("more characters left out");
});

test("of a text that fills another model's window, a summary has the beginning and the end", async () => {
  const summaries: string[] = [];
  const server = await startModelServer((request, reply) => {
    const text = JSON.stringify(request.messages);
    if (sizeOf(request) > (request.model === "small" ? 16_000 : 100_000)) return reply.refuse(413);
    if (text.includes("Sum up the earlier part")) summaries.push(text);
    reply.say(request.tools ? "Yes" : FOLLOW_UPS);
  });
  onTestFinished(server.close);
  const list = { small: 16_000, large: 100_000 };
  const data = Object.entries(list).map(([id, context_length]) => ({ id, context_length }));
  server.list = (response) => response.end(JSON.stringify({ data }));
  const { window } = await signedInAgent({ isScripted: false, ai: { address: server.address, key: "k" } });
  const { sessionId } = await window.run(`Be friendly. ${"x".repeat(200_000)} ${RULE}`, { modelRef: "large" });
  await window.run("Go on", { sessionId, modelRef: "small" });
  expect(summaries).toEqual([expect.stringMatching(new RegExp(`Be friendly.*${RULE}`, "s"))]);
});

test.each([
  ["also refuses the shorter request", 400],
  ["is away after that", 402],
])("a word that a service refuses takes neither earlier turns nor window when it %s", async (_then, status) => {
  const asked: ModelRequest[] = [];
  const server = await startModelServer((request, reply) => {
    if (!request.tools)
      return reply.say(JSON.stringify(request.messages).includes("Sum up") ? "A summary" : FOLLOW_UPS);
    asked.push(request);
    if (/Some word/.test(`${request.messages.at(-1)?.content}`)) {
      return reply.refuse(JSON.stringify(request.messages).includes("A summary") ? status : 400, { error: "No." });
    }
    reply.say("x".repeat(20_000));
  });
  onTestFinished(server.close);
  const { window } = await signedInAgent({ isScripted: false, ai: { address: server.address, key: "k" } });
  const { sessionId } = await window.run(RULE);
  for (let turn = 2; turn <= 5; turn++) await window.run(`Question ${turn}`, { sessionId });
  await window.run("Some word", { sessionId });
  expect(window.envelopes.findLast(({ event }) => event.type === "RUN_ERROR")?.event).toMatchObject({
    errorCode: status === 400 ? "MODEL_REQUEST_REFUSED" : "MODEL_QUOTA_EXHAUSTED",
  });
  await window.run("Another", { sessionId });
  const [whole = 0, shorter = 0, next = 0] = asked.slice(-3).map(sizeOf);
  expect([shorter < whole / 2, next >= whole]).toEqual([true, true]);
});

test.each([
  "The service refuses it.",
  "The answer ends with a refusal.",
  "The user stops it before that.",
  "The user answers with it.",
])("a long chat outlives a refused word, and knows what was done and said before and after it. %s", async (how) => {
  const note = (content: string) => call("write", { path: "refund.txt", content });
  const question = call("request_user_waiting", { cards: [{ title: "How much?" }] });
  const rounds = [note("Paid"), how.includes("answers") ? question : note("An AWFUL customer")];
  const answered: string[] = [];
  let refusals = 0;
  const server = await startModelServer((request, reply) => {
    const text = JSON.stringify(request.messages);
    if (text.includes("AWFUL")) {
      refusals++;
      const hangs = how.includes("stops") && refusals === 1;
      if (how.includes("ends")) return reply.finish("refusal");
      return hangs || reply.refuse(400, { error: { code: "data_inspection_failed" } });
    }
    if (!request.tools) return reply.say(text.includes("Sum up the earlier part") ? "A summary" : FOLLOW_UPS);
    if (`${request.messages.at(-1)?.content}`.startsWith(RULE)) return reply.refuse(402);
    answered.push(text);
    reply.say(rounds.shift() ?? "x".repeat(20_000));
  });
  onTestFinished(server.close);
  server.list = (response) => response.end(JSON.stringify({ data: [{ id: "small", context_length: 32_000 }] }));
  const { window } = await signedInAgent({ isScripted: false, ai: { address: server.address, key: "k" } });
  const { sessionId } = await window.send("Refund both");
  if (how.includes("answers")) {
    await window.answer(await window.until("WAITING_REQUESTED"), [
      { cardId: "How much?", freeText: "AWFUL, so 9 EUR" },
    ]);
  }
  await expect.poll(() => refusals).toBeGreaterThan(0);
  if (how.includes("stops")) await window.control("session", "stop", { id: sessionId });
  await expect.poll(async () => (await window.snapshot(sessionId)).detail.status).toMatch(/failed|interrupted/);
  await window.run(RULE, { sessionId });
  await window.run("Go on", { sessionId });
  expect(answered.at(-1)).toMatch(new RegExp(`Refund both.*Paid.*Ask the user before.*${RULE}.*Go on`));
  const refusalsByThen = refusals;
  for (let turn = 4; turn <= 12; turn++) await window.run(`Question ${turn}`, { sessionId });
  expect([answered.length, refusals]).toEqual([2 + 10, refusalsByThen]);
});

test.each<[how: string, failures: number, fail: (reply: Reply) => void]>([
  ["is busy once", 1, (reply) => reply.refuse(503)],
  [
    "breaks off once",
    1,
    (reply) => {
      reply.write("From");
      reply.response.end();
    },
  ],
  ["is refused for a word", 1, (reply) => reply.refuse(400, { error: { code: "data_inspection_failed" } })],
  ["is busy for longer than a person waits", 6, (reply) => reply.refuse(429)],
  ["never comes", Number.POSITIVE_INFINITY, (reply) => reply.refuse(500)],
])("what the user chose on a card outlives the summary that %s", async (_how, failures, fail) => {
  const options = ["Northwind", "Contoso"].map((label, place) => {
    return { id: `${place + 1}`, label, description: "It delivers within a week. ".repeat(14) };
  });
  const summarized: string[] = [];
  let known = "";
  const server = await startModelServer((request, reply) => {
    const text = JSON.stringify(request.messages);
    if (text.includes("Sum up the earlier part")) {
      summarized.push(text);
      return summarized.length <= failures ? fail(reply) : reply.say(`From ${/Contoso/.exec(text)}`);
    }
    if (!request.tools) return reply.say(FOLLOW_UPS);
    if (sizeOf(request) > 20_000) return reply.refuse(413);
    known = text;
    if (request.messages.length > 2) return reply.say("x".repeat(14_000));
    reply.say(call("request_user_waiting", { cards: [{ id: "q", title: "From whom?", options }] }));
  });
  onTestFinished(server.close);
  const { window } = await signedInAgent({ isScripted: false, ai: { address: server.address, key: "k" } });
  const asked = await window.run("Order shoes");
  const { sessionId } = await window.answer(asked, [{ cardId: "q", selectedOptionIds: ["2"] }]);
  for (let turn = 2; turn <= 9; turn++) await window.run(`Question ${turn}`, { sessionId });
  expect(known).toMatch(/From (whom\? )?Contoso.*Question 9/);
});

test("in a small window, forty steps in Chinese leave room for the newest page and for what the user has agreed to", async () => {
  const path = join(freshHome(), "orders.txt");
  writeFileSync(path, "很好的商品。".repeat(1_700));
  const seen: number[] = [];
  const agreed: string[] = [];
  let known = "";
  const server = await startModelServer(({ tools, messages }, reply) => {
    if (!tools) return reply.say(FOLLOW_UPS);
    const text = JSON.stringify([messages, tools]);
    const chinese = text.match(/[\u4e00-\u9fff]/g)?.length ?? 0;
    // Chinese takes about a token for each character.
    if (chinese * 0.9 + (text.length - chinese) / 4 > 32_000) {
      return reply.refuse(400, { error: { code: "context_length_exceeded" } });
    }
    known = text;
    const read = messages.findLast(({ role, content }) => role === "tool" && String(content).includes("很好"));
    if (read) seen.push(String(read.content).length);
    reply.delta({ reasoning_content: "我在比较供应商和价格，然后决定。".repeat(90) });
    const title = `${"请确认以下安排。".repeat(25)}SKU-${seen.length}？${"详细说明如下。".repeat(100)}`;
    if (seen.length >= agreed.length * 1.5)
      return reply.say(call("request_user_waiting", { cards: [{ id: "q", title }] }));
    const note = call("write", { path: `${seen.length}.md`, content: "记录价格。".repeat(78) });
    reply.say(...(seen.length < 46 ? [call("read", { path, length: 60_000 }), note] : ["Done"]));
  });
  onTestFinished(server.close);
  server.list = (response) => response.end(JSON.stringify({ data: [{ id: "small", context_length: 32_000 }] }));
  const { window } = await signedInAgent({ isScripted: false, ai: { address: server.address, key: "k" } });
  let last = await window.run("Read them", { data: { context: { files: [{ name: "orders.txt", path }] } } });
  while (last.event.type === "WAITING_REQUESTED") {
    agreed.push(`SKU-${seen.length}？`, `对，不超过 ${seen.length} 元。`);
    last = await window.answer(last, [{ cardId: "q", freeText: `${agreed.at(-1)}` }]);
  }
  expect([Math.min(...seen) > 1_000, agreed.filter((it) => !known.includes(it))]).toEqual([true, []]);
});
