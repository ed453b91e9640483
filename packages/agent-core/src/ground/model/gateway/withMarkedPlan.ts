import type { ModelChunk } from "../TurnModel.ts";

const OPENING = "<proposed_plan>";
const CLOSING = "</proposed_plan>";
const FENCE = /^\s*```\w*\s*$/;
const PLAN_HEADING = /^#{1,3} .*(plan\b|计划|方案)/i;
const STEP = /^[*#\s]*(\d+[.、)]|第.{1,3}步|step \d|步骤)/i;

/**
 * A plan that a model forgot to mark, to close, or put into a code block is still one that the user wants to decide on.
 * Its text comes line by line, which nobody notices: the pages show none of it before the turn's end.
 */
export async function* withMarkedPlan(chunks: AsyncIterable<ModelChunk>): AsyncIterable<ModelChunk> {
  const marks = new PlanMarks();
  let line = "";
  let isFinal = true;
  const textOf = (delta: string): ModelChunk[] =>
    delta ? [{ kind: "text", delta, final: isFinal || marks.haveBegun }] : [];
  try {
    for await (const chunk of chunks) {
      if (chunk.kind === "text") {
        const lines = (line + chunk.delta).split(/(?<=\n)/);
        line = lines.at(-1)?.endsWith("\n") ? "" : (lines.pop() ?? "");
        isFinal = chunk.final;
        yield* textOf(lines.map((whole) => marks.read(whole)).join(""));
      } else {
        if (chunk.kind === "tool") {
          yield* textOf(marks.read(line) + marks.end());
          line = "";
        }
        yield chunk;
      }
    }
  } catch (error) {
    yield* textOf(line);
    throw error;
  }
  yield* textOf(marks.read(line) + marks.end());
}

class PlanMarks {
  #state: "none" | "guessed" | "open" | "closed" = "none";
  #steps = 0;
  /** A code block's first line, until the next one tells whether the block is the plan. */
  #fence = "";
  #isInCode = false;
  #isFenced = false;

  get haveBegun(): boolean {
    return this.#state !== "none";
  }

  read(line: string): string {
    const fence = this.#fence;
    this.#fence = "";
    if (line.includes(OPENING) && !this.#isInCode) {
      const before = this.#state === "guessed" ? `${CLOSING}\n` : "";
      this.#isFenced = fence !== "";
      this.#state = line.includes(CLOSING) ? "closed" : "open";
      return before + line;
    }
    if (this.#state === "open") {
      if (line.includes(CLOSING)) this.#state = "closed";
      return line;
    }
    if (fence) this.#isInCode = true;
    if (FENCE.test(line)) return fence + this.#readFence(line);
    if (STEP.test(line)) this.#steps++;
    if (this.#state !== "none" || this.#isInCode || !PLAN_HEADING.test(line)) return fence + line;
    this.#state = "guessed";
    return `${OPENING}\n${line}`;
  }

  #readFence(line: string): string {
    if (this.#isFenced) {
      this.#isFenced = false;
      return "";
    }
    if (this.#isInCode) {
      this.#isInCode = false;
      return line;
    }
    this.#fence = line;
    return "";
  }

  /** What is only called a plan, and has no steps, stays unclosed, and so a text. */
  end(): string {
    const isPlan = this.#state === "open" || (this.#state === "guessed" && this.#steps > 1);
    if (isPlan) this.#state = "closed";
    return this.#fence + (isPlan ? `\n${CLOSING}` : "");
  }
}
