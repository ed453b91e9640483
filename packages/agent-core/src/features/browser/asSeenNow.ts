import { BROWSER_TOOLS, checked } from "@korvane/protocol";
import type { Operation, ToolScope } from "../../conversation/tools/Tool.ts";
import { adviseOn } from "./adviseOn.ts";
import type { Browsers } from "./Browsers.ts";
import { addressMeantBy, approvalOf } from "./browserApprovals.ts";
import { SeenThing } from "./lastSnapshot.ts";
import { placeOf } from "./onPageInReach.ts";

/** The user is asked about what a click, a text or a script would reach by then, in the words that stand there. */
export function asSeenNow(
  name: string,
  args: Record<string, unknown>,
  scope: ToolScope,
  browsers: Browsers,
): Operation | undefined {
  const { run } = scope;
  const operation = approvalOf(name, args, scope);
  const seenUrl = addressMeantBy(name, args, run);
  if (!operation || seenUrl === undefined) return operation;
  return {
    ...operation,
    async asOfNow() {
      const { storeId, submit, ...target } = args;
      const look = { ...target, seenUrl, isPress: name !== "bm_type" || submit === true };
      const place = { storeId: typeof storeId === "string" ? storeId : undefined, needsSeenTab: true };
      const isScript = name === "bm_evaluate";
      const answer = await browsers.use(run, place, (ask) =>
        (isScript ? placeOf({ ask }, seenUrl) : ask(BROWSER_TOOLS.SNAPSHOT, look)).catch((error) =>
          adviseOn(error, run.say),
        ),
      );
      return isScript ? operation : (approvalOf(name, args, scope, checked(SeenThing, answer)) ?? operation);
    },
  };
}
