import { BROWSER_TOOLS, check, openRecord } from "@korvane/protocol";
import * as z from "zod";
import { BrowserCallError } from "./BrowserLine.ts";
import type { AskBrowser } from "./withBrowser.ts";

const ROUNDS = 4;
/** A round stays below the five seconds after which the main process gives up on a script. */
const AFTER_LOAD = `new Promise((resolve) => {
  const tell = () => resolve({ url: location.href, title: document.title, state: document.readyState });
  if (document.readyState === "complete") return tell();
  addEventListener("load", tell);
  setTimeout(tell, 3000);
})`;

const PageState = openRecord({ url: z.string(), title: z.string(), state: z.string() });

/**
 * A navigation is answered as soon as the document begins to arrive, when it has no text yet. This waits for the
 * rest, though not for slow pictures, and tells where the tab ended up; of a page that takes too long, nothing.
 */
export async function loadedPage(ask: AskBrowser): Promise<{ url: string; title: string } | undefined> {
  for (let round = 0; round < ROUNDS; round++) {
    const answer = await ask(BROWSER_TOOLS.EVALUATE, { expression: AFTER_LOAD }).catch((error) => {
      // A page that sends the tab on takes our script with it.
      if (!(error instanceof BrowserCallError) || error.code === "CDP_CONNECTION_CLOSED") throw error;
    });
    const page = check(PageState, answer);
    if (page.ok && page.value.state !== "loading") return { url: page.value.url, title: page.value.title };
  }
  return undefined;
}
