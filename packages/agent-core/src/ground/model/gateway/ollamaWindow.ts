import { z } from "@korvane/protocol";
import { withTimeLimit } from "../../surroundings/withTimeLimit.ts";
import { listedWindowOf } from "./ContextWindow.ts";
import type { GatewayLine } from "./GatewayLine.ts";
import { parsed } from "./parsed.ts";

const LIMIT_MS = 2_000;
const LoadedModels = z.object({ models: z.array(z.looseObject({ name: z.string() })) });

/**
 * Ollama cuts a question that is longer than the model's window without a word, and names that window only once the model is
 * loaded. So `note` hears of it before the answer goes on, and may refuse that. Any other server's answer passes as it is.
 */
export async function* notingOllamaWindow(
  answer: AsyncIterable<string>,
  model: string,
  line: GatewayLine,
  note: (tokens: number) => void,
): AsyncIterable<string> {
  let hasBegun = false;
  for await (const text of answer) {
    const tokens = !hasBegun && text.includes('"fp_ollama"') && (await windowOf(model, line));
    if (tokens) note(tokens);
    hasBegun = true;
    yield text;
  }
}

async function windowOf(model: string, line: GatewayLine): Promise<number | undefined> {
  let list = "";
  try {
    for await (const text of line.read("/../api/ps", undefined, withTimeLimit(LIMIT_MS))) list += text;
  } catch {
    // A gateway before it may not have this.
  }
  const { models = [] } = LoadedModels.safeParse(parsed(list)).data ?? {};
  return listedWindowOf(models.find(({ name }) => name === model || name === `${model}:latest`) ?? {});
}
