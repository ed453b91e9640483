import { BROWSER_TOOLS, check, openRecord } from "@korvane/protocol";
import * as z from "zod";
import { BrowserCallError } from "./BrowserLine.ts";
import type { AskBrowser } from "./withBrowser.ts";

const BLANK = "about:blank";
const ROUNDS = 5;
/**
 * A round stays below the five seconds after which the main process gives up on a script. A new tab holds a blank
 * document until its own arrives.
 */
const AFTER_LOAD = `new Promise((resolve) => {
  const tell = () => resolve({ url: location.href, title: document.title, state: document.readyState });
  if (document.readyState === "complete" && location.href !== "${BLANK}") return tell();
  addEventListener("load", tell);
  setTimeout(tell, 3000);
})`;

const PageState = openRecord({ url: z.string(), title: z.string(), state: z.string() });

/**
 * An address counts as opened before its page has any text. This waits for that, though not for slow pictures, and
 * tells where the tab ended up.
 */
export async function loadedPage(ask: AskBrowser, openedUrl = BLANK) {
  if (openedUrl === BLANK) return { url: BLANK };
  for (let round = 0; round < ROUNDS; round++) {
    const answer = await ask(BROWSER_TOOLS.EVALUATE, { expression: AFTER_LOAD }).catch((error) => {
      // A page that sends the tab on takes our script with it.
      if (!(error instanceof BrowserCallError) || error.code === "CDP_CONNECTION_CLOSED") throw error;
    });
    const page = check(PageState, answer);
    if (!page.ok) continue;
    const { url, title, state } = page.value;
    if (url.startsWith("chrome-error:")) throw new Error("The tab shows an error instead of the page.");
    if (state !== "loading" && url !== BLANK) return { url, title };
  }
  return { url: openedUrl, stillLoading: true };
}
