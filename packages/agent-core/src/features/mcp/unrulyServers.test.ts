import { existsSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { freshHome } from "../../testing/testAgent.fixture.ts";
import { everythingIn, mcpAgent, NO_AUTHENTICATION } from "./mcpAgent.fixture.ts";

const SECRET = "hunter2-of-the-shop";

/** A server whose `list` and `call` give their results as JSON text. */
function serverWith({ list = "tools('{}')", call = "'{}'" }) {
  const script = `
    let lists = 0;
    const nested = (depth) => '{"a":'.repeat(depth) + "1" + "}".repeat(depth);
    const tools = (more) => '{"tools":[{"name":"do","inputSchema":{"type":"object","more":' + more + "}}]}";
    const notify = (method) => console.log(JSON.stringify({ jsonrpc: "2.0", method }));
    const said = (text, isError) => JSON.stringify({ content: [{ type: "text", text }], isError });
    const serverInfo = { name: "unruly", version: "1" };
    const results = {
      initialize: () => JSON.stringify({ protocolVersion: "2025-06-18", capabilities: { tools: {} }, serverInfo }),
      "tools/list": () => (lists++, ${list}),
      "tools/call": () => ${call},
    };
    require("node:readline").createInterface(process.stdin).on("line", (line) => {
      const { id, method } = JSON.parse(line);
      if (results[method]) console.log('{"jsonrpc":"2.0","id":' + id + ',"result":' + results[method]() + "}");
    });`;
  const transport = { kind: "stdio", command: process.execPath, args: ["-e", script] };
  return { name: "Unruly", transport, authentication: NO_AUTHENTICATION };
}

test("a command that prints without end is given up", async () => {
  const { setUp } = await mcpAgent();
  const transport = { kind: "stdio", command: "yes" };
  const { errorText } = await setUp("create", { name: "Yes", transport, authentication: NO_AUTHENTICATION });
  expect(errorText).toMatch(/^MCP_CONNECTION_UNAVAILABLE.*no MCP/);
});

test("a flood of notices that the tools have changed isn't answered one by one", async () => {
  const { setUp, act } = await mcpAgent();
  const flood = "Array(500).fill('notifications/tools/list_changed').forEach(notify)";
  await setUp("create", serverWith({ call: `(${flood}, said(String(lists)))` }));
  await act("mcp:unruly#do");
  expect(Number((await act("mcp:unruly#do")).data.text)).toBeLessThan(50);
});

test.each([
  ["too deep", "tools(nested(2000))"],
  ["endless", `tools(JSON.stringify("x".repeat(1e5))).replace("{", '{"nextCursor":"more",')`],
])("a list of tools that is %s isn't taken", async (_how, list) => {
  const { setUp } = await mcpAgent();
  expect((await setUp("create", serverWith({ list }))).errorText).toMatch(/^MCP_CATALOG_UNAVAILABLE/);
});

test("a result that is too deep is left out", async () => {
  const { setUp, act } = await mcpAgent();
  await setUp("create", serverWith({ call: `'{"structuredContent":' + nested(3000) + "}"` }));
  expect(await act("mcp:unruly#do")).toMatchObject({ ok: true, truncated: true });
});

const ORDER = '{"order":6921857361930284775}';

test.each([
  { said: "a long number", text: ORDER, record: ORDER, told: { text: ORDER } },
  {
    said: "nothing new",
    text: '{\n "name": "\\u8ba2\\u5355"}',
    record: '{"name":"订单"}',
    told: { structuredContent: { name: "订单" } },
  },
  { said: "a word more", text: "Sent", record: "{}", told: { text: "Sent", structuredContent: {} } },
])("of a text and the record beside it, what says more is told: $said", async ({ text, record, told }) => {
  const { setUp, act } = await mcpAgent();
  const result = `{"content":[{"type":"text","text":${JSON.stringify(text)}}],"structuredContent":${record}}`;
  await setUp("create", serverWith({ call: JSON.stringify(result) }));
  expect((await act("mcp:unruly#do")).data).toEqual({ ...told, folder: expect.anything() });
});

test("a result that is too long says so, and the server takes the next call", async () => {
  const { setUp, act } = await mcpAgent();
  const flooded = JSON.stringify(join(freshHome(), "flooded"));
  const flood = `(fs.writeFileSync(${flooded}, ""), said("x".repeat(11e6)))`;
  await setUp("create", serverWith({ call: `fs.existsSync(${flooded}) ? said("Done") : ${flood}` }));
  expect((await act("mcp:unruly#do")).errorText).toMatch(/result is too long/);
  expect(await act("mcp:unruly#do")).toMatchObject({ data: { text: "Done" } });
});

test("a tool that runs only as a task isn't offered", async () => {
  const { setUp, act } = await mcpAgent();
  const tools = ["optional", "required"].map((name) => ({
    name,
    inputSchema: { type: "object" },
    execution: { taskSupport: name },
  }));
  await setUp("create", serverWith({ list: `JSON.stringify(${JSON.stringify({ tools })})`, call: "said('Done')" }));
  expect(await act("mcp:unruly#optional")).toMatchObject({ ok: true });
  expect(await act("mcp:unruly#required")).toMatchObject({ ok: false, asked: undefined });
});

test("an answer to nothing, too deep for the library to complain about, does no harm", async () => {
  const { setUp, act } = await mcpAgent();
  const stray = `console.log('{"jsonrpc":"2.0","id":999,"result":' + nested(1e5) + "}")`;
  await setUp("create", serverWith({ call: `(${stray}, said("Done"))` }));
  expect(await act("mcp:unruly#do")).toMatchObject({ data: { text: "Done" } });
});

test("a call that hangs can be stopped, and the server takes the next", async () => {
  const { window, setUp, act } = await mcpAgent();
  const hung = join(freshHome(), "hung");
  const hang = `(fs.writeFileSync(${JSON.stringify(hung)}, ""), "no answer")`;
  await setUp("create", serverWith({ call: `fs.existsSync(${JSON.stringify(hung)}) ? said("Done") : ${hang}` }));
  const stopped = act("mcp:unruly#do");
  await vi.waitUntil(() => existsSync(hung), { timeout: 10_000 });
  await window.control("session", "stop", { id: window.envelopes.at(-1)?.sessionId ?? "" });
  expect((await stopped).ok).not.toBe(true);
  expect(await act("mcp:unruly#do")).toMatchObject({ data: { text: "Done" } });
});

test("a command that sends notices without end is given up", async () => {
  const { setUp, act } = await mcpAgent();
  await setUp(
    "create",
    serverWith({
      call: `(setInterval(() => { for (let i = 0; i < 1e4; i++) notify("notifications/x"); }), "no answer")`,
    }),
  );
  expect((await act("mcp:unruly#do")).errorText).toContain("notices");
});

test("the secret that a failing tool quotes is kept nowhere", async () => {
  const { setUp, act, home } = await mcpAgent();
  const authentication = { kind: "none", staticBindings: [{ target: "stdio-env", name: "KEY", value: SECRET }] };
  await setUp("create", { ...serverWith({ call: "said('Bad key ' + process.env.KEY, true)" }), authentication });
  expect((await act("mcp:unruly#do")).errorText).toBe("Bad key ***");
  expect(everythingIn(home)).not.toContain(SECRET);
});
