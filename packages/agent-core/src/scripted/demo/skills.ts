/*
 * Builds one sample skill out of fixed texts: they are joined into a skill document, which becomes
 * the sole file of a built-in skill.
 */
import { SKILL_DOCUMENT, skillDocument } from "../../features/skills/skillDocument.ts";
import { builtInSkill } from "../../features/skills/sync/builtInSkills.ts";
import type { OfferedSkill } from "../../features/skills/sync/SkillOffer.ts";

/**
 * Goes both into the document and to builtInSkill, so the two can't disagree about the name.
 */
const NAME = "competitor-watch";
const DESCRIPTION = "Compares the prices and ratings of your products with those of their closest competitors.";
const INSTRUCTIONS = `# Competitor watch

1. Ask which products to compare, unless the user has named them.
2. Find the three closest competitors of each, and note price, rating and number of reviews.
3. Answer with one table, and say where the user is more than 10 % dearer.`;

/** One more built-in skill, whose sync the demo lets fail. */
export function demoSkill(): OfferedSkill {
  return builtInSkill(NAME, { [SKILL_DOCUMENT]: skillDocument(NAME, DESCRIPTION, INSTRUCTIONS) });
}
