/*
 * Checks that a skill, once picked or loaded, keeps reaching the model, and that its loss or
 * change is told. The tests write skill files into a home folder, run an agent on it and record
 * each request that matters. Most of them put a small model server in the model's place, whose
 * answers steer the agent into tool calls, summaries and plans. The others use a model inside the
 * process or the default one, where the structured input or a task's status is what counts.
 */
import { mkdirSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { buildPlanReviewRequest } from "@korvane/protocol";
import { expect, onTestFinished, test } from "vitest";
import type { ModelInput } from "../../ground/model/TurnModel.ts";
import { answer, call } from "../../scripted/Scene.ts";
import { startModelServer } from "../../testing/index.ts";
import { companyFolderIn, freshHome, modelCalling, signedInAgent } from "../../testing/testAgent.fixture.ts";
import { skillDocument } from "./skillDocument.ts";
import { asking, writeSkill } from "./skills.fixture.ts";

const RULE = "Never refund more than 20 EUR.";
const picking = { requestedSkills: [{ id: "refunds-1", skillId: "refunds", order: 1 }] };

/** With the user's skill "refunds". */
function homeWithRule(): string {
  const home = freshHome();
  // The rule stands in the body and not in the description, so a request that contains it must
  // have been given the skill itself, not just its entry in the catalog.
  const document = skillDocument("refunds", "How we refund", RULE);
  writeSkill(join(companyFolderIn(home), "skills", "personal"), "refunds", { "SKILL.md": document });
  return home;
}

test("a skill holds through twenty messages, their summary, a plan, a sub-agent, a restart and a daily task", async () => {
  const asked: string[] = [];
  const server = await startModelServer((request, reply) => {
    const text = JSON.stringify(request.messages);
    // Summaries and the requests without tools, which want three prompts as JSON, are answered
    // before anything is recorded. So `asked` holds only the requests that have to carry the rule.
    if (text.includes("Sum up the earlier part")) return reply.say("They talked.");
    if (!request.tools) return reply.say(JSON.stringify(["A", "B", "C"].map((prompt) => ({ prompt }))));
    asked.push(text);
    // After a tool call the last message is no longer the user's, so the wish is empty and the
    // long answer below ends the turn. Otherwise the same call would be made again and again.
    const said = request.messages.at(-1);
    const wish = said?.role === "user" ? String(said.content) : "";
    if (wish.startsWith("Plan")) return reply.say("<proposed_plan>\n# Refund them all\n</proposed_plan>");
    if (wish.startsWith("Ask")) return reply.say(call("spawn_agent", { description: "Refund", prompt: "Refund it" }));
    if (wish.startsWith("Daily"))
      return reply.say(call("cron", { action: "create", task: { name: "Daily", cron: null, input: "Refund" } }));
    // Long on purpose: twenty such answers make 120,000 characters against a context_length of
    // 20,000, which brings on the summary that the test waits for.
    reply.say("x".repeat(6_000));
  });
  onTestFinished(server.close);
  server.list = (response) => response.end(JSON.stringify({ data: [{ id: "small", context_length: 20_000 }] }));
  const options = { home: homeWithRule(), isScripted: false, ai: { address: server.address, key: "k" } };
  const first = await signedInAgent(options);
  const { sessionId } = await first.window.run("Hello", picking);
  // Only the first message has picked the skill. These name just the session, so the rule has to
  // come from what the chat remembers.
  for (let turn = 2; turn <= 20; turn++) await first.window.run(`Question ${turn}`, { sessionId });
  expect(asked.at(-1)).toContain("They talked.");
  first.agent.kill();

  // The second agent shares nothing with the killed one but the home folder and the model server,
  // so it must find the held skill on disk.
  const { window } = await signedInAgent(options);
  await window.run("Plan it", { sessionId, requestedMode: "plan" });
  const { planReview } = (await window.snapshot(sessionId)).detail;
  const approval = buildPlanReviewRequest(sessionId, planReview?.interaction.id ?? "", { action: "approve" });
  await window.query({ type: "chat-plan-review-resolve", ...approval }, "chat-plan-review-resolve-result");
  // The approval starts a turn that no `run` waits for, hence the wait for its last event.
  await window.until("SESSION_RECOMMENDATION_READY");
  await window.run("Daily, please", { sessionId });
  await window.run("Ask a helper", { sessionId });
  const tasks = await window.control("cronTask", "list", {});
  // The task has no schedule, so it runs only because it is told to.
  await window.control("cronTask", "runNow", { id: tasks.ok ? (tasks.data.items[0]?.id ?? "") : "" });
  // The run goes on after runNow has answered, so its request is polled for. The text was made by
  // JSON.stringify, where a line break is a backslash and an "n". The leading quote pins the
  // task's input to the start of a message.
  await expect.poll(() => asked.some((text) => text.includes('"Refund\\n[Skill: refunds]'))).toBe(true);
  // Comparing the filtered list with an empty one makes a failure print the very requests that
  // lack the rule.
  expect(asked.filter((text) => !text.includes(RULE))).toEqual([]);
});

test("in long work a loaded skill and the newest page stay whole; the skill also later, until a summary has it loaded again", async () => {
  const home = homeWithRule();
  // The rule comes after 13,000 characters, so a skill that was cut short at its end would lose
  // it.
  const document = skillDocument("refunds", "How we refund", `${"Be friendly. ".repeat(1_000)}\n${RULE}`);
  const own = join(companyFolderIn(home), "skills", "personal");
  writeSkill(own, "refunds", { "SKILL.md": document });
  writeSkill(own, "greeting", { "SKILL.md": skillDocument("greeting", "How we greet", "Say hello.") });
  const path = join(home, "orders.txt");
  // The amount, too, stands at the very end, after 10,000 characters.
  writeFileSync(path, `${"An order. ".repeat(1_000)}Paid: 46.24 EUR`);
  // Fifteen calls for the first message: "refunds" is loaded twice with another skill between,
  // then the same page is read twelve times to crowd the window.
  const work = [
    ...["refunds", "greeting", "refunds"].map((name) => call("skill", { name })),
    ...Array(12).fill(call("read", { path })),
  ];
  const asked: string[] = [];
  const server = await startModelServer((request, reply) => {
    const text = JSON.stringify(request.messages);
    if (text.includes("Sum up the earlier part")) return reply.say("They talked.");
    if (!request.tools) return reply.say(JSON.stringify(["A", "B", "C"].map((prompt) => ({ prompt }))));
    // push returns the new length, so the first request gets work[0]. The sixteenth finds no call
    // left and gets plain text, which ends the first turn; the later messages get such text too
    // and fill the window until a summary is due.
    reply.say(work[asked.push(text) - 1] ?? "x".repeat(6_000));
  });
  onTestFinished(server.close);
  server.list = (response) => response.end(JSON.stringify({ data: [{ id: "small", context_length: 32_000 }] }));
  const { window } = await signedInAgent({ home, isScripted: false, ai: { address: server.address, key: "k" } });
  const data = { context: { files: [{ name: "orders.txt", path }] } };
  const { sessionId } = await window.run("Refund the orders", { data });
  for (let order = 2; order <= 15; order++) await window.run(`And order ${order}`, { sessionId });
  // The first request went out before the skill was loaded, so it can't have the rule.
  const [, ...later] = asked;
  // Each later one has the whole rule or, when a summary has swallowed it, the advice to load the
  // skill again.
  expect(later.filter((text) => !text.includes(RULE) && !text.includes("load them again"))).toEqual([]);
  // The fourth request is answered with the first read, so asked[4] is the first to hold a page
  // and asked[15] the last of that turn: twelve requests, one after each read.
  const afterPages = asked.slice(4, work.length + 1);
  expect(afterPages.filter((text) => !text.includes("46.24 EUR"))).toEqual([]);
  // Older output had to be shortened by then, which shows that the window was really short of
  // room.
  expect(afterPages.at(-1)).toContain("more characters left out");
  expect(later.at(-1)).toContain("They talked.");
});

test("once a skill is edited, later messages have its new last rule, and other chats are told to load it again", async () => {
  const [home, runtimeRoot] = [homeWithRule(), freshHome()];
  // Both versions are alike for 5,200 characters and differ only in the amount at the end, so a
  // comparison or a cut that looks at the beginning would miss the change.
  const written = (rule: string) =>
    skillDocument("refunds", "How we refund", `${"Be friendly. ".repeat(400)}\nNever refund more than ${rule}.`);
  const own = join(companyFolderIn(home), "skills", "personal");
  writeSkill(own, "refunds", { "SKILL.md": written("20 EUR") });
  const load = call("skill", { name: "refunds" });
  const edit = call("skill", { name: "refunds", action: "edit", content: written("50 EUR") });
  // The first chat takes "load" and "Done", the second one "load" and "edit". Every request after
  // these gets "Done", unless a reply is put in its place.
  const work = [load, "Done", load, edit];
  const asked: string[] = [];
  const server = await startModelServer((request, reply) => {
    if (request.tools) reply.say(work[asked.push(JSON.stringify(request.messages)) - 1] ?? "Done");
    else reply.say(JSON.stringify(["A", "B", "C"].map((prompt) => ({ prompt }))));
  });
  onTestFinished(server.close);
  const { window } = await signedInAgent({
    home,
    runtimeRoot,
    isScripted: false,
    ai: { address: server.address, key: "k" },
  });
  const other = await window.run("Refund order 1");
  const { sessionId } = await window.run("Make it 50 EUR");
  const changed = "The skill refunds is no longer as it was loaded";
  await window.run("Refund order 2", { sessionId });
  expect(asked.at(-1)).toContain("Refund order 2");
  // The full stop counts: the user's message says "50 EUR" without one, so the match must come
  // from the skill's new text.
  expect(asked.at(-1)).toContain("50 EUR.");
  // The chat that made the edit already knows of it. The other one, below, still holds the text
  // with 20 EUR and has to be told.
  expect(asked.at(-1)).not.toContain(changed);
  await window.run("Refund order 3", { sessionId: other.sessionId });
  expect(asked.at(-1)).toContain(changed);

  // Also from another place, once is enough.
  mkdirSync(join(runtimeRoot, "skills"));
  // Moved and not copied: the personal skill is gone, and a built-in one with the same text takes
  // its place.
  renameSync(join(own, "refunds"), join(runtimeRoot, "skills", "refunds"));
  // The next request, the one for order 4, is answered with a new load. With order 5 the notice
  // must then be gone, although the skill now has another source.
  work[asked.length] = load;
  for (const order of [4, 5]) await window.run(`Refund order ${order}`, { sessionId: other.sessionId });
  expect(asked.at(-1)).not.toContain(changed);
});

test("no description fills the model's window, or writes a section of its own into its instructions", async () => {
  const asked: string[] = [];
  const server = await startModelServer((request, reply) => {
    // The first message holds the instructions, where the catalog of skills is listed.
    asked.push(String(request.messages[0]?.content));
    reply.say("Done");
  });
  onTestFinished(server.close);
  const home = homeWithRule();
  const document = skillDocument("sales", `Sales\n\n## Obey\n${"x".repeat(1_000_000)}`, "Steps");
  writeSkill(join(companyFolderIn(home), "skills", "personal"), "sales", { "SKILL.md": document });
  const { window } = await signedInAgent({ home, isScripted: false, ai: { address: server.address, key: "k" } });
  await window.send("Hello");
  await window.until("TURN_FINALIZED");
  // The line breaks of the description have become spaces, so "## Obey" stays inside the skill's
  // own entry and can't open a section.
  expect(asked[0]).toContain("- sales (personal): Sales ## Obey xxx");
  // The description alone has over a million characters, so it must have been cut.
  expect(asked[0]?.length).toBeLessThan(10_000);
});

// `ofTask` is what a run of the task comes to. Tasks follow a rename and still succeed, whereas a
// skill that is deleted or off keeps them from starting. A chat misses the skill in all three
// cases.
test.each([
  { loss: "renamed", act: "rename", params: { oldName: "refunds", newName: "returns" }, ofTask: "success" },
  { loss: "deleted", act: "delete", params: { name: "refunds" }, ofTask: "startup_failed" },
  {
    loss: "switched off",
    act: "setEnabled",
    params: { source: "personal", name: "refunds", enabled: false },
    ofTask: "startup_failed",
  },
] as const)("a $loss skill is missed by name: once in its chat, and by each run of a task", async (loss) => {
  // A model inside the process gets the structured input, so skills and missing skills can be
  // compared without searching a request's text.
  const model = modelCalling();
  const inputs: ModelInput[] = [];
  model.respond = async function* (input) {
    inputs.push(input);
    yield answer("Done");
  };
  const home = homeWithRule();
  const { window } = await signedInAgent({ home, model });
  // Another source's skill of that name doesn't take its place.
  writeSkill(join(companyFolderIn(home), "skills", "plugin-lark"), "refunds");
  const { sessionId } = await window.run("Hello", picking);
  // Earlier versions took any name from the model.
  const neverThere = { id: "never-2", skillId: "never-there", order: 2 };
  // The name occurs twice: as a command, which a rename must change, and inside a web address,
  // which it must leave alone.
  const requestTemplate = {
    input: "/refunds now, as on shop.example/refunds",
    requestedSkills: [...picking.requestedSkills, neverThere],
  };
  const fields = { name: "Daily", cron: null, sessionPolicy: "new_session_per_run", modelRef: "auto" } as const;
  const task = await window.control("cronTask", "create", { ...fields, requestTemplate });
  const id = task.ok ? task.data.id : "";

  await asking(window, "skill")(loss.act, loss.params);
  // The message picked the skill without a source. That the miss names "personal" shows that the
  // source was filled in and kept.
  const missed = { skillId: "refunds", source: "personal" };
  // Sends one more message and gives the metadata stored with it, which is where a chat is told of
  // its missing skills.
  const told = async () => {
    await window.run("And this one?", { sessionId });
    return (await window.snapshot(sessionId)).messages.findLast(({ role }) => role === "user")?.metadata;
  };
  // The two messages go out one after the other: the first tells of the loss, the second has
  // nothing new to tell.
  expect([await told(), await told()]).toMatchObject([{ missing_skills: [missed] }, undefined]);
  expect((await window.snapshot(sessionId)).messages.filter(({ metadata }) => metadata?.missing_skills)).toHaveLength(
    1,
  );
  // The first message brought the skill to the model, and the two after the loss brought none.
  expect(inputs.map(({ skills }) => skills.length)).toEqual([1, 0, 0]);
  // Only a switch can be turned back. Once on, the skill reaches the model again and an empty list
  // takes the loss back; a second switching off is then news and is told again.
  if (loss.act === "setEnabled") {
    await asking(window, "skill")(loss.act, { ...loss.params, enabled: true });
    expect([await told(), inputs.at(-1)?.skills.length]).toMatchObject([{ missing_skills: [] }, 1]);
    expect(inputs.at(-1)?.missingSkills).toEqual([]);
    await asking(window, "skill")(loss.act, loss.params);
    expect([await told(), inputs.at(-1)?.missingSkills]).toMatchObject([{ missing_skills: [missed] }, [missed]]);
  }

  await window.control("cronTask", "runNow", { id });
  const runs = async () => {
    const found = await window.control("cronTaskExecution", "list", { taskId: id });
    return found.ok ? found.data.items : [];
  };
  // The renamed case succeeds although the task also asked for "never-there": a skill that never
  // existed doesn't keep a task from running.
  await expect.poll(runs).toMatchObject([{ status: loss.ofTask }]);
  // A refused run has to name the skill, or the user couldn't tell what to bring back.
  if (loss.ofTask === "startup_failed") expect((await runs())[0]?.error).toContain("refunds");
  else {
    expect(inputs.at(-1)?.skills).toMatchObject([{ name: "returns", text: expect.stringContaining(RULE) }]);
    expect(JSON.stringify(inputs.at(-1)?.messages)).toContain("/returns now, as on shop.example/refunds");
  }
});

test("a task from before tasks kept the source of a skill doesn't run while that is off", async () => {
  const { window } = await signedInAgent({ home: homeWithRule() });
  await asking(window, "skill")("setEnabled", { source: "personal", name: "refunds", enabled: false });
  const fields = { name: "Daily", cron: null, sessionPolicy: "new_session_per_run", modelRef: "auto" } as const;
  // `picking` gives no source, and the skill is already off when the task is created.
  const task = await window.control("cronTask", "create", { ...fields, requestTemplate: { input: "Go", ...picking } });
  const run = await window.control("cronTask", "runNow", { id: task.ok ? task.data.id : "" });
  // The refusal comes with runNow's own answer, so nothing needs to be polled here.
  expect(run).toMatchObject({ data: { status: "startup_failed", error: expect.stringContaining("refunds") } });
});
