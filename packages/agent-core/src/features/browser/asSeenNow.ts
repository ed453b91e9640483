import { BROWSER_TOOLS, checked } from "@korvane/protocol";
import type { Operation, ToolScope } from "../../conversation/tools/Tool.ts";
import type { Browsers } from "./Browsers.ts";
import { approvalOf, TOUCHING_TOOLS } from "./browserApprovals.ts";
import { browserOf, lastSnapshot, SeenThing } from "./lastSnapshot.ts";

/** The user is asked about what a click or a text would reach by then, in the words that stand there. */
export function asSeenNow(
  name: string,
  args: Record<string, unknown>,
  scope: ToolScope,
  browsers: Browsers,
): Operation | undefined {
  const { run } = scope;
  const operation = approvalOf(name, args, scope);
  const page = lastSnapshot(browserOf(args, run), run);
  if (!operation || !page || !TOUCHING_TOOLS.includes(name)) return operation;
  return {
    ...operation,
    async asOfNow() {
      const { storeId, submit, ...target } = args;
      const look = {
        ...target,
        seenUrl: page.url,
        step: run.roundsDone,
        isPress: name !== "bm_type" || submit === true,
      };
      const place = { storeId: typeof storeId === "string" ? storeId : undefined, needsSeenTab: true };
      const answer = await browsers.use(run, place, (ask) => ask(BROWSER_TOOLS.SNAPSHOT, look));
      return approvalOf(name, args, scope, checked(SeenThing, answer)) ?? operation;
    },
  };
}
