import { parseProposedPlan } from "@korvane/protocol";
import { expect, test } from "vitest";
import type { ModelChunk } from "../TurnModel.ts";
import { withMarkedPlan } from "./withMarkedPlan.ts";

const PLAN = "# 清仓计划\n\n1. 盘点\n2. 打折";

test.each([
  ["is marked", `好的。<proposed_plan>\n${PLAN}\n</proposed_plan>`, PLAN],
  ["isn't closed", `<proposed_plan>\n${PLAN}`, PLAN],
  ["stands in a code block", `\`\`\`markdown\n<proposed_plan>\n${PLAN}\n</proposed_plan>\n\`\`\``, PLAN],
  ["isn't marked", `下面是计划：\n\n${PLAN}`, PLAN],
  ["follows its draft", `# 旧计划\n\n1. 看看\n\n<proposed_plan>\n${PLAN}\n</proposed_plan>`, PLAN],
  ["is none", "最畅销的是：\n\n1. 台灯\n2. 保温杯\n\n```sql\n# 计划\n```\n要做计划吗？", undefined],
])("a plan that %s", async (_how, text, plan) => {
  async function* chunks(): AsyncIterable<ModelChunk> {
    for (const piece of text.match(/.{1,5}/gs) ?? []) yield { kind: "text", delta: piece, final: true };
  }
  let answer = "";
  for await (const chunk of withMarkedPlan(chunks())) if (chunk.kind === "text") answer += chunk.delta;
  expect(parseProposedPlan(answer, true).plan?.markdown).toBe(plan);
  if (!plan) expect(answer).toBe(text);
});
