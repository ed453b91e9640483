import { BROWSER_TOOLS, check, openRecord, z } from "@korvane/protocol";
import type { Wording } from "../../ground/model/wording.ts";
import { type AskBrowser, BrowserCallError } from "./BrowserLine.ts";

const BLANK = "about:blank";
const ROUNDS = 5;
/**
 * A page that sends the tab on takes our script with it, which the browser tells by a number. After any other failure
 * the tab or the browser may be gone, and a further look would find some other page.
 */
const BUSY_PAGE_CODE = /^(-\d+|CDP_COMMAND_TIMEOUT|EVALUATE_FAILED)$/;
/**
 * A round stays below the five seconds after which the main process gives up on a script. A new tab holds a blank
 * document until its own arrives.
 */
const AFTER_LOAD = `new Promise((resolve) => {
  const status = performance.getEntriesByType("navigation")[0]?.responseStatus;
  const tell = () => resolve({ url: location.href, title: document.title, state: document.readyState, status });
  if (document.readyState === "complete" && location.href !== "${BLANK}") return tell();
  addEventListener("load", tell);
  setTimeout(tell, 3000);
})`;

const PageState = openRecord({ url: z.string(), title: z.string(), state: z.string(), status: z.number().optional() });

/**
 * An address counts as opened before its page has any text. This waits for that, though not for slow pictures, and
 * tells where the tab ended up.
 */
export async function loadedPage(ask: AskBrowser, say: Wording, openedUrl = BLANK) {
  if (openedUrl === BLANK) return { url: BLANK };
  let unfinished: { url: string; stillLoading: true } | undefined;
  for (let round = 0; round < ROUNDS; round++) {
    // Only the first waits for what the page fetches: one that never ends would keep each round waiting.
    const answer = await ask(BROWSER_TOOLS.EVALUATE, { expression: AFTER_LOAD, isLook: round > 0 }).catch((error) => {
      if (!(error instanceof BrowserCallError && BUSY_PAGE_CODE.test(error.code))) throw error;
    });
    const page = check(PageState, answer);
    if (!page.ok || page.value.url === BLANK) continue;
    const { url, title, state, status = 0 } = page.value;
    if (url.startsWith("chrome-error:")) {
      throw new Error(say("browser.tabShowsError"));
    }
    const shown = { url, title, ...(status >= 400 && { errorStatus: status }) };
    if (state !== "loading") return shown;
    unfinished = { ...shown, stillLoading: true };
  }
  if (!unfinished) throw new Error(say("browser.loadsTooLong"));
  return unfinished;
}
