export interface ProposedPlan {
  /** The text around the plan. */
  body: string;
  plan: { markdown: string; title: string } | null;
  /** A plan has begun and isn't closed yet. */
  generating: boolean;
}

const OPENING_TAG = "<proposed_plan>";
const CLOSING_TAG = "</proposed_plan>";
/** Some models put the whole plan into a code block, whose fences are no part of it. */
const PLAN_BLOCK = /(?:(`{3,})\w*\s*)?<proposed_plan>(.*?)<\/proposed_plan>(?:\s*\1(?<=`))?/gs;
const CODE_SPAN = /(?<!`)(`+)(?!`).*?(?<!`)\1(?!`)/gs;

/** Takes the plan out of what the agent wrote. A tag inside backticks is just text, unless it begins a line. */
export function parseProposedPlan(text: string, runFinished: boolean): ProposedPlan {
  const masked = text.replace(CODE_SPAN, (span) => span.replace(/(?<!^[ \t]*)<(\/?proposed_plan>)/gm, "\uE000$1"));
  const unmask = (piece: string) => piece.trim().replace(/\uE000(\/?proposed_plan>)/g, "<$1");
  const bodyOf = (piece: string) => unmask(piece.replace(PLAN_BLOCK, ""));

  const opening = masked.lastIndexOf(OPENING_TAG);
  const isOpen = opening > masked.lastIndexOf(CLOSING_TAG);
  if (isOpen && !runFinished) return { body: bodyOf(masked.slice(0, opening)), plan: null, generating: true };

  const markdown = [...masked.matchAll(PLAN_BLOCK)].map(([, , content = ""]) => unmask(content)).findLast(Boolean);
  return {
    body: bodyOf(isOpen ? masked.slice(0, opening) + masked.slice(opening + OPENING_TAG.length) : masked),
    plan: markdown ? { markdown, title: planTitle(markdown) } : null,
    generating: false,
  };
}

/** Its first top-level heading, else its first line. */
function planTitle(markdown: string): string {
  const lines = markdown.split("\n").map((line) => line.trim());
  const line = lines.find((candidate) => /^#\s+\S/.test(candidate)) ?? lines.find(Boolean) ?? "";
  return line.replace(/^#{1,6}\s*/, "");
}
