/*
 * Runs one piece of work against a plain browser and a store's at once, and joins their results in
 * one list. Both browsers share one shop and one line, whose messages travel over the parent port.
 * The shop must be listening before the browsers are made, since they need its origin.
 */
import { randomUUID } from "node:crypto";
import { BrowserLine } from "@korvane/agent-core/browser";
import { parentPort } from "@korvane/shell/helper";
import { type Place, TrialBrowser } from "./TrialBrowser.ts";
import { TrialShop } from "./TrialShop.ts";

const PLACES: Place[] = [
  { name: "plain browser", target: { kind: "direct" } },
  {
    name: "store s1",
    target: { kind: "store", storeId: "s1" },
    securePage: "https://sellercentral.amazon.com/orders",
  },
];

/** Does the work in each browser, side by side, over a port to the browser tools like the agent's. */
export async function inTrialBrowsers<Result>(
  sessionId: string,
  work: (browser: TrialBrowser) => Promise<Result[]>,
): Promise<Result[]> {
  const parent = parentPort;
  if (!parent) throw new Error("This runs only as a helper process of the application");
  const shop = await TrialShop.open();
  const life = new AbortController();
  const line = new BrowserLine({
    main: {
      post: (message) => parent.postMessage(message),
      onMessage: (listener) => parent.on("message", listener),
    },
    life: life.signal,
    surroundings: { newId: randomUUID },
  });
  const browsers = PLACES.map((place) => new TrialBrowser(line, place, shop.origin, sessionId));
  line.onEvent = ({ name, data }) => {
    // Events aren't sorted here: both browsers hear the target, whichever runtime closed.
    if (name === "runtime-closed") for (const browser of browsers) browser.hear(data.target);
  };
  try {
    // Results keep the order of PLACES, whichever browser finishes first. One rejection ends the
    // wait, and the line and the shop with it, even if the other browser is still at work.
    return (await Promise.all(browsers.map(work))).flat();
  } finally {
    life.abort();
    shop.close();
  }
}
