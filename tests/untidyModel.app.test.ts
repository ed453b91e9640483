/*
 * Runs the agent panel against a local model server whose answers are awkward: busy, refused,
 * empty, doubled or too long. The first word of the user's message picks a script of replies, and
 * a counter per word moves through it, so a test's wording decides what the model does. Messages
 * without a script get long filler until the conversation is too big and is refused. The tests
 * share the launch helper and the server, and the counters start again before each test.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { chatRequest, type ModelRequest, type Reply, startModelServer } from "@korvane/agent-core/testing";
import { range } from "es-toolkit";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { connect, lastWordOf, snapshot } from "./chatInWindow.ts";
import { ASSISTANT, sendFromComposer } from "./composerInWindow.ts";
import { clickOn } from "./onScreen.ts";
import { CARD, launchWithPanel, sendInNewSession, sessionRow, THREAD, textOf, untilReads } from "./panelInWindow.ts";
import { shareKorvane } from "./shareKorvane.ts";
import { expectLastRow, pressControl, reloadAndOpen } from "./threadInWindow.ts";

const RULE = "Never touch SKU B0X2.";
const WINDOW_BYTES = 60_000;
/** The answer's last words come a little before the turn's end, which lets its work unfold. */
const FINISHED_WORK = `${THREAD} button[aria-label^="Execution: "]:enabled`;
const FOLLOW_UPS = JSON.stringify(["A", "B", "C"].map((prompt) => ({ prompt })));

/**
 * The const assertion keeps "tool" a literal type, as a plain string would not do for a reply
 * part.
 */
const call = (name: string, args: Record<string, unknown>) => ({ kind: "tool" as const, name, args });
const plan = (title: string) => `<proposed_plan>\n# ${title}\n\n1. Look\n</proposed_plan>`;

/**
 * Holds what copying easily loses: a list that starts at 2, a ticked box, empty table cells, a
 * negative number that looks like a list item, and a blank line within code.
 */
const ARRANGED = `2. Lamps
   - [x] Paid

|  | Jan |
|---|---:|
|  | -5 |
| Hose | 7 |

\`\`\`
one

two
\`\`\``;

/** By the first word of the request: what the model answers in turn, and the last of it from then on. */
const CASES: Record<string, ((reply: Reply) => unknown)[]> = {
  Refund: [
    (reply) => reply.say(call("exec", { command: "echo refunded >> refunds.txt" })),
    (reply) => reply.response.writeHead(429, { "retry-after": "20" }).end(),
    (reply) => reply.refuse(402),
    (reply) => reply.say("Order 7 is refunded."),
  ],
  Pack: [(reply) => reply.say(call("exec", { command: `zip orders ${"part.csv ".repeat(300)}; rm -r parts` }))],
  Tidy: [(reply) => reply.say(call("write", { path: "tidy.txt", content: "Tidy" })), (reply) => reply.say()],
  Prepare: [
    (reply) => reply.say(plan("Old plan"), "\n\nBetter:\n\n", plan("New plan"), call("read", { path: "notes.txt" })),
    (reply) => reply.say("That is my plan."),
  ],
  Count: [(reply) => reply.say(call("exec", { command: "seq 3000" })), (reply) => reply.say("Counted.")],
  List: [(reply) => reply.say(ARRANGED)],
  Plan: [(reply) => reply.say(`<proposed_plan>\n${ARRANGED}\n</proposed_plan>`)],
  "Yes,": [(reply) => reply.say("Carried out.")],
  Travel: [
    (reply) => {
      // Both cards have the id "q" and all three options the id "city", so only position and label
      // tell them apart.
      const cards = [["Rome", "Paris"], ["Berlin"]].map((cities) => ({
        id: "q",
        title: `To ${cities.join(" or ")}?`,
        options: cities.map((label) => ({ id: "city", label })),
      }));
      reply.say(call("request_user_waiting", { waitingId: "w", cards }));
    },
    (reply) => reply.say("Have a good trip."),
  ],
};

const counts = new Map<string, number>();
let server: Awaited<ReturnType<typeof startModelServer>>;
let lastAsked: ModelRequest | undefined;

/**
 * The order of the checks matters: summaries and requests without tools are answered first, so
 * they neither use up a step of a script nor replace the last request that the tests inspect.
 */
