import { BROWSER_TOOLS, browserCalls, checked, DIRECT_RUNTIME_KEY } from "@korvane/protocol";
import { siteOf } from "../../conversation/tools/siteOf.ts";
import type { Operation, ToolScope } from "../../conversation/tools/Tool.ts";
import { adviseOn } from "./adviseOn.ts";
import type { AskBrowser } from "./BrowserLine.ts";
import type { Browsers } from "./Browsers.ts";
import { addressMeantBy, approvalOf } from "./browserApprovals.ts";
import { browserOf, lastPage } from "./lastPage.ts";
import { placeOf } from "./onPageInReach.ts";

/**
 * The user is asked about what a click, a text or a script would reach by then, in the words that stand there. An address
 * on the site where the store's tab stands needs no question.
 */
export function asSeenNow(
  name: string,
  args: Record<string, unknown>,
  scope: ToolScope,
  browsers: Browsers,
): Operation | undefined {
  const { run } = scope;
  const operation = approvalOf(name, args, scope);
  const seenUrl = addressMeantBy(name, args, run);
  const address = URL.parse(String(args.url));
  if (!operation || (!address && seenUrl === undefined)) return operation;
  const storeId = typeof args.storeId === "string" ? args.storeId : undefined;
  const lookAt = <Answer>(look: (ask: AskBrowser) => Promise<Answer>) =>
    browsers.use(scope, { storeId, needsSeenTab: !address }, look);
  return {
    ...operation,
    async asOfNow() {
      if (address) {
        const browser = browserOf(args, run);
        if (browser === DIRECT_RUNTIME_KEY) return operation;
        const known = lastPage(browser, run, scope.past.ownCalls)?.url;
        const place = URL.parse(known ?? String(await lookAt((ask) => placeOf({ ask }).catch(() => ""))));
        return place && siteOf(place) === siteOf(address) ? { ...operation, isAllowed: true } : operation;
      }
      const advise = (error: unknown) => adviseOn(error, run.say);
      if (name === "bm_evaluate") {
        await lookAt((ask) => placeOf({ ask }, seenUrl).catch(advise));
        return operation;
      }
      const { elementIndex, x, y, beside } = checked(browserCalls.browser_snapshot.params, args);
      const isPress = name !== "bm_type" || args.submit === true;
      const seen = await lookAt((ask) =>
        ask(BROWSER_TOOLS.SNAPSHOT, { elementIndex, x, y, beside, seenUrl, isPress }).catch(advise),
      );
      return "beside" in seen ? (approvalOf(name, args, scope, seen) ?? { ...operation, isAllowed: true }) : operation;
    },
  };
}
