/*
 * Builds a scenario from a single tool call: the first pass makes the call, and the next answers
 * from its result, with the error text on failure.
 */
import { answer, call, type Scenario, type Scene } from "./Scene.ts";

/** Makes one call and says truthfully how it went. */
export function oneCall(tool: string, argsOf: (scene: Scene) => Record<string, unknown>): Scenario {
  return (scene) => {
    const {
      say,
      results: [result],
    } = scene;
    if (!result) return [call(tool, argsOf(scene))];
    if (result.ok) return [answer(say("That's done.", "已经办好了。"))];
    return [answer(say(`I couldn't do that. ${result.errorText}`, `这件事没能办成。${result.errorText}`))];
  };
}
