import { scriptCall } from "../../connection/scriptCall.ts";
import type { Screen } from "../reading/pageAnswers.ts";
import type { PageActions } from "../reading/pageScriptTerms.ts";
import snapshotClickableElements from "./clickableElements.page.ts?script";
import pageActions from "./pageActions.page.ts?script";

/** With the numbers from the first one on. */
export const lookScript = (first: number, screen?: Screen) => scriptCall(snapshotClickableElements, first, screen);

export function pageActionScript<Name extends keyof PageActions>(name: Name, ...args: Parameters<PageActions[Name]>) {
  return scriptCall(`${pageActions}.${name}`, ...args);
}

/** For a look at the page: until the first of a document has come, it has no root, and nothing can be seen. */
export function onceThereIsContent(expression: string): string {
  const begun = "new Promise((resolve) => new MutationObserver(resolve).observe(document, { childList: true }))";
  return `(async () => { if (!document.documentElement) await ${begun}; return ${expression}; })()`;
}
