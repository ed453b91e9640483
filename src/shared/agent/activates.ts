import { type AppContext, isSameContext, type SwitchContextResult } from "@korvane/protocol";

/** Whether the agent's answer to a switch says that it is now in that context. */
export function activates(result: SwitchContextResult, context: AppContext): boolean {
  return (result.status === "switched" || result.status === "noop") && isSameContext(result.context, context);
}