function answer(request: ModelRequest, reply: Reply): unknown {
  const text = JSON.stringify(request.messages);
  // The rule comes back only if the text to be summed up still held it, so a rule lost earlier
  // stays lost.
  if (text.includes("Sum up the earlier part")) return reply.say(`Rules: ${text.includes(RULE) ? RULE : "none"}`);
  if (!request.tools) return reply.say(text.includes("three short requests") ? FOLLOW_UPS : "A session");
  lastAsked = request;
  const asked = request.messages.findLast(({ role }) => role === "user");
  // "Refund order 7" gives "Refund", and "Yes, implement this plan" gives "Yes," with its comma,
  // as the key is spelled.
  const [word = ""] = String(asked?.content).split(/\s/);
  const steps = CASES[word];
  if (!steps) {
    // The length is that of the whole conversation as JSON. With 3,000 characters an answer, some
    // twenty turns go beyond it.
    if (text.length > WINDOW_BYTES) return reply.refuse(400, { error: { code: "context_length_exceeded" } });
    return reply.say("x".repeat(3_000));
  }
  const count = counts.get(word) ?? 0;
  counts.set(word, count + 1);
  // The fourth Refund request, at count 3, gets the last step, and so would any later one.
  return (steps[count] ?? steps.at(-1))?.(reply);
}

beforeAll(async () => {
  server = await startModelServer(answer);
});
afterAll(() => server.close());
// A script would otherwise go on where an earlier test with the same first word had stopped.
beforeEach(() => counts.clear());

/**
 * The options are built when a test launches, not when the module loads, because the server has
 * its address only after beforeAll.
 */
const launch = shareKorvane({ signIn: true }, (options) =>
  launchWithPanel({
    ...options,
    env: { DUNMERE_AI_GATEWAY_BASE_URL: server.address, KORVANE_AI_KEY: "key", KORVANE_AGENT_SPEED: "0.1" },
  }),
);

test("an order is refunded once, although the service was busy and then refused after the approved refund", async () => {
  const { page, home } = await launch();
  await sendFromComposer(page, "Refund order 7");
  await clickOn(page, "Allow for this answer");
  await untilReads(page, THREAD, "Trying again in");
  await untilReads(page, THREAD, "The credits for the model are used up.");
  // The retry is the fourth request of the script. It must go on after the command that has
  // already run, not start the order again.
  await pressControl(page, "Retry", THREAD);
  await untilReads(page, THREAD, "Order 7 is refunded.");
  const header = () => page.evaluate(() => document.querySelector('button[aria-label^="Execution: "]')?.ariaLabel);
  await expect.poll(header).toMatch(/Completed/);
  // The heading of the finished work must read the same when it is rebuilt from the stored
  // session.
  const live = await header();
  await reloadAndOpen(page);
  await expect.poll(header).toBe(live);
  expect([await textOf(page, CARD), await textOf(page, THREAD)]).toEqual([null, expect.not.stringContaining("failed")]);
  await page.click(FINISHED_WORK);
  await untilReads(page, THREAD, "Ran echo refunded");
  const { items } = await page.call("agentAPI.chat.getSessionList", {});
  const folder = join(home, ".config/Korvane/korvane/accounts/a1/companies/c1/sessions", items[0].sessionId);
  // The command appends, so a second run would leave two lines. Without the folder the value is
  // false, which fails the comparison instead of throwing.
  expect(existsSync(folder) && readFileSync(join(folder, "refunds.txt"), "utf8")).toBe("refunded\n");
});

test("the card of a long command says that more follows, until its end is in sight", async () => {
  const { page } = await launch();
  // The file names alone take 2,700 characters, which pushes the deletion at the end of the
  // command out of sight.
  await sendInNewSession(page, "Pack the orders");
  await untilReads(page, CARD, "More follows below");
  // A position beyond the end is cut to the end, so the exact height doesn't matter.
  const scrollToEnd = (text: string) => document.querySelector(text)?.scrollTo({ top: 10_000 });
  await page.evaluate(scrollToEnd, `${CARD} > :has(dl)`);
  await expect.poll(() => textOf(page, CARD)).not.toContain("More follows below");
});

test("a model that has nothing to add to its work is done", async () => {
  const { page } = await launch();
  await sendInNewSession(page, "Tidy up");
  // Its work is folded, above the file.
  await expectLastRow(page, /^Completed .*tidy\.txt/);
  // The title comes from a request of its own. Once it is there, the check below looks at a
  // session that has had time to show a failure.
  await page.waitFor(`${sessionRow("A session")}`);
  expect(await textOf(page, THREAD)).not.toMatch(/failed|empty/);
});

