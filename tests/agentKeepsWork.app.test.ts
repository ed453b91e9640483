import { appendFileSync } from "node:fs";
import { chatRequest, type ModelRequest, type Reply, startModelServer } from "@korvane/agent-core/testing";
import { expect, onTestFinished, test } from "vitest";
import { connect, until } from "./chatInWindow.ts";
import { connectToProfile, findPage, STEERABLE_BROWSERS } from "./extensionInBrowser.ts";
import { launchKorvane } from "./launchKorvane.ts";
import { openStore, profileOf } from "./storesInWindow.ts";

const SHOP = "https://sellercentral.amazon.com";
const SLOW = { timeout: 60_000 };

/** Of the shop, as it also answers what is sent there. */
const PAGES: Record<string, string> = {
  "/listing": `<title>New listing</title><input aria-label="Title"><a href="/images">Images</a>
    <button onclick="this.after(' Variant ' + document.querySelector('input').value)">Add variant</button>`,
  "/images": "<title>Images</title>No images yet",
  "/steps": `<title>Step 1</title><form method="post" action="/steps"><input name="name" aria-label="Name"><button>Next</button></form>`,
  "/order/*": `<title>Order</title><textarea aria-label="Reply"></textarea><nav><a href="/returns">Returns</a></nav>
    <button onclick="this.after(' Refunded ' + location.pathname)">Refund</button>`,
  "/returns": "<title>Returns</title>3 returns are open",
  "/price/*": `<title>Price</title><input aria-label="Price" onchange="fetch('/saved' + location.pathname + '/' + this.value)">`,
  "/label": `<title>Label</title><button onclick="location.href = window.URL.createObjectURL(new Blob(['Parcel 4711'], { type: 'text/html' }))">Print</button>`,
  "/figures": "<title>Figures</title>5 orders",
};

type Step = "look" | "tabs" | `open ${string}` | `press ${string}` | `type ${string}=${string}` | `to ${string}`;

/** A model that does in a store what the test says, by the words of the request. */
async function startObedientModel() {
  const plans = new Map<string, Step[]>();
  const told = new Map<string, string[]>();
  function answer({ messages, tools }: ModelRequest, reply: Reply) {
    if (!tools) return reply.say("A chat");
    const last = messages.findLastIndex(({ role }) => role === "user");
    const results = messages.slice(last + 1).flatMap(({ role, content }) => (role === "tool" ? String(content) : []));
    const request = [...plans.keys()].findLast((it) => JSON.stringify(messages[last]).includes(it)) ?? "";
    told.set(request, results);
    const [storeId, ...steps] = (plans.get(request) ?? []).flatMap((step) =>
      /^(press|type) /.test(step) ? ["look", step] : step.startsWith("to ") ? ["tabs", step] : step,
    );
    const step = steps[results.length];
    if (!step) return reply.say(`Done: ${request}`);
    const [, verb = "", name = "", text] = /^(\w+) ?([^=]*)=?(.*)$/.exec(step) ?? [];
    const { data } = JSON.parse(results.at(-1) ?? "{}");
    const elementIndex = data?.snapshot?.elements.findIndex((it: { name: string }) => it.name === name);
    const index = data?.tabs?.findIndex((it: { title: string }) => it.title === name);
    const calls: Record<string, [string, object]> = {
      look: ["bm_snapshot", {}],
      tabs: ["bm_tabs", {}],
      open: ["bm_navigate", { url: SHOP + name }],
      press: ["bm_click", { elementIndex }],
      type: ["bm_type", { elementIndex, text }],
      to: ["bm_switch_tab", name === "front" ? {} : { index }],
    };
    const [tool = "", args] = calls[verb] ?? [];
    reply.say({ kind: "tool", name: tool, args: { storeId, ...args } });
  }
  const server = await startModelServer(answer);
  onTestFinished(server.close);
  return { env: { DUNMERE_AI_GATEWAY_BASE_URL: server.address, KORVANE_AI_KEY: "k" }, plans, told };
}

