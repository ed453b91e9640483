import { readFileSync, writeFileSync } from "node:fs";
import { buildPlanReviewRequest, type ChatTurnMode } from "@korvane/protocol";
import { expect, test } from "vitest";
import { historyOf } from "../../ground/model/gateway/historyOf.ts";
import type { ModelChunk } from "../../ground/model/TurnModel.ts";
import { answer, call, remark } from "../../scripted/Scene.ts";
import { ModelError } from "../../testing/index.ts";
import { modelCalling, signedInAgent } from "../../testing/testAgent.fixture.ts";

const plan = (title: string) => `<proposed_plan>\n# ${title}\n</proposed_plan>`;
const look = call("read", { path: "notes.txt" });

test.each<[what: string, mode: ChatTurnMode, answers: ModelChunk[][], expected: string | undefined]>([
  ["a plan that more work follows", "plan", [[remark(plan("Sale")), look], [answer("That's it.")]], "# Sale\n"],
  ["the last of two plans", "plan", [[answer(`${plan("Old")}\n\nBetter:\n\n${plan("New")}`)]], "# New\n"],
  ["a plan whose end isn't marked", "plan", [[answer("<proposed_plan>\n# Sale")]], "# Sale\n"],
  ["a plan in a code block", "plan", [[answer(`Here it is:\n\n\`\`\`markdown\n${plan("Sale")}\n\`\`\``)]], "# Sale\n"],
  ["no quoted plan", "plan", [[answer(`I'd write \`${plan("Sale")}\`.`)]], undefined],
  ["no plan in another mode", "default", [[answer(plan("Sale"))]], undefined],
])("the user decides on %s", async (_what, requestedMode, answers, expected) => {
  const model = modelCalling();
  model.respond = async function* () {
    yield* answers.shift() ?? [];
  };
  const { window } = await signedInAgent({ model });
  const { sessionId, turnId } = await window.run("Prepare", { requestedMode });
  const { planReview } = (await window.snapshot(sessionId)).detail;
  expect(planReview?.document && readFileSync(planReview.document.filePath, "utf8")).toBe(expected);
  if (expected) expect(planReview?.sourceMessageId).toBe(`${turnId}:final`);
  const title = expected ? "A plan awaits your decision" : "A task is done";
  expect(await window.control("inbox", "list", {})).toMatchObject({ data: { items: [{ title }] } });
});

