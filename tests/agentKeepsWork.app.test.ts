/*
 * Checks what becomes of the pages an agent has worked on when the chat gets its next message, and
 * when the person types in them, moves them or closes them. Each request carries a numbered
 * errand, by which the model finds its plan of steps and files the results it was told. ask()
 * sends such a plan to a chat, waits for the end of the turn and gives the last result, which the
 * expectations read. All chats share one store, so its tabs carry over from one part to the next.
 */
import { chatRequest, type ModelRequest, type Reply, startModelServer } from "@korvane/agent-core/testing";
import { expect, onTestFinished, test } from "vitest";
import { connect, until } from "./chatInWindow.ts";
import { connectToProfile, findPage, STEERABLE_BROWSERS } from "./extensionInBrowser.ts";
import { launchKorvane } from "./launchKorvane.ts";
import { openStore, profileOf } from "./storesInWindow.ts";

const SHOP = "https://sellercentral.amazon.com";
const SLOW = { timeout: 60_000 };

/**
 * The pages keep their state in the document alone: a variant, a refund or a typed value is gone
 * once the page is loaded anew. The price is the exception, as it sends each change to an address
 * under /saved, where the test can read it.
 */
const PAGES = {
  "/listing": `<title>New listing</title><input aria-label="Title"><a href="/images">Images</a>
    <button onclick="this.after(' Variant of ' + document.querySelector('input').value)">Add variant</button>`,
  "/steps": `<form method="post"><input aria-label="Name"><button>Next</button></form>`,
  "/order/*": `<title>Order</title><textarea aria-label="Reply"></textarea><nav><a href="/returns">Returns</a></nav>
    <button onclick="this.after(' Refunded ' + location.pathname)">Refund</button>`,
  "/returns": "3 returns are open",
  "/price/*": `<input aria-label="Price" onchange="fetch('/saved' + location.pathname + '/' + this.value).then((it) => it.text())">`,
  "/label": `<button onclick="location = window.URL.createObjectURL(new Blob(['Parcel 4711']))">Print</button>`,
  "/ap/signin": "5 orders today",
};

/** What a press or a text needs is looked up first. "to" goes to the tab in front. */
type Step = "look" | "to" | `${"open" | "press" | "type"} ${string}`;

/** A model that does in the store what the test says, by the words of the request. */
async function startObedientModel() {
  const plans: Record<string, Step[]> = {};
  const told: Record<string, string[]> = {};
  // Keeps no place of its own: the number of tool results since the last user message tells which
  // step is next.
  function answer({ messages, tools }: ModelRequest, reply: Reply) {
    if (!tools) return reply.say("A chat");
    const last = messages.findLastIndex(({ role }) => role === "user");
    // The content is searched as JSON, so it may be a plain string or a list of parts.
    const [request = ""] = /Errand \d+/.exec(JSON.stringify(messages[last])) ?? [];
    const results = messages.slice(last + 1).flatMap(({ role, content }) => (role === "tool" ? String(content) : []));
    // Replaced with the whole list at each request, so the last entry is the newest result.
    told[request] = results;
    // "press Next" becomes a look and then the press, which needs the element's number. After
    // "open /steps" and "type Name=Mug", three steps become five with such a press at the end, and
    // it is due once four results are in.
    const steps = plans[request]?.flatMap((step): Step[] => (/^(press|type)/.test(step) ? ["look", step] : [step]));
    // "type Title=Mug" gives the verb "type", the name "Title" and the text "Mug". Past the last
    // step there is nothing to match, the verb stays empty, and the model says "Done", which ends
    // the turn.
    const [, verb = "", name = "", text] = /^(\w+) ?([^=]*)=?(.*)$/.exec(steps?.[results.length] ?? "") ?? [];
    // Only a result with a snapshot has elements. That is why the look must come directly before a
    // press or a text.
    const { elements = [] } = JSON.parse(results.at(-1) ?? "{}").data?.snapshot ?? {};
    const elementIndex = elements.findIndex((it: { name: string }) => it.name === name);
    const calls: Record<string, [name: string, args: object]> = {
      look: ["bm_snapshot", {}],
      to: ["bm_switch_tab", {}],
      open: ["bm_navigate", { url: SHOP + name }],
      press: ["bm_click", { elementIndex }],
      type: ["bm_type", { elementIndex, text }],
    };
    const [tool, args] = calls[verb] ?? [];
    reply.say(tool ? { kind: "tool", name: tool, args: { storeId: "s1", ...args } } : "Done");
  }
  const server = await startModelServer(answer);
  onTestFinished(server.close);
  return { env: { DUNMERE_AI_GATEWAY_BASE_URL: server.address, KORVANE_AI_KEY: "k" }, plans, told };
}

