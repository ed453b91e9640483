import { parseProposedPlan } from "@korvane/protocol";
import type { ModelChunk } from "../TurnModel.ts";

const OPENING = "<proposed_plan>";
const CLOSING = "</proposed_plan>";
const FENCED_PLAN = /```\w*\n(\s*<proposed_plan>.*?<\/proposed_plan>\s*)```/gs;
const PLAN_HEADING = /^#{1,3} .*(plan\b|计划|方案)/im;
const STEP = /^[*#\s]*(\d+[.、)]|第.{1,3}步|step \d|步骤)/gim;

/**
 * A plan that a model forgot to mark, or marked in a code block, is still one that the user wants to decide on. Holding
 * the text back costs nobody anything: the pages show none of a plan turn before its end.
 */
export async function* withMarkedPlan(chunks: AsyncIterable<ModelChunk>): AsyncIterable<ModelChunk> {
  let held = "";
  let marked = "";
  let isFinal = true;
  try {
    for await (const chunk of chunks) {
      if (chunk.kind === "text" && !marked) {
        held += chunk.delta;
        isFinal = chunk.final;
        const start = held.indexOf(OPENING);
        if (start < 0 || held.slice(0, start).includes("`")) continue;
        marked = held;
        held = "";
        yield { ...chunk, delta: marked };
        continue;
      }
      if (chunk.kind === "text") marked += chunk.delta;
      if (chunk.kind === "tool" && held) {
        yield { kind: "text", delta: held, final: isFinal };
        held = "";
      }
      yield chunk;
    }
  } catch (error) {
    if (held) yield { kind: "text", delta: held, final: isFinal };
    throw error;
  }
  if (held) yield { kind: "text", delta: markPlan(held), final: isFinal };
  else if (isOpen(marked)) yield { kind: "text", delta: `\n${CLOSING}`, final: true };
}

const isOpen = (text: string) => text.lastIndexOf(OPENING) > text.lastIndexOf(CLOSING);

function markPlan(text: string): string {
  const bare = (isOpen(text) ? `${text}\n${CLOSING}` : text).replace(FENCED_PLAN, "$1");
  if (parseProposedPlan(bare, true).plan) return bare;
  const isPlan = PLAN_HEADING.test(text) && (text.match(STEP)?.length ?? 0) > 1;
  return isPlan ? `${OPENING}\n${text.trim()}\n${CLOSING}` : text;
}
