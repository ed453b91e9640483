/*
 * Runs the plan parser over finished and unfinished messages and compares the whole result, so a
 * change to the body, the plan or the generating flag fails a row.
 */
import { expect, test } from "vitest";
import { parseProposedPlan } from "./parseProposedPlan.ts";

const block = (content: string) => `<proposed_plan>${content}</proposed_plan>`;

// In the second row the last block is blank and gives no text, so the plan comes from the block
// before it.
test.each([
  [`Intro\n${block("\nFirst\n# Sale\n")}`, false, "Intro", { markdown: "First\n# Sale", title: "Sale" }, false],
  [
    `${block("old")} and ${block("### Use `</proposed_plan>`")}${block(" ")}`,
    true,
    "and",
    { markdown: "### Use `</proposed_plan>`", title: "Use `</proposed_plan>`" },
    false,
  ],
  ["Write ``a ` <proposed_plan>`` first", false, "Write ``a ` <proposed_plan>`` first", null, false],
  [`${block("old")}Intro <proposed_plan># Sa`, false, "Intro", null, true],
  [
    `Intro\n\`\`\`markdown\n${block("\n# Sale\n")}\n\`\`\`\nDone`,
    true,
    "Intro\n\nDone",
    { markdown: "# Sale", title: "Sale" },
    false,
  ],
  ["Intro <proposed_plan># Sa", true, "Intro # Sa", null, false],
])("%j, run finished: %s", (text, runFinished, body, plan, generating) => {
  expect(parseProposedPlan(text, runFinished)).toEqual({ body, plan, generating });
});