test("what is filled in stays for the chat's next message, which begins anew where the agent has only looked", async () => {
  const { env, plans, told } = await startObedientModel();
  const app = await connect(await launchKorvane({ signIn: true, env: { ...STEERABLE_BROWSERS, ...env } }));
  const { page, services } = app;
  services.addFault({ path: "/steps", method: "POST", raw: "Which material?" });
  for (const [path, raw] of Object.entries(PAGES)) services.addFault({ path, raw });
  await openStore(page, "s1");
  const browser = await connectToProfile(profileOf(app, "s1"));

  function plan(steps: Step[]): string {
    // Counting the plans gives each request its own number, also across chats.
    const request = `Errand ${Object.keys(plans).length + 1}`;
    plans[request] = steps;
    return request;
  }
  /** In the given chat, or else a new one. Gives what the agent is told last. */
  async function ask(chat: { id?: string }, ...steps: Step[]): Promise<string | undefined> {
    const request = plan(steps);
    // Without an id the request begins a new chat. The preference lets the actions run without a
    // card, as nobody here would answer one.
    const sent = chatRequest(`${request} on ${SHOP}/`, { sessionId: chat.id, authorizationPreference: "auto_execute" });
    await page.call("agentAPI.chat.request", sent);
    const end = await until(app, ({ requestId, event }) => {
      return requestId === sent.requestId && event.type === "TURN_FINALIZED";
    });
    // Written back into the caller's object, so that the next ask() with it goes on in the same
    // chat.
    chat.id = end.sessionId;
    return told[request]?.at(-1);
  }
  async function goTo(path: string) {
    const tab = await findPage(browser, path);
    await browser.activatePage(tab.pageId);
    await expect.poll(() => tab.evaluate(() => document.visibilityState)).toBe("visible");
    return tab;
  }

  const [listing, wizard, order, prices, refund, label, form] = [{}, {}, {}, {}, {}, {}, {}];
  await ask(listing, "open /listing", "type Title=Mug", "press Add variant");
  // Errands of other chats come in between, and must not take over the tab with the listing that
  // is filled in.
  for (const _ of ["two", "errands"]) await ask({}, "open /returns");
  expect(await ask(listing, "open /returns")).toContain("New listing (");
  await ask(wizard, "open /steps", "type Name=Mug", "press Next");
  // Loading /steps again would bring back the form with the name. These words come from posting
  // it, so seeing them means that the page itself was kept.
  expect(await ask(wizard, "look")).toContain("Which material?");

  await ask(order, "open /order/17");
  const reply = await goTo("/order/17");
  await reply.evaluate(() => document.querySelector("textarea")?.focus());
  // Enters the words as an edit by the person would, with its input event, and not by setting the
  // value.
  await reply.evaluate(() => document.execCommand("insertText", false, "Dear Ann"));
  // The link would leave the page and lose the person's reply, so the press is held back and the
  // agent told where it leads. When the agent insists, it gets there.
  expect(await ask(order, "press Returns")).toMatch(/nothing was pressed: it leads to [^ ]+\/returns/);
  expect(await ask(order, "press Returns", "press Returns", "look")).toContain("3 returns");

  await ask(prices, "open /price/1", "type Price=11", "open /price/2", "type Price=12");
  const saved = () => services.calls({ path: "/saved/*" }).map(({ path }) => path);
  // The field saves on its change event, which typing alone doesn't fire. Each price must be saved
  // under its own page, the first before the agent moves on and the second by the end of the turn.
  await expect.poll(saved).toEqual(["/saved/price/1/11", "/saved/price/2/12"]);
  await ask(prices, "type Price=13", "open /returns");
  await expect.poll(saved).toContain("/saved/price/2/13");

  await ask(refund, "open /order/18", "press Refund", "look");
  const refunded = await goTo("/order/18");
  // The person takes the tab elsewhere after the refund, and the agent must still be told of the
  // order that it worked on.
  await refunded.evaluate(() => location.assign("/order/99"));
  await findPage(browser, "/order/99");
  expect(await ask(refund, "look")).toContain("/order/18");

  await ask(label, "open /label", "press Print", "look");
  // The label is made by the page itself and has no address at the shop, so it can't be fetched
  // again for the next message.
  expect(await ask(label, "look")).toContain("Parcel 4711");

  // A tab of the person's own, with a query that tells it from the agent's listing.
  await browser.createPage(`${SHOP}/listing?own`);
  await goTo("/listing?own");
  expect(await ask({}, "to")).toContain("was loaded at");
  await ask(form, "to", "type Title=Cup");
  expect(await ask(form, "look")).toContain('"value":"Cup"');
  const own = await findPage(browser, "/listing?own");
  await own.evaluate(() => location.assign("/order/99"));
  await expect.poll(own.text).toContain("Returns");
  // The agent is told both where the tab was when it last saw it and where the person has taken it
  // since.
  expect(await ask(form, "look")).toContain(`/listing?own, now at ${SHOP}/order/99`);
  await ask(form, "type Title=Cap");
  // Goes by address, because the tab first found as "own" has moved on to /order/99.
  for (const { pageId, url } of await browser.listPages()) if (url.endsWith("?own")) await browser.closePage(pageId);
  expect(await ask(form, "look")).toContain("closed by now");

  const control = (resource: string, action: string, params: object) =>
    page.call("agentAPI.control", { resource, action, params });
  // The schedule names midnight on 29 February, so the run seen here comes from runNow.
  const task = { name: "Orders", cron: "0 0 29 2 *", modelRef: "auto", sessionPolicy: "new_session_per_run" };
  const request = plan(["look"]);
  const { data } = await control("cronTask", "create", { ...task, requestTemplate: { input: request } });
  await control("cronTask", "runNow", { id: data.id });
  // The task runs in a new session and just looks, so what it finds is the page that the shop
  // serves at /ap/signin.
  await expect.poll(() => told[request]?.at(-1), SLOW).toContain("5 orders today");
}, 240_000);