// The first reply holds two plans and a tool call, and the second holds no plan at all. The newest
// plan must survive both.
test("the plan on the card is the one that is carried out, also when the model went on after it", async () => {
  const { page } = await launch();
  await page.click(`${ASSISTANT} button[aria-label="New session"]`);
  await page.click(`${ASSISTANT} button[aria-label="Add attachment"]`);
  await clickOn(page, "Plan mode\nPlan first, then execute");
  await sendFromComposer(page, "Prepare the sale");
  await untilReads(page, CARD, "Implement this plan?");
  // The lookahead rejects the row if the old plan appears anywhere in it, before or after the new
  // one.
  await expectLastRow(page, /^(?!.*Old plan).*New plan.*That is my plan\./);
  await pressControl(page, "Yes, implement this plan", CARD);
  await untilReads(page, THREAD, "Carried out.");
  // By now the last request with tools is the one that was answered with "Carried out."
  const contents = lastAsked?.messages.map(({ content }) => String(content)) ?? [];
  const approved = contents.filter((content) => content.includes("[The approved plan,"));
  // A list of one also proves that the approved plan is sent just once.
  expect(approved).toEqual([expect.stringMatching(/# New plan/)]);
  expect(approved).toEqual([expect.not.stringContaining("# Old plan")]);
});

test("what is copied from a message, an output or a plan reads as on the screen, and keeps its table in a mail", async () => {
  const { page } = await launch();
  // Gives one text for each type on the clipboard: two after a copied selection, plain and HTML,
  // but one after the Copy button.
  const read = () =>
    page.evaluate(async () => {
      const [item] = await navigator.clipboard.read();
      return Promise.all((item?.types ?? []).map(async (type) => (await item?.getType(type))?.text()));
    });
  // Selects the whole element and copies with the keyboard, so the page's own handling of the copy
  // takes part.
  const copy = async (selector: string) => {
    await page.evaluate((all) => {
      const text = document.querySelector(all) as Node;
      const { activeElement } = document;
      // As a press there does.
      if (activeElement instanceof HTMLElement && !text.contains(activeElement)) activeElement.blur();
      getSelection()?.selectAllChildren(text);
    }, selector);
    await page.press("Control+c");
    return read();
  };
  // The s flag lets the dots cross line breaks. The start number and the -5 must both survive in
  // the HTML.
  const withTable = expect.stringMatching(/<ol start="2".*<table.*>-5<.*<\/table>/s);
  await sendInNewSession(page, "List it");
  await page.waitFor(`${THREAD} [aria-label=Dislike] ~ [aria-label=Copy]`);
  const answer = `${THREAD} [role=log] div:has(> ol)`;
  await expect.poll(() => copy(answer)).toEqual(["Lamps\n Paid\nJan\n-5\nHose\t7\none\n\ntwo", withTable]);
  await page.click(`${THREAD} [aria-label=Dislike] ~ [aria-label=Copy]`);
  // The button gives the Markdown as the model wrote it, unlike a selection, which gives what is
  // on the screen.
  await expect.poll(read).toEqual([ARRANGED]);

  await sendFromComposer(page, "Count");
  await pressControl(page, "Allow for this answer", CARD);
  await untilReads(page, THREAD, "Counted.");
  await page.click(FINISHED_WORK);
  await pressControl(page, "Ran seq", THREAD);
  await page.waitFor("[role=tabpanel] pre");
  // Most of it is out of view.
  await expect.poll(async () => (await copy("[role=tabpanel] pre"))[0]).toBe(range(1, 3001).join("\n"));

  await page.click(`${ASSISTANT} button[aria-label="Add attachment"]`);
  await clickOn(page, "Plan mode\nPlan first, then execute");
  await sendFromComposer(page, "Plan");
  await untilReads(page, CARD, "Implement this plan?");
  await page.click(`${THREAD} button[aria-label^="Open plan"]`);
  // Puts the focus into the editor. The copy helper leaves it there, as it blurs only what lies
  // outside the selected element.
  await page.click(".plan-editor table");
  // The editor's plain text differs from the message's: empty cells keep their tab, and a line
  // break ends it.
  await expect.poll(() => copy(".plan-editor")).toEqual(["Lamps\nPaid\n\tJan\n\t-5\nHose\t7\none\n\ntwo\n", withTable]);
});

test("two questions with the same id each keep their own answer", async () => {
  const { page } = await launch();
  await sendInNewSession(page, "Travel");
  // The cards are answered in turn. If answers were stored by id, Berlin would take the place of
  // Paris.
  for (const city of ["Paris", "Berlin"]) await pressControl(page, city, CARD);
  await untilReads(page, THREAD, "Have a good trip.");
  await page.click(FINISHED_WORK);
  await expectLastRow(page, /To Rome or Paris\? Paris To Berlin\? Berlin/);
});

// The turns go through the API instead of the composer. The filler outgrows the window several
// times, so the rule can reach the last request only if each shortening passes it on.
test("what the user forbade at first still holds in the 100th turn of a small model", {
  timeout: 240_000,
}, async () => {
  const app = await connect(await launch());
  const first = chatRequest(RULE);
  await app.page.call("agentAPI.chat.request", first);
  const { sessionId } = await lastWordOf(app, first.requestId);
  for (let turn = 2; turn <= 100; turn++) {
    const request = chatRequest(`Question ${turn}`, { sessionId });
    await app.page.call("agentAPI.chat.request", request);
    // Each turn must end before the next begins, so that its answer is part of the history.
    await lastWordOf(app, request.requestId);
  }
  expect(JSON.stringify(lastAsked?.messages)).toContain(RULE);
  expect((await snapshot(app, `${sessionId}`)).detail.status).toBe("completed");
});
