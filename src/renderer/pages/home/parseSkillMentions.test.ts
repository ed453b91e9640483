/*
 * Checks that a prompt splits into text and skill items, with the lead-in left in the text.
 */
import { expect, test } from "vitest";
import { parseSkillMentions } from "./parseSkillMentions.ts";

const text = (value: string) => ({ type: "text", value });
const known = { type: "skill", skillId: "id-b", slug: "b", name: "诊断", source: "builtin" };

// "$a" follows a plain word and stays text, while the unlisted "/x" takes "x" as its id, slug and
// name.
test.each([
  ["", [text("")]],
  ["costs $a 和 $b，then", [text("costs $a 和 "), known, text("，then")]],
  ["使用/诊断、/x", [text("使用"), known, text("、"), { type: "skill", skillId: "x", slug: "x", name: "x" }]],
])("only a name behind a lead-in becomes a skill: %j", (prompt, items) => {
  expect(parseSkillMentions(prompt, [{ id: "id-b", slug: "b", name: "诊断", source: "builtin" }])).toEqual(items);
});
