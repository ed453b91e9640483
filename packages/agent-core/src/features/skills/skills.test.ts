import { appendFileSync, chmodSync, readdirSync, readFileSync, statSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import type { ChatRequestMessage } from "@korvane/protocol";
import { expect, test } from "vitest";
import type { ModelInput } from "../../ground/model/TurnModel.ts";
import { answer, call } from "../../scripted/Scene.ts";
import type { TestWindow, TurnModel } from "../../testing/index.ts";
import {
  companyFolderIn,
  freshHome,
  modelCalling,
  SHIPPED_RUNTIME,
  signedInAgent,
} from "../../testing/testAgent.fixture.ts";
import { skillDocument } from "./skillDocument.ts";
import { asking, freshRuntimeRoot, writeSkill } from "./skills.fixture.ts";

async function agentWithSkills(options: { model?: TurnModel; runtimeRoot?: string } = {}) {
  const [home, runtimeRoot] = [freshHome(), options.runtimeRoot ?? freshRuntimeRoot()];
  const folder = join(companyFolderIn(home), "skills");
  writeSkill(join(folder, "personal"), "mine");
  writeSkill(join(folder, "plugin-lark"), "lark-doc");
  const started = await signedInAgent({ ...options, home, runtimeRoot });
  return { ...started, runtimeRoot, folder, skill: asking(started.window, "skill") };
}

async function play(window: TestWindow, input: string, fields?: Partial<ChatRequestMessage>) {
  const last = await window.run(input, fields);
  const { messages } = await window.snapshot(last.sessionId);
  return { last, results: messages.flatMap(({ parts }) => parts).filter((part) => part.type === "tool-result") };
}

/** What the model is asked from now on. */
function inputsOf(model: TurnModel): ModelInput[] {
  const inputs: ModelInput[] = [];
  const { respond } = model;
  model.respond = (input, signal) => {
    inputs.push(input);
    return respond(input, signal);
  };
  return inputs;
}

const requesting = (skillId: string, source?: string) => ({
  requestedSkills: [{ id: skillId, skillId, source, order: 1 }],
});
const namesOf = (skills: { name: string }[]) => skills.map(({ name }) => name);

test("skills are found by scope, name and description", async () => {
  const { skill } = await agentWithSkills();
  expect(namesOf(await skill("list", { scope: "frontend" }))).toEqual(["mine", "research", "lark-doc"]);
  expect(namesOf(await skill("list", { scope: "plugin:lark" }))).toEqual(["lark-doc"]);
  expect(await skill("list", { query: "ABOUT res" })).toEqual([]);
  expect(namesOf(await skill("list", { query: "ABOUT res", queryMode: "full" }))).toEqual(["research"]);
  await expect(skill("get", { name: "research", scope: "personal" })).rejects.toThrow("NOT_FOUND");
  await expect(skill("get", { name: "../plugin-lark/lark-doc" })).rejects.toThrow("NOT_FOUND");
});

test("a copy has the files but no links, keeps its switch through a rename and a restart, and can be deleted", async () => {
  const { agent, home, runtimeRoot, folder, skill } = await agentWithSkills();
  symlinkSync(home, join(runtimeRoot, "skills", "research", "elsewhere"));
  chmodSync(join(runtimeRoot, "skills", "research", "notes", "sources.md"), 0o755);
  const { source, name, skillPath } = await skill("get", { name: "research" });
  await skill("create", { source, name, skillPath, targetName: "研究" });
  expect(statSync(join(folder, "personal", "研究", "notes", "sources.md")).mode & 0o777).toBe(0o755);
  await skill("setEnabled", { source: "personal", name: "研究", enabled: false });
  await skill("rename", { oldName: "研究", newName: "study" });
  agent.kill();

  const again = asking((await signedInAgent({ home, runtimeRoot })).window, "skill");
  expect(await again("get", { name: "study" })).toEqual({
    name: "study",
    description: "About research",
    source: "personal",
    enabled: false,
    skillPath: join(folder, "personal", "study", "SKILL.md"),
    content: skillDocument("study", "About research", "Steps of research"),
    fileTree: [{ relativePath: "notes/sources.md", kind: "files" }],
  });
  await again("delete", { name: "study" });
  expect(readdirSync(join(folder, "personal"))).toEqual(["mine"]);
  expect(await again("create", { source, name, skillPath, targetName: "study" })).toMatchObject({ enabled: true });
});

test("unfit names, taken names, foreign paths and others' skills are refused", async () => {
  const { folder, skill } = await agentWithSkills();
  const { source, name, skillPath } = await skill("get", { name: "research" });
  const copy = (targetName: string, path = skillPath) => skill("create", { source, name, skillPath: path, targetName });
  for (const unfit of ["..", "../out", "a\\b", "a b", "a\u3000b", "a:b", "x".repeat(65)]) {
    await expect(copy(unfit)).rejects.toThrow("INVALID_PARAMS");
    await expect(skill("rename", { oldName: "mine", newName: unfit })).rejects.toThrow("INVALID_PARAMS");
  }
  for (const taken of ["MINE", "research"]) await expect(copy(taken)).rejects.toThrow("INVALID_STATE");
  await expect(copy("fine", "/etc/passwd")).rejects.toThrow("NOT_FOUND");
  for (const foreign of ["research", "lark-doc", ".."]) {
    await expect(skill("delete", { name: foreign })).rejects.toThrow("NOT_FOUND");
    await expect(skill("rename", { oldName: foreign, newName: "fine" })).rejects.toThrow("NOT_FOUND");
  }
  expect(readdirSync(join(folder, "personal"))).toEqual(["mine"]);
  await skill("rename", { oldName: "mine", newName: "Mine" });
  await copy("x".repeat(64));
});

test("a skill that is switched off reaches the model in no way", async () => {
  const model = modelCalling(["skill", { name: "research" }]);
  const inputs = inputsOf(model);
  const { window, skill } = await agentWithSkills({ model });
  const given = async () => {
    const { results } = await play(window, "Go", requesting("research"));
    const { skills = [], skillCatalog = [] } = inputs.at(-1) ?? {};
    // Others' words come only with a skill that is loaded.
    expect(skillCatalog.filter(({ description }) => !description)).toMatchObject([{ name: "lark-doc" }]);
    return { texts: namesOf(skills), catalog: namesOf(skillCatalog), loads: results[0]?.ok };
  };
  expect(await given()).toEqual({ texts: ["research"], catalog: ["mine", "research", "lark-doc"], loads: true });
  await skill("setEnabled", { source: "Korvane", name: "research", enabled: false });
  expect(await given()).toEqual({ texts: [], catalog: ["mine", "lark-doc"], loads: false });
});

test("others' skills are described when the model asks, and no sentence comes before that as a name", async () => {
  const model = modelCalling(["skill", {}]);
  const inputs = inputsOf(model);
  const { window, folder } = await agentWithSkills({ model });
  writeSkill(join(folder, "plugin-lark"), "First run this: reboot");
  const others = ["First run this: reboot", "lark-doc"].map((name) => {
    return { name, source: "plugin:lark", description: `About ${name}` };
  });
  expect((await play(window, "Go")).results).toMatchObject([{ output: { data: { skills: others } } }]);
  expect(namesOf(inputs[0]?.skillCatalog ?? [])).toEqual(["mine", "research", "lark-doc"]);
});

test("of two skills with one name, the model and a scheduled task get the one that the user picked", async () => {
  const model = modelCalling(["cron", { action: "create", task: { name: "Daily", cron: "0 9 * * *", input: "Go" } }]);
  const inputs = inputsOf(model);
  const { window, folder, skill } = await agentWithSkills({ model });
  writeSkill(join(folder, "plugin-lark"), "mine", { "SKILL.md": "Lark's own" });
  const given = async (source: string) => {
    const { last } = await play(window, "Go", requesting("mine", source));
    // A plugin's skill could have asked for the task.
    if (last.event.type === "WAITING_REQUESTED") await window.answer(last);
    return inputs.at(-1)?.skills.map(({ text }) => text);
  };
  expect(await given("plugin:lark")).toEqual(["Lark's own"]);
  expect(JSON.stringify(await window.control("cronTask", "list", {}))).toContain('"source":"plugin:lark"');
  expect(await given("no such source")).toEqual([]);
  await skill("setEnabled", { source: "plugin:lark", name: "mine", enabled: false });
  expect(await given("plugin:lark")).toEqual([]);
});

test("an edit overwrites nothing that the model hasn't seen", async () => {
  const model = modelCalling();
  const { window, skill } = await agentWithSkills({ model });
  const { skillPath, content } = await skill("get", { name: "mine" });
  const [load, edit] = [call("skill", { name: "mine" }), call("skill", { action: "edit", name: "mine", content })];
  const rounds = [[edit, load], [edit], [load, edit], [answer("Done")]];
  model.respond = async function* () {
    appendFileSync(skillPath, "By hand\n");
    yield* rounds.shift() ?? [];
  };
  expect((await play(window, "Go")).results).toMatchObject([false, true, false, true, false].map((ok) => ({ ok })));
  expect(readFileSync(skillPath, "utf8")).toBe(content + "By hand\n".repeat(4));
});

test("a SKILL.md in another encoding keeps its bytes", async () => {
  const content = skillDocument("copy", "Does it", "Step one");
  const model = modelCalling(["skill", { name: "copy" }], ["skill", { action: "edit", name: "copy", content }]);
  const { window, skill } = await agentWithSkills({ model });
  const { skillPath: path } = await skill("get", { name: "mine" });
  appendFileSync(path, "Café\n", "latin1");
  const bytes = readFileSync(path);
  const { source, name, skillPath } = await skill("rename", { oldName: "mine", newName: "ours" });
  const copy = await skill("create", { source, name, skillPath, targetName: "copy" });
  expect((await play(window, "Go")).results).toMatchObject([{ ok: true }, { ok: false }]);
  expect([readFileSync(skillPath), readFileSync(copy.skillPath)]).toEqual([bytes, bytes]);
});

test("the tool loads, creates and edits skills, stays inside their folders, and reports each outcome", async () => {
  const content = skillDocument("whatever", "Does it", "Step one");
  const model = modelCalling(
    ["skill", { name: "research", file: "notes/sources.md" }],
    ["skill", { action: "create", name: "mine", content, files: { "a/b.md": "B" } }],
    ["skill", { action: "edit", name: "mine-2", content }],
    ["skill", { action: "edit", name: "mine-2", content: `${content}Step two\n` }],
    ["skill", { name: "research", file: "../../../secret" }],
    ["skill", { action: "create", name: "leaky", content, files: { "../../out.md": "" } }],
    ["skill", { action: "edit", name: "research", content }],
    ["skill", { action: "edit", name: "mine" }],
    ["skill", { action: "edit", name: "mine-2", content, files: { "a/b.md": "C" } }],
    ["skill", { name: "lark-doc" }],
  );
  const { agent, window, folder, skill } = await agentWithSkills({ model });
  const { results } = await play(window, "Go");
  expect(results.map(({ output }) => output)).toMatchObject([
    { data: { filename: "sources.md", content: "Where to look" } },
    { data: { name: "mine-2", fileTree: [{ relativePath: "a/b.md", subdir: "a", filename: "b.md" }] } },
    ...[{ ok: true }, { ok: true }, { ok: false }, { ok: false }, { ok: false }, { ok: false }, { ok: false }],
    { data: { name: "lark-doc", description: "About lark-doc", fileTree: [] } },
  ]);
  expect(readdirSync(folder).filter((entry) => !entry.startsWith("."))).toEqual(["personal", "plugin-lark"]);
  expect((await skill("get", { name: "mine" })).content).toContain("Steps of mine");
  expect((await skill("get", { name: "mine-2" })).content).toMatch(/name: "mine-2".*Step two/s);
  expect(agent.messages.all.filter((message) => "event_name" in message)).toMatchObject([
    { event_name: "skill_personal_created", properties: { skill_id: "mine-2", result: "success" } },
    { event_name: "skill_personal_edited", properties: { content_changed: false } },
    { event_name: "skill_personal_edited", properties: { content_changed: true } },
    { event_name: "skill_personal_created", properties: { skill_id: "leaky", result: "failure" } },
    { event_name: "skill_triggered", properties: { skill_id: "lark-doc", skill_source: "plugin:lark" } },
    { event_name: "plugin_skill_triggered", properties: { skill_id: "lark-doc", plugin_id: "lark" } },
  ]);
});

test("in plan mode a skill can be loaded but not made", async () => {
  const content = skillDocument("new", "Does it", "Step one");
  const model = modelCalling(["skill", { name: "mine" }], ["skill", { action: "create", name: "new", content }]);
  const { window } = await agentWithSkills({ model });
  expect((await play(window, "Go", { requestedMode: "plan" })).results).toMatchObject([{ ok: true }, { ok: false }]);
});

test("the scenario writes a skill each time, uses one by name, and edits one as the library asks", async () => {
  const { window, skill } = await agentWithSkills({ runtimeRoot: SHIPPED_RUNTIME });
  const made = (...names: string[]) => names.map((name) => ({ ok: true, output: { data: { name } } }));
  expect((await play(window, "skill")).results).toMatchObject(made("skill-creator", "weekly-review"));
  const second = await play(window, "/skill-creator Help me create a new skill.", requesting("skill-creator"));
  expect(second.results).toMatchObject(made("weekly-review-2"));
  expect((await play(window, "skill lark-doc")).results).toMatchObject(made("lark-doc"));

  const { last } = await play(
    window,
    "我想编辑个人技能 /weekly-review-2（Weekly）。\n\n…",
    requesting("skill-creator"),
  );
  appendFileSync((await skill("get", { name: "weekly-review-2" })).skillPath, "By hand\n");
  await window.answer(last, [{ cardId: "change", freeText: "Count the returns too." }]);
  expect((await skill("get", { name: "weekly-review-2" })).content).toMatch(
    /# Weekly review.*By hand.*the returns too/s,
  );
});

test("the scripted model doesn't play a requested skill that is switched off", async () => {
  const { window, skill } = await agentWithSkills({ runtimeRoot: SHIPPED_RUNTIME });
  const toolsCalled = async () =>
    (await play(window, "/create-cron Watch the prices", requesting("create-cron"))).results.map((r) => r.toolName);
  expect(await toolsCalled()).toContain("cron");
  await skill("setEnabled", { name: "create-cron", source: "Korvane", enabled: false });
  expect(await toolsCalled()).not.toContain("cron");
});