test("a sub-agent hands its plan back, with what it says after more work", async () => {
  const model = modelCalling();
  const steps = [[call("spawn_agent", { description: "Plan" })], [remark(plan("Sale")), look], [answer("That's it.")]];
  let asked = "";
  model.respond = async function* ({ messages }) {
    asked = JSON.stringify(messages);
    yield* steps.shift() ?? [answer("Done")];
  };
  const { window } = await signedInAgent({ model });
  await window.run("Prepare", { requestedMode: "plan" });
  expect(asked).toMatch(/# Sale.*That's it\./);
});

test("the plan that the user has edited outlives a question about it, and the plan of another request", async () => {
  const model = modelCalling();
  const answers = [plan("Sale"), "# Plan for last year\n\n1. No stock\n2. No budget", plan("Winter")];
  model.respond = async function* () {
    yield answer(answers.shift() ?? "");
  };
  const { window } = await signedInAgent({ model });
  const { sessionId } = await window.run("Prepare", { requestedMode: "plan" });
  const review = async () => (await window.snapshot(sessionId)).detail.planReview;
  const proposed = await review();
  const path = proposed?.document?.filePath ?? "";
  writeFileSync(path, "# My sale\n");
  const question = { action: "feedback", text: "Why did it fail last year?" } as const;
  const asked = buildPlanReviewRequest(sessionId, proposed?.interaction.id ?? "", question);
  await window.query({ type: "chat-plan-review-resolve", ...asked }, "chat-plan-review-resolve-result");
  await window.until("SESSION_RECOMMENDATION_READY");
  expect(readFileSync(path, "utf8")).toBe("# My sale\n");
  expect(await review()).toMatchObject({ state: "awaiting_decision", document: { writable: true } });

  await window.run("Plan the winter, too", { sessionId, requestedMode: "plan" });
  expect(readFileSync(path, "utf8")).toBe("# Winter\n");
  const { artifacts } = await window.query({ type: "chat-context-strip-get", sessionId }, "chat-context-strip-result");
  expect(artifacts.map(({ filePath }) => readFileSync(filePath ?? "", "utf8"))).toEqual(["# My sale\n"]);
});

test("a question about a plan that fails, and is asked again, leaves the plan to be decided on", async () => {
  const model = modelCalling();
  let asked = 0;
  model.respond = async function* () {
    if (++asked === 2) throw new ModelError("Away", { code: "AWAY" });
    yield answer(asked === 1 ? plan("Sale") : "For lack of stock.");
  };
  const { window } = await signedInAgent({ model });
  const { sessionId } = await window.run("Prepare", { requestedMode: "plan" });
  const review = async () => (await window.snapshot(sessionId)).detail.planReview;
  const { interaction } = (await review()) ?? {};
  const question = buildPlanReviewRequest(sessionId, interaction?.id ?? "", { action: "feedback", text: "Why?" });
  await window.query({ type: "chat-plan-review-resolve", ...question }, "chat-plan-review-resolve-result");
  await expect.poll(async () => (await window.snapshot(sessionId)).detail.status).toBe("failed");
  const waiting = { state: "awaiting_decision", interaction: { state: "pending" }, document: { writable: true } };
  expect(await review()).toMatchObject(waiting);
  await window.run(null, { sessionId, requestKind: "regenerate" });
  expect(await review()).toMatchObject(waiting);
});

test.each(["approve", "dismiss"] as const)(
  "after %s, a later request goes on with the plan as the user has left it",
  async (action) => {
    const model = modelCalling();
    let known = "";
    model.respond = async function* ({ messages, mode }) {
      known = JSON.stringify(historyOf(messages, () => undefined));
      yield answer(mode === "plan" ? plan("Delete the old listings") : "Half of it is done. Shall I go on?");
    };
    const { window } = await signedInAgent({ model });
    const { sessionId } = await window.run("Prepare", { requestedMode: "plan" });
    const { planReview } = (await window.snapshot(sessionId)).detail;
    writeFileSync(planReview?.document?.filePath ?? "", "Keep all listings");
    const decision = buildPlanReviewRequest(sessionId, planReview?.interaction.id ?? "", { action });
    await window.query({ type: "chat-plan-review-resolve", ...decision }, "chat-plan-review-resolve-result");
    await expect.poll(async () => (await window.snapshot(sessionId)).detail.status).toBe("completed");
    await window.run("Yes", { sessionId });
    expect(known).toMatch(/Delete the old listings.*Keep all listings/);
    expect(known).not.toContain("to be carried out");
  },
);

test("an edited plan goes along once, and not again after the next question in plan mode", async () => {
  const model = modelCalling();
  const answers = [plan("Count the listings\n\nDelete the old ones")];
  let known = "";
  model.respond = async function* ({ messages }) {
    known = JSON.stringify(historyOf(messages, () => undefined));
    yield answer(answers.shift() ?? "Done");
  };
  const { window } = await signedInAgent({ model });
  const { sessionId } = await window.run("Prepare", { requestedMode: "plan" });
  const { planReview } = (await window.snapshot(sessionId)).detail;
  writeFileSync(planReview?.document?.filePath ?? "", "# Count the listings");
  await window.run("Do it", { sessionId });
  await window.run("How many are there?", { sessionId, requestedMode: "plan" });
  await window.run("Thanks", { sessionId });
  expect(known.split("edited it]\\n# Count the listings\\n[")).toHaveLength(2);
});
