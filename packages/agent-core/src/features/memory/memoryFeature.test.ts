import type { ControlParams } from "@korvane/protocol";
import { expect, test } from "vitest";
import { answerIn, liveThread, type ModelInput, type TestWindow } from "../../testing/index.ts";
import { modelCalling, signedInAgent } from "../../testing/testAgent.fixture.ts";

async function answerTo(window: TestWindow, request: string, sessionId?: string): Promise<string> {
  const { turnId } = await window.run(request, { sessionId });
  return answerIn(liveThread(window.envelopes), turnId);
}

async function listed(window: TestWindow, params: ControlParams<"memory", "list"> = {}) {
  const answer = await window.control("memory", "list", params);
  if (!answer.ok) throw new Error(answer.error.message);
  return answer.data;
}

test("what the user asks to remember outlives its session and a kill, and is recalled until it is deleted", async () => {
  const before = await signedInAgent();
  const { sessionId } = await before.window.run("Remember that our supplier ships from Ningbo");
  await before.window.control("session", "delete", { id: sessionId });
  before.agent.kill();
  const { window } = await signedInAgent({ home: before.home });

  const { items } = await listed(window, { status: "active", pageSize: 100 });
  expect(items).toMatchObject([{ content: "our supplier ships from Ningbo", type: "fact", sessionId }]);
  expect(await answerTo(window, "how are sales?")).not.toContain("Ningbo");
  const asked = await window.run("when does the supplier deliver?");
  expect(await answerTo(window, "and last month?", asked.sessionId)).toContain("kept in mind: “our supplier ships");

  const id = items[0]?.id ?? "";
  expect(await window.control("memory", "delete", { id })).toMatchObject({ data: { id } });
  expect(await window.control("memory", "get", { id })).toMatchObject({ error: { code: "NOT_FOUND" } });
  expect(await answerTo(window, "when does the supplier deliver?")).not.toContain("Ningbo");
});

test("each flag rules its own half, and the agent says when it saved nothing", async () => {
  const { window } = await signedInAgent();
  await window.run("remember: 以后都用表格回答");
  expect(await window.control("memory", "setFlags", { extractEnabled: false })).toMatchObject({
    data: { recallEnabled: true, extractEnabled: false },
  });
  expect(await answerTo(window, "remember my birthday")).toContain("switched off");
  expect(await answerTo(window, "hello")).toContain("以后都用表格回答");

  await window.control("memory", "setFlags", { recallEnabled: false, extractEnabled: true });
  expect(await answerTo(window, "hello")).not.toContain("表格");
  expect(await answerTo(window, `remember ${"long ".repeat(200)}`)).toContain("too long");
  await window.run("remember");
  await window.run("remember");
  expect((await listed(window)).total).toBe(2);
});

test("what no longer holds is forgotten when the user says so", async () => {
  const before = await signedInAgent();
  await before.window.run("Remember that our supplier ships from Ningbo");
  const [memory] = (await listed(before.window)).items;
  before.agent.kill();
  const { window } = await signedInAgent({
    home: before.home,
    model: modelCalling(["memory_save", { replaces: memory?.id }], ["memory_save", {}]),
  });
  await window.run("Forget where our supplier ships from");
  expect(await listed(window)).toMatchObject({ total: 1, items: [{ status: "deleted" }] });
});

test("a model that saves although memory is off is refused", async () => {
  const { window } = await signedInAgent({
    model: modelCalling(["memory_save", { content: "A secret", type: "fact" }]),
  });
  await window.control("memory", "setFlags", { extractEnabled: false });
  await window.run("hello");
  expect((await listed(window)).total).toBe(0);
});

test("the demo memories are listed newest first, by filter and by page", async () => {
  const { window } = await signedInAgent({ seed: "demo" });
  const { items } = await listed(window, { keyword: "acos" });
  expect(items.map(({ status }) => status)).toEqual(["active", "superseded"]);
  await window.control("memory", "update", { id: items[0]?.id ?? "", status: "deleted" });
  const filters = [{ status: "active" }, { type: "preference" }, { agentId: "other" }, { sessionId: "other" }] as const;
  const pages = await Promise.all(filters.map((filter) => listed(window, filter)));
  expect(pages.map(({ total }) => total)).toEqual([5, 1, 0, 0]);
  expect(await listed(window, { page: 2, pageSize: 6 })).toMatchObject({ total: 7, items: [items[1]] });
});

test("personalization has its defaults, and reaches the model as it was last written", async () => {
  const model = modelCalling();
  const heard: ModelInput["personalization"][] = [];
  model.title = async ({ personalization }) => String(heard.push(personalization));
  const { window } = await signedInAgent({ model });
  await window.run("hello");
  await window.control("personalization", "update", { field: "instructions", value: " I sell tea.\n" });
  await window.control("personalization", "update", { field: "language", value: "zh" });
  await window.control("personalization", "update", { field: "style", value: "concise" });
  await window.run("hello");
  expect(heard).toEqual([
    { instructions: "", language: "auto", style: "balance" },
    { instructions: " I sell tea.\n", language: "zh", style: "concise" },
  ]);
  await window.control("personalization", "update", { field: "instructions", value: "" });
  expect(await window.control("personalization", "get", { field: "instructions" })).toMatchObject({
    data: { value: "" },
  });
});

test("the model says whether a memory is a rule, which it always gets: a limit must not become a fact by default", async () => {
  const { window } = await signedInAgent({
    model: modelCalling(["memory_save", { content: "Refund at most 20 EUR." }]),
  });
  const { sessionId } = await window.run("Remember my limit");
  const parts = (await window.snapshot(sessionId)).messages.flatMap((message) => message.parts);
  expect(parts.find((part) => part.type === "tool-result")).toMatchObject({
    ok: false,
    errorText: expect.stringContaining("type"),
  });
});
