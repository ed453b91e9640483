import { BROWSER_TOOLS, browserCalls, checked, DIRECT_RUNTIME_KEY, NUMBERS_OF_PAGE } from "@korvane/protocol";
import { siteOf } from "../../conversation/tools/siteOf.ts";
import type { Operation, ToolScope } from "../../conversation/tools/Tool.ts";
import type { AskBrowser } from "./BrowserLine.ts";
import type { Browsers } from "./Browsers.ts";
import { addressMeantBy, approvalOf, type Deed } from "./browserApprovals.ts";
import { browserOf, lastPage } from "./lastPage.ts";
import { placeOf } from "./onPageInReach.ts";

/**
 * The user is asked about what a click or a text would reach by then, in the words that stand there. An address on the site
 * where the store's tab stands needs no question.
 */
export function asSeenNow(
  deed: Deed | undefined,
  args: Record<string, unknown> & { storeId?: string },
  scope: ToolScope,
  browsers: Browsers,
): Operation | undefined {
  const { run } = scope;
  const operation = approvalOf(deed, args, scope);
  const address = URL.parse(String(args.url));
  const browser = browserOf(args, run);
  if (!operation || deed === "by script" || (address && browser === DIRECT_RUNTIME_KEY)) return operation;
  const seenUrl = addressMeantBy(deed, args, run);
  const lookAt = <Answer>(look: (ask: AskBrowser) => Promise<Answer>) =>
    browsers.use(scope, { storeId: args.storeId, seenUrl }, look);
  // Only a look tells whether it belongs to another website, which the page shows in a frame. A yes for the page isn't for that.
  const mayBeInFrame = !address && !(Number(args.elementIndex) < NUMBERS_OF_PAGE);
  return {
    ...operation,
    isAllowed: operation.isAllowed && !mayBeInFrame,
    async asOfNow() {
      if (address) {
        const known = lastPage(browser, run, scope.past.ownCalls)?.url;
        const place = URL.parse(known ?? String(await lookAt((ask) => placeOf(ask).catch(() => ""))));
        return place && siteOf(place) === siteOf(address) ? { ...operation, isAllowed: true } : operation;
      }
      const { elementIndex, x, y, beside } = checked(browserCalls.browser_snapshot.params, args);
      const isPress = args.text === undefined || args.submit === true;
      const target = { elementIndex, x, y, beside, seenUrl, isPress };
      const seen = await lookAt((ask) => ask(BROWSER_TOOLS.SNAPSHOT, target));
      return "beside" in seen ? (approvalOf(deed, args, scope, seen) ?? { ...operation, isAllowed: true }) : operation;
    },
  };
}
