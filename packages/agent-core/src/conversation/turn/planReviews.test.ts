import { readFileSync } from "node:fs";
import type { ChatTurnMode } from "@korvane/protocol";
import { expect, test } from "vitest";
import type { ModelChunk } from "../../ground/model/TurnModel.ts";
import { answer, call, remark } from "../../scripted/Scene.ts";
import { modelCalling, signedInAgent } from "../../testing/testAgent.fixture.ts";

const plan = (title: string) => `<proposed_plan>\n# ${title}\n</proposed_plan>`;
const look = call("read", { path: "notes.txt" });

test.each<[what: string, mode: ChatTurnMode, answers: ModelChunk[][], expected: string | undefined]>([
  ["a plan that more work follows", "plan", [[remark(plan("Sale")), look], [answer("That's it.")]], "# Sale\n"],
  ["the last of two plans", "plan", [[answer(`${plan("Old")}\n\nBetter:\n\n${plan("New")}`)]], "# New\n"],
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
});