async function openShop() {
  const model = await startObedientModel();
  const app = await connect(await launchKorvane({ signIn: true, env: { ...STEERABLE_BROWSERS, ...model.env } }));
  app.services.addFault({ path: "/steps", method: "POST", raw: "<title>Step 2</title>Which material? <input aria-label='Material'>" });
  for (const [path, raw] of Object.entries(PAGES)) app.services.addFault({ path, raw });
  await openStore(app.page, "s1");
  const browser = await connectToProfile(profileOf(app, "s1"));
  let count = 0;
  /** Gives the chat, and what the agent was told. */
  async function ask(sessionId: string | undefined, ...steps: Step[]) {
    const request = `Errand ${++count}.`;
    model.plans.set(request, ["s1" as Step, ...steps]);
    const more = { sessionId, authorizationPreference: "auto_execute" } as const;
    const sent = chatRequest(`${request} On ${SHOP}/`, more);
    await app.page.call("agentAPI.chat.request", sent);
    const isEnd = (type: string) => type === "TURN_FINALIZED" || type === "WAITING_REQUESTED";
    const last = await until(app, ({ requestId, event }) => requestId === sent.requestId && isEnd(event.type));
    return { sessionId: last.sessionId, told: model.told.get(request) ?? [] };
  }
  const tabs = async () => (await browser.listPages()).map(({ title }) => title).join();
  return { ...app, ask, browser, tabs, model };
}

test("the lines", async () => {
  const { ask, tabs, browser, services } = await openShop();
  const log = (what: string, it: unknown) =>
    appendFileSync("/tmp/keeps.log", `### ${what}: ${JSON.stringify(it)?.slice(0, 1500)}\n`);

  const listing = await ask(undefined, "open /listing", "type Title=Mug", "press Add variant");
  log("listing", listing.told.at(-1));
  for (let i = 0; i < 2; i++) await ask(undefined, "open /returns", "look");
  log("1 tabs after two errands", await tabs());
  log("1 publish it", (await ask(listing.sessionId, "look")).told);

  const steps = await ask(undefined, "open /steps", "type Name=Mug", "press Next", "look");
  log("2 steps", steps.told.at(-1));
  log("2 next", (await ask(steps.sessionId, "look")).told);

  const order = await ask(undefined, "open /order/17", "look");
  const page = await findPage(browser, "/order/17");
  await browser.activatePage(page.pageId);
  await page.evaluate(() => document.querySelector("textarea")?.focus());
  await page.evaluate(() => document.execCommand("insertText", false, "Dear Ann"));
  log("3 returns", (await ask(order.sessionId, "press Returns", "look")).told);
  log("3 reply", await page.evaluate(() => document.querySelector("textarea")?.value ?? "GONE"));

  await ask(
    undefined,
    "open /price/1",
    "type Price=11",
    "open /price/2",
    "type Price=12",
    "open /price/3",
    "type Price=13",
  );
  log(
    "4 saved",
    services.calls({ path: "/saved/*" }).map(({ path }) => path),
  );

  const refund = await ask(undefined, "open /order/18", "press Refund");
  const other = await findPage(browser, "/order/18");
  await browser.activatePage(other.pageId);
  await other.evaluate(() => void (location.pathname = "/order/99"));
  await findPage(browser, "/order/99");
  log("6 shipping", (await ask(refund.sessionId, "look")).told);

  const label = await ask(undefined, "open /label", "press Print", "look");
  log("7 label", (await ask(label.sessionId, "look")).told);

  const own = await browser.createPage(`${SHOP}/listing`);
  await browser.activatePage(own);
  await findPage(browser, "/listing");
  const begun = await ask(undefined, "to front", "type Title=12", "look");
  log("8 typed", begun.told.at(-1));
  log("8 title", (await ask(begun.sessionId, "look")).told);
  log("tabs", await tabs());
}, 300_000);
