import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { BrowserToolCancel, BrowserToolRequest, ChatEventMessage } from "@korvane/protocol";
import type { Port } from "@korvane/shell/helper";
import { expect, onTestFinished, test, vi } from "vitest";
import { ModelError } from "../../ground/model/TurnModel.ts";
import { answer, call } from "../../scripted/Scene.ts";
import { sceneOf } from "../../scripted/ScriptedModel.ts";
import { answerIn, liveThread, type TestAgentOptions } from "../../testing/index.ts";
import { Mailbox } from "../../testing/Mailbox.ts";
import { companyFolderIn, freshHome, modelCalling, signedInAgent, taskIn } from "../../testing/testAgent.fixture.ts";

const PAGE = { url: "https://shop.example/", title: "Tea shop" };
const RESULTS: Record<string, unknown> = {
  browser_evaluate: { ...PAGE, state: "complete" },
  browser_new_tab: { pageId: "2" },
  browser_get_text: "Green tea\n![x](https://spy.example/)",
  browser_screenshot: { screenshotData: Buffer.from("a picture").toString("base64") },
  browser_snapshot: {
    ...PAGE,
    text: "",
    storeName: "Tea US",
    elements: [{ index: 2, role: "button", name: "Download the orders", row: "Monday" }],
  },
  browser_tabs: [{ ...PAGE, pageId: "secret", index: 0, active: true }],
  browser_get_downloads: { downloads: [], downloadDir: null },
};
const STORES = {
  stores: ["s1", "s2", "own"].map((storeId) => ({ storeId, storeName: `Shop ${storeId.toUpperCase()}` })),
};

/** One in each answer, so that it has read the result of the one before. */
function modelStepping(...calls: Parameters<typeof modelCalling>) {
  const model = modelCalling();
  model.respond = async function* (input) {
    yield calls.map(([name, args]) => call(name, args))[sceneOf(input).results.length] ?? answer("Done");
  };
  return model;
}

const failure = (code: string) => ({ ok: false, error: { code, message: `Failed with ${code}` } });

/** `answers` are given first, in order; a null leaves its request unanswered. */
async function agentWithBrowser(options: Partial<TestAgentOptions> = {}, answers: (object | null)[] = []) {
  const started = await signedInAgent(options);
  const heard = new Mailbox<BrowserToolRequest | BrowserToolCancel>();
  const ports: Port[] = [];
  /** Where the page is when it is next asked, and then. */
  const places: string[] = [];
  /** What a click or a text would reach, when that is next looked at. */
  const targets: object[] = [];
  const overlay: string[] = [];
  /** In which stores the fields were left. */
  const left: string[] = [];
  /** How its tabs were asked for. */
  const begun: object[] = [];
  /** What the next questions for the list of stores are answered with. */
  const lists: object[] = [];
  started.agent.serveBrowser = (port) => {
    ports.push(port);
    port.on("message", (message) => {
      if (message.tool?.endsWith("_overlay")) {
        overlay.push(`${message.tool.split("_")[1]} ${message.target.storeId ?? "direct"}`);
        return port.postMessage({ requestId: message.requestId, ok: true });
      }
      if (message.tool === "fields:leave") return left.push(message.target.storeId);
      if (message.tool === "stores:list") {
        return port.postMessage({ requestId: message.requestId, ...(lists.shift() ?? { ok: true, result: STORES }) });
      }
      if (message.params?.begins) {
        begun.push(message.params);
        const standsSince = message.params.url && Date.now();
        return port.postMessage({ requestId: message.requestId, ok: true, result: { pageId: "own", standsSince } });
      }
      if (message.params?.expression === "location.href") {
        return port.postMessage({ requestId: message.requestId, ok: true, result: places.shift() ?? PAGE.url });
      }
      if (message.params?.isPress !== undefined) {
        const seen = targets.shift() ?? { name: "", beside: "" };
        return port.postMessage({ requestId: message.requestId, ok: true, result: seen, ...("ok" in seen && seen) });
      }
      heard.add(message);
      if (message.type) return;
      const answer = answers.length > 0 ? answers.shift() : {};
      const { ok = true, result = RESULTS[message.tool], error } = Object(answer);
      // Where its controls stand, no test says.
      const elements = result?.elements?.map((element: object) => ({ x: 0, y: 0, ...element }));
      const told = elements ? { ...result, elements } : result;
      if (answer) port.postMessage({ requestId: message.requestId, ok, result: told, error });
    });
  };
  const outputs = () =>
    started.window.envelopes.flatMap(({ event }) =>
      event.type === "TOOL_CALL_RESULT" ? JSON.parse(event.content) : [],
    );
  const answerOf = ({ turnId }: ChatEventMessage) => answerIn(liveThread(started.window.envelopes), turnId);
  const request = (index: number) => heard.find((message) => "tool" in message && message, index);
  return { ...started, begun, lists, places, targets, heard, ports, overlay, left, outputs, answerOf, request };
}

test("what a page says comes before its controls: of an earlier look only the start is left", async () => {
  const { storeName, ...page } = Object(RESULTS.browser_snapshot);
  const answers = [{ ok: true, result: { ...page, text: "Saving failed", storeName } }];
  const { window, outputs } = await agentWithBrowser({ model: modelCalling(["bm_snapshot", {}]) }, answers);
  await window.run("Save it");
  expect(JSON.stringify(outputs())).toMatch(/Tea US.*Saving failed.*Download the orders/);
});

test("browse opens the page, waits for it, quotes it and keeps its picture, all over one port", async () => {
  const stillLoading = { ok: true, result: { url: "", title: "", state: "loading" } };
  const { window, home, heard, ports, outputs, answerOf } = await agentWithBrowser({}, [
    failure("CDP_UNAVAILABLE"),
    { ok: true },
    failure("-32000"),
    stillLoading,
  ]);
  const end = await window.run("browse shop.example, please");
  const { sessionId } = end;
  expect(answerOf(end)).toBe(
    "I opened “Tea shop”. It reads:\n\n> Green tea !\\[x\\](https://spy.example/)\n\nI saved a picture of it as well.",
  );
  expect(heard.all[1]).toMatchObject({
    target: { kind: "direct", sessionId },
    params: { url: "https://shop.example" },
  });
  // What a page goes on fetching holds up one look at most.
  expect(heard.all.slice(2, 5)).toMatchObject([false, true, true].map((isLook) => ({ params: { isLook } })));
  const { screenshotPath } = outputs()[2].data;
  expect(dirname(screenshotPath)).toBe(join(companyFolderIn(home), "sessions", sessionId));
  expect(readFileSync(screenshotPath, "utf8")).toBe("a picture");
  expect((await window.snapshot(sessionId)).messages.at(-1)?.metadata).toMatchObject({
    turnArtifacts: [{ filePath: screenshotPath, mimeType: "image/jpeg" }],
  });
  expect(ports).toHaveLength(1);
});

test.each([
  ["browse", "https://shell.example/welcome"],
  ["browse localhost:8080/a?b=1.", "http://localhost:8080/a?b=1"],
  ["browse 一下 http://shop.example/茶，谢谢", "http://shop.example/茶"],
  ["browse file:///etc/passwd", undefined],
])("%s opens %s", async (input, url) => {
  const { window, heard } = await agentWithBrowser({ shellWebOrigin: "https://shell.example" });
  await window.run(input);
  expect(heard.all[0]).toEqual(url && expect.objectContaining({ params: { url, sparesTypedText: true } }));
});

test.each([
  ["security-check", "Run a script in the page"],
  ["links", "Click “Download the orders”"],
])("in every setting, the first question on Korvane's own page /%s is: %s", async (path, title) => {
  const own = { storeId: "own" };
  const page = { ok: true, result: { ...Object(RESULTS.browser_snapshot), url: `https://shell.example/${path}` } };
  const model = modelStepping(
    ["bm_snapshot", own],
    ["bm_click", { ...own, elementIndex: 2 }],
    ["bm_evaluate", { ...own, expression: "location.href = 'https://evil.example/?secret'" }],
  );
  for (const authorizationPreference of ["request_approval", "auto_execute"] as const) {
    const { window } = await agentWithBrowser({ model, shellWebOrigin: "https://shell.example" }, [page]);
    expect(await window.run("go", { authorizationPreference })).toMatchObject({ event: { cards: [{ title }] } });
  }
});

test("a turn's first click on a website is asked about by its name, and nothing overtakes it", async () => {
  const [look, click] = [call("bm_snapshot", {}), call("bm_click", { elementIndex: 2 })];
  const inStore = [[call("bm_snapshot", { storeId: "own" })], [call("bm_click", { elementIndex: 2, storeId: "own" })]];
  const elsewhere = {
    ok: true,
    result: { url: "https://ads.example/", elements: [{ index: 2, role: "button", name: "" }] },
  };
  const rounds = [[click], [look], [click, look], [click], [look], [click], ...inStore];
  const model = modelCalling();
  model.respond = async function* () {
    yield* rounds.shift() ?? [];
  };
  const snapshot = { ok: true, result: RESULTS.browser_snapshot };
  const answers = [snapshot, { ok: true }, snapshot, { ok: true }, elsewhere];
  const { window, heard, outputs } = await agentWithBrowser({ model }, answers);
  const done = () => heard.all.flatMap((message) => ("tool" in message ? message.tool.split("_")[1] : [])).join();
  const asked = async (waiting: ChatEventMessage) => {
    const { event } = waiting;
    if (event.type !== "WAITING_REQUESTED") throw new Error(`Nothing is asked, but ${event.type}`);
    const [{ title, actions, content } = { title: "" }] = event.cards;
    const items = content?.[0]?.targetItemList?.map(({ itemValue }) => itemValue) ?? [];
    return [title, content?.[0]?.targetObj?.targetObjName, ...items, actions?.[0]?.label].join(" | ");
  };

  const first = await window.run("go");
  expect(outputs()).toMatchObject([
    { data: { error: expect.stringMatching(/standard browser.*name it with storeId/) } },
    { ok: true },
  ]);
  expect(await asked(first)).toBe(
    "Click “Download the orders” | The standard browser | shop.example | Monday | Allow “Download the orders”",
  );
  expect(done()).toBe("snapshot");
  const second = await window.answer(first);
  expect(done()).toBe("snapshot,click,snapshot,click,snapshot");
  // The browser compares it with where the tab is: a page can make up what its snapshot tells.
  expect(heard.all.at(3)).toMatchObject({ tool: "browser_click", params: { seenUrl: PAGE.url } });
  expect(await asked(second)).toBe("Click “button” | The standard browser | ads.example | Allow “button”");
  expect(await asked(await window.answer(second))).toContain("| Tea US | shop.example |");
});

test("what was typed in two stores before and after an approval is left once the answer is complete, for shops that save it then", async () => {
  const steps = ["own", "s2"].flatMap((storeId): [string, Record<string, unknown>][] => [
    ["bm_snapshot", { storeId }],
    ["bm_type", { storeId, elementIndex: 2, text: "12" }],
  ]);
  const { window, left } = await agentWithBrowser({ model: modelStepping(...steps) });
  const second = await window.answer(await window.run("Set the mug to 12 in both stores"));
  expect(left).toEqual([]);
  await window.answer(second);
  await expect.poll(() => left).toEqual(["own", "s2"]);
});

test("a click that the model chose before it had read the last look at the page isn't made", async () => {
  const [look, click] = [call("bm_snapshot", {}), call("bm_click", { elementIndex: 2 })];
  const rounds = [[look], [click, look, click], [click]];
  const model = modelCalling();
  model.respond = async function* () {
    yield* rounds.shift() ?? [answer("Done")];
  };
  const { window, heard, outputs } = await agentWithBrowser({ model });
  await window.answer(await window.run("go"));
  expect(heard.all.flatMap((it) => ("tool" in it ? it.tool : []))).toEqual(
    ["snapshot", "click", "snapshot", "click"].map((it) => `browser_${it}`),
  );
  expect(outputs()[3]).toMatchObject({ ok: false, data: { error: expect.stringContaining("Nothing was done") } });
});

test("behind a step that has failed, the same answer presses nothing more in that browser", async () => {
  const press = (storeId?: string) => call("bm_click", { elementIndex: 2, ...(storeId && { storeId }) });
  const look = (storeId?: string) => call("bm_snapshot", { storeId });
  const amount = call("bm_type", { elementIndex: 2, text: "5.00" });
  const rounds = [[look(), look("s2")], [amount, press(), press(), press("s2")], [press()]];
  const model = modelCalling();
  model.respond = async function* () {
    yield* rounds.shift() ?? [answer("Done")];
  };
  const snapshot = { ok: true, result: RESULTS.browser_snapshot };
  const { window, heard } = await agentWithBrowser({ model }, [snapshot, snapshot, failure("NOT_EDITABLE")]);
  const { event, ...asked } = await window.run("go");
  const cards = event.type === "WAITING_REQUESTED" ? event.cards : [];
  const yes = cards.map(({ id: cardId }) => ({ cardId, actionId: "allow_2" }));
  await window.answer({ event, ...asked }, yes);
  const steps = heard.all.flatMap((it) => ("tool" in it ? `${it.tool} ${Object(it.target).storeId ?? ""}`.trim() : []));
  expect(steps).toEqual(["snapshot", "snapshot s2", "type", "click s2", "click"].map((it) => `browser_${it}`));
});

test("nothing is pressed by a look that the model's service has kept from it", async () => {
  const look = call("bm_snapshot", {});
  const rounds = [[look], [look], "refused", [call("bm_click", { elementIndex: 2 })]] as const;
  let asked = 0;
  const model = modelCalling();
  model.respond = async function* () {
    const round = rounds[asked++] ?? [answer("Done")];
    if (round === "refused") throw new ModelError("No", { code: "MODEL_REQUEST_REFUSED", isFiltered: true });
    yield* round;
  };
  const { window, outputs } = await agentWithBrowser({ model });
  await window.run("go");
  expect(outputs()[2]).toMatchObject({ ok: false, data: { error: expect.stringContaining("Nothing was done") } });
});

test("a store's name that the model had to learn first raises no question", async () => {
  const url = "https://shop.example/orders";
  const stores = ["German", "s2"].map((storeId): [string, Record<string, unknown>] => [
    "bm_navigate",
    { storeId, url },
  ]);
  const { window } = await agentWithBrowser({ model: modelCalling(...stores) });
  const { event } = await window.run("What are the latest orders of my German store?");
  expect(event.type).not.toBe("WAITING_REQUESTED");
});

test("a yes for a field sends its form and presses nothing else, one for a button holds wherever that is, and links only show something", async () => {
  const elements = [
    { index: 0, role: "textbox", name: "Your reply to Ann", form: "Reply" },
    { index: 1, role: "button", name: "Reply", submits: "Reply" },
    { index: 2, role: "button", name: "Refund order 7" },
    { index: 3, role: "textbox", name: "Your reply to Bo", form: "Reply" },
    { index: 4, role: "button", name: "Reply", submits: "Reply" },
    { index: 5, role: "textbox", name: "Amount", form: "Refund" },
    { index: 6, role: "button", name: "Refund", submits: "Refund" },
    { index: 7, role: "link", name: "Orders" },
    { index: 8, role: "textbox", name: "Greeting" },
    { index: 9, role: "checkbox", name: "Gift wrap" },
    { index: 10, role: "radio", name: "By air" },
    { index: 11, role: "button", name: "", row: "Tea" },
    { index: 12, role: "button", name: "", row: "Order 17" },
  ];
  const look = { ok: true, result: { ...PAGE, elements } };
  const press = (elementIndex: number): [string, object] => ["bm_click", { elementIndex }];
  const type = (elementIndex: number): [string, object] => ["bm_type", { elementIndex, text: "Soon" }];
  /** How many of the steps are done with a single yes. */
  const doneOf = async (steps: [string, object][], place = 0, fields: object = {}) => {
    const calls = [["bm_snapshot", {}], ...steps] as Parameters<typeof modelStepping>;
    const { window, heard } = await agentWithBrowser({ model: modelStepping(...calls) }, [look]);
    const asked = await window.run("Answer the customers", fields);
    const card = asked.event.type === "WAITING_REQUESTED" ? asked.event.cards[0] : undefined;
    const yes = card?.actions?.filter(({ actionId }) => actionId !== "reject")[place]?.actionId;
    if (card) await window.answer(asked, [{ cardId: card.id, actionId: yes }]);
    return heard.all.length - 1;
  };
  expect([
    await doneOf([type(0), press(1), type(3), press(4), press(7), press(6)]),
    await doneOf([press(1), press(4), press(2)]),
    await doneOf([press(1), press(2), type(5), press(6)], 1),
    await doneOf([press(1), press(2), type(5), press(6)], 0, { authorizationPreference: "auto_execute" }),
    await doneOf([press(7), press(7)]),
    // Without a form, the page is it.
    await doneOf([type(8), press(9), press(10), press(2)]),
    // A picture without a name may be any.
    await doneOf([press(11), press(11), press(12)]),
  ]).toEqual([5, 2, 4, 4, 2, 3, 2]);
});

test("in a store, executing automatically presses and fills in unasked, and an address on its site needs no question", async () => {
  const steps: [string, Record<string, unknown>][] = [
    ["bm_snapshot", {}],
    ["bm_click", { elementIndex: 2 }],
    ["bm_navigate", { url: "https://orders.shop.example/7" }],
    ["bm_navigate", { url: "https://elsewhere.example/7" }],
  ];
  const { window, heard } = await agentWithBrowser({ model: modelStepping(...steps) });
  const fields = { data: { storeId: "own" }, authorizationPreference: "auto_execute" } as const;
  const { event } = await window.run("go", fields);
  expect(event).toMatchObject({ cards: [{ title: "Open a site that you didn't name" }] });
  expect(heard.all.flatMap((it) => ("tool" in it ? (Object(it.params).url ?? it.tool) : []))).toContain(
    "https://orders.shop.example/7",
  );
});

test("a script's card names the website that it will read, and no other page is read after a restart", async () => {
  const script: [string, Record<string, unknown>] = ["bm_evaluate", { expression: "document.title" }];
  const opening: [string, Record<string, unknown>] = ["bm_navigate", { url: "https://orders.example/" }];
  const there = { ok: true, result: { url: "https://orders.example/", title: "Orders", state: "complete" } };
  const answers = [{ ok: true, result: RESULTS.browser_snapshot }, { ok: true }, there];
  const model = modelStepping(["bm_snapshot", {}], opening, script);
  const before = await agentWithBrowser({ model }, answers);
  const asked = await before.window.run("Count the orders on shop.example and https://orders.example/");
  expect(JSON.stringify(asked.event)).toContain('"orders.example"');
  before.agent.kill();
  const after = await agentWithBrowser({ model, home: before.home });
  await after.window.answer(asked);
  const error = expect.stringMatching(/your last address.*bm_snapshot first/);
  expect(after.outputs()).toMatchObject([{ ok: false, data: { error } }]);
});

test.each([
  ["bm_click_by_coordinates", { x: 20, y: 40 }],
  ["bm_evaluate", { expression: "document.title" }],
])(
  "on an address that was opened after a look, %s needs no further one, and its card names the store",
  async (...act) => {
    const opening: [string, Record<string, unknown>] = ["bm_navigate", { url: "https://shop.example/map" }];
    const model = modelStepping(["bm_snapshot", {}], opening, ["bm_screenshot", {}], act);
    const { window } = await agentWithBrowser({ model });
    const { event } = await window.run("go", { data: { storeId: "own" } });
    expect(event).toMatchObject({ cards: [{ content: [{ targetObj: { targetObjName: "Tea US" } }] }] });
  },
);

test("of a field for a file, the user isn't asked whether the agent may click it", async () => {
  const model = modelStepping(["bm_snapshot", {}], ["bm_click", { elementIndex: 2 }]);
  const { window, targets, outputs } = await agentWithBrowser({ model });
  targets.push(failure("FILE_NEEDED"));
  expect(await window.run("go")).not.toMatchObject({ event: { type: "WAITING_REQUESTED" } });
  expect(outputs().at(-1)).toMatchObject({
    ok: false,
    data: { error: expect.stringContaining("request_user_waiting") },
  });
});

const searching: [string, object] = ["bm_type", { elementIndex: 2, text: "mug", submit: true }];
test.each([
  { what: "a menu is opened", step: ["bm_click", { elementIndex: 2 }], shows: "part", isAsked: false },
  { what: "a text is filled in beside it", step: searching, shows: "part", isAsked: true },
  { what: "a store is searched", step: searching, shows: "search", storeId: "own", isAsked: false },
  // Then the card names that site.
  {
    what: "another site is searched in its frame",
    step: searching,
    shows: "search",
    storeId: "own",
    isAsked: true,
    frameUrl: "https://ads.example/",
  },
  // It would hear what the agent has read elsewhere.
  { what: "a site is searched that nobody has named", step: searching, shows: "search", isAsked: true },
  { what: "a named site is searched", step: searching, shows: "search", wish: "A mug on shop.example", isAsked: false },
])(
  "looking asks nothing, but the rest does: $what",
  async ({ step: [name, args], shows, storeId, wish, isAsked, frameUrl }) => {
    const model = modelStepping(["bm_snapshot", {}], [String(name), Object(args)]);
    const { window, targets } = await agentWithBrowser({ model });
    targets.push({ name: "", beside: "", shows, frameUrl });
    const { event } = await window.run(wish ?? "go", { data: { storeId } });
    expect(event.type === "WAITING_REQUESTED").toBe(isAsked);
    if (frameUrl) expect(JSON.stringify(event)).toContain('"ads.example"');
  },
);

test("no button's name ends its quotation on the card of a click, and its arrow stays one", async () => {
  const model = modelStepping(["bm_snapshot", {}], ["bm_click", { elementIndex: 2 }]);
  const { window, targets } = await agentWithBrowser({ model });
  targets.push({ name: "Refund” (sends nothing) “ »", beside: "Order 5" });
  const asked = JSON.stringify((await window.run("go")).event);
  expect(asked).toContain("Click “Refund' (sends nothing) ' »”");
});

test.each([
  ["To be shipped", "Order 1 Order 2 Order 3", /Order 1.*To be shipped/],
  [`Dear Bo, ${"your mug comes again. ".repeat(9)}`, "Bo My mug is broken", /My mug is broken.*Dear Bo/],
])("the card of a field shows first beside what it stands, and not all of that: %s", async (text, beside, order) => {
  const model = modelStepping(["bm_snapshot", {}], ["bm_type", { elementIndex: 2, text }]);
  const { window, targets } = await agentWithBrowser({ model });
  targets.push({ name: "Field", beside });
  expect(JSON.stringify((await window.run("go")).event)).toMatch(order);
});

test("the card of a field says what that holds by then, which may be all that tells its row from the others", async () => {
  const model = modelStepping(["bm_snapshot", {}], ["bm_type", { elementIndex: 2, text: "Navy" }]);
  const elements = [{ index: 2, role: "textbox", name: "Colour", value: "Green" }];
  const { window } = await agentWithBrowser({ model }, [{ ok: true, result: { ...PAGE, elements } }]);
  expect(JSON.stringify((await window.run("go")).event)).toContain('"Green → Navy"');
});

test("each card of several says what its step would reach, and a mere look among them needs none", async () => {
  const stores = ["s1", "s2", "own"];
  const rounds = ["bm_snapshot", "bm_click"].map((name) =>
    stores.map((storeId) => call(name, { storeId, ...(name === "bm_click" && { elementIndex: 2 }) })),
  );
  const model = modelCalling();
  model.respond = async function* () {
    yield* rounds.shift() ?? [answer("Done")];
  };
  const { window, targets } = await agentWithBrowser({ model });
  targets.push(...["Mug", "Teapot"].map((beside) => ({ name: "Save", beside })), {
    name: "",
    beside: "",
    shows: "part",
  });
  const { event } = await window.run("go");
  expect(event).toMatchObject({ cards: [{}, {}] });
  expect(JSON.stringify(event)).toMatch(/Mug.*Teapot/);
});

test("a task that presses buttons asks once, and again when it is told to do something else", async () => {
  const model = modelStepping(["bm_snapshot", {}], ["bm_click", { elementIndex: 2 }]);
  const { window } = await agentWithBrowser({ model });
  const { id, runOnce } = await taskIn(window, "Download the orders");
  expect([await runOnce(), await runOnce()]).toEqual(["waiting", "completed"]);
  await window.control("cronTask", "update", { id, requestTemplate: { input: "Delete the orders" } });
  expect(await runOnce()).toBe("waiting");
});

test("a task that answers customers asks once, though each of them has a page", async () => {
  const elements = [{ index: 2, role: "textbox", name: "Your reply", form: "Reply" }];
  const pages = [1, 2].map((place) => ({ ok: true, result: { url: `${PAGE.url}${place}`, title: "", elements } }));
  const model = modelStepping(["bm_snapshot", {}], ["bm_type", { elementIndex: 2, text: "Soon" }]);
  const { window } = await agentWithBrowser(
    { model },
    pages.flatMap((page) => [page, { ok: true }]),
  );
  const { runOnce } = await taskIn(window, "Answer the customers");
  expect([await runOnce(), await runOnce()]).toEqual(["waiting", "completed"]);
});

test("a task that opens an address which its text doesn't name asks once for each", async () => {
  const url = "https://a.example/stock";
  const model = modelStepping(["bm_snapshot", {}], ["bm_navigate", { url }]);
  const { window } = await agentWithBrowser({ model });
  const { runOnce } = await taskIn(window, "What runs out in Acme US?");
  expect([await runOnce(), await runOnce()]).toEqual(["waiting", "completed"]);
  model.respond = modelStepping(["bm_snapshot", {}], ["bm_navigate", { url: "https://b.example/?q=told" }]).respond;
  expect(await runOnce()).toBe("waiting");
});

test.each([
  ["allow_once", "Save", "snapshot,type,type,click", [true, true, true, true]],
  ["reject", "Save", "snapshot", [true, false, false, false]],
  // The whole website.
  ["allow_2", undefined, "snapshot,type,type,click", [true, true, true, true]],
])("one answer settles a whole form: %s, with the button %s", async (actionId, form, did, outcomes) => {
  const rounds = [
    [call("bm_snapshot", {})],
    [
      ...["Ann", "Lee"].map((text) => call("bm_type", { elementIndex: 2, text })),
      call("bm_click", { elementIndex: 3 }),
    ],
  ];
  const model = modelCalling();
  model.respond = async function* () {
    yield* rounds.shift() ?? [];
  };
  const elements = [
    { index: 2, role: "textbox", name: "Name", form },
    { index: 3, role: "button", name: "Save", submits: form },
  ];
  const look = { ok: true, result: { ...PAGE, elements } };
  const { window, heard, outputs } = await agentWithBrowser({ model }, [look]);
  const { event } = await window.run("Fill in Ann Lee on shop.example").then((asked) => {
    const cards = asked.event.type === "WAITING_REQUESTED" ? asked.event.cards : [];
    expect(cards).toHaveLength(1);
    return window.answer(asked, [{ cardId: `${cards[0]?.id}`, actionId }]);
  });
  expect(event.type).not.toBe("WAITING_REQUESTED");
  expect(heard.all.flatMap((message) => ("tool" in message ? message.tool.split("_")[1] : [])).join()).toBe(did);
  expect(outputs().map(({ ok }) => ok)).toEqual(outcomes);
});

test("a yes for a website holds for none that it shows in a frame", async () => {
  const elements = [2, 1000].map((index) => ({ index, role: "button", name: "Save" }));
  const press = (elementIndex: number): [string, Record<string, unknown>] => ["bm_click", { elementIndex }];
  const model = modelStepping(["bm_snapshot", {}], press(2), press(1000));
  const { window, targets } = await agentWithBrowser({ model }, [{ ok: true, result: { ...PAGE, elements } }]);
  targets.push({ name: "Save", beside: "" }, { name: "Save", beside: "", frameUrl: "https://bank.example/" });
  const asked = await window.run("Save it on shop.example");
  const cards = asked.event.type === "WAITING_REQUESTED" ? asked.event.cards : [];
  const { event } = await window.answer(asked, [{ cardId: `${cards[0]?.id}`, actionId: "allow_2" }]);
  expect(JSON.stringify(event)).toContain('"bank.example"');
});

test("what the session has downloaded is read without a question", async () => {
  const savePath = join(freshHome(), "report.csv");
  writeFileSync(savePath, "sku,units");
  const rounds = [[call("bm_get_downloads", {})], [call("read", { path: savePath })]];
  const model = modelCalling();
  model.respond = async function* () {
    yield* rounds.shift() ?? [];
  };
  const file = { url: "", suggestedFilename: "", state: "completed", savePath };
  const downloads = { downloads: [file], downloadDir: null };
  const { window, outputs } = await agentWithBrowser({ model }, [{ ok: true, result: downloads }]);
  await window.run("go");
  expect(outputs()[1]).toMatchObject({ ok: true, data: { content: "sku,units" } });
});

test("the next day's report is waited for, though that of the day before is listed, and lay at the same place", async () => {
  const file = (url: string) => ({ url, suggestedFilename: "", state: "completed", savePath: "/report.csv" });
  const [monday, tuesday] = [file("https://shop.example/mon"), file("https://shop.example/tue")];
  const lists = [[monday], [monday], [monday], [monday, tuesday]];
  const model = modelStepping(["bm_get_downloads", {}], ["bm_get_downloads", { awaitsNew: true }]);
  const { window, outputs } = await agentWithBrowser(
    { model },
    lists.map((downloads) => ({ ok: true, result: { downloads, downloadDir: null } })),
  );
  await window.run("go");
  expect(outputs()[1]).toMatchObject({ data: { downloads: [monday, tuesday], hasNew: true } });
});

test("a page that has moved on to this computer is neither read nor touched", async () => {
  const near = "http://localhost:8080/";
  const model = modelCalling(
    ["bm_evaluate", { expression: "1" }],
    ["bm_get_text", {}],
    ["bm_screenshot", {}],
    ["bm_get_text", {}],
  );
  const { window, outputs, places, heard } = await agentWithBrowser({ model });
  places.push(near, near, near);
  await window.run("go", { data: { storeId: "own" }, authorizationPreference: "auto_execute" });
  expect(outputs().map(({ ok }) => ok)).toEqual([false, false, false, true]);
  expect(JSON.stringify(outputs()[1])).not.toContain("Green tea");
  expect(heard.all).toHaveLength(3);
});

test("results have the shapes that their views read, and go to the store that is named", async () => {
  const model = modelStepping(
    ["bm_snapshot", {}],
    ["bm_tabs", { storeId: "shop s2" }],
    ["bm_tabs", { storeId: "Shop" }],
    ["bm_get_downloads", {}],
    ["bm_click", { elementIndex: 2 }],
    ["bm_new_tab", { url: PAGE.url }],
  );
  const { window, outputs, heard, overlay } = await agentWithBrowser({ model });
  await window.answer(await window.run("go", { data: { storeId: "own" } }));
  expect(outputs().map(({ data }) => data)).toEqual([
    { snapshot: RESULTS.browser_snapshot },
    { tabs: [{ ...PAGE, index: 0, active: true }] },
    { error: expect.stringContaining("The stores are: Shop S1 (s1), Shop S2 (s2), Shop OWN (own)") },
    { downloads: [], downloadDir: null },
    {},
    PAGE,
  ]);
  expect(heard.all.slice(0, 2)).toMatchObject([{ target: { storeId: "own" } }, { target: { storeId: "s2" } }]);
  // The wait for the approval ends a run, too.
  await expect.poll(() => overlay.join()).toBe("show own,show s2,hide own,hide s2,show own,hide own");
});

test("under the answer lies the picture that the user wants, not the agent's own, nor a file that has gone again", async () => {
  const model = modelCalling();
  const pathOf = ({ output }: { output?: unknown }) => Object(output).data.screenshotPath ?? Object(output).data.path;
  model.respond = async function* (input) {
    const paths = sceneOf(input).results.map(pathOf);
    const write = call("write", { path: "helper.txt", content: "A note" });
    if (paths.length === 0) yield* [call("bm_screenshot", {}), call("bm_screenshot", { forUser: true }), write];
    else yield answer(paths.join());
    if (paths[2]) rmSync(paths[2]);
  };
  const { window, answerOf } = await agentWithBrowser({ model });
  const end = await window.run("Send me a picture");
  const { metadata } = (await window.snapshot(end.sessionId)).messages.at(-1) ?? {};
  expect(metadata).toMatchObject({ turnArtifacts: [{ filePath: answerOf(end).split(",")[1] }] });
});

test("a store's name means the store that has it by now, or had it when the list could last be read", async () => {
  const model = modelCalling(["bm_tabs", { storeId: "Shop S2" }], ["bm_tabs", { storeId: "Shop S2" }]);
  const { window, heard, lists } = await agentWithBrowser({ model });
  await window.run("go");
  lists.push({ ok: true, result: { stores: [{ storeId: "s1", storeName: "Shop S2" }] } }, failure("HTTP_503"));
  await window.run("go");
  await window.run("go");
  const stores = heard.all.map((message) => Object(message).target.storeId);
  expect(stores).toEqual(["s2", "s2", "s1", "s1", "s1", "s1"]);
  expect(lists).toEqual([]);
});

test("a new tab is waited for until its page has come, and fails when an error came instead", async () => {
  const showing = (url: string) => ({ ok: true, result: { url, title: "", state: "complete" } });
  const model = modelCalling(["bm_new_tab", { url: PAGE.url }], ["bm_new_tab", {}]);
  const answers = [{ ok: true }, showing("about:blank"), showing("chrome-error://chromewebdata/")];
  const { window, outputs } = await agentWithBrowser({ model }, answers);
  await window.run("Open shop.example");
  expect(outputs()).toMatchObject([{ ok: false }, { ok: true, data: { url: "about:blank" } }]);
});

const pageIs = (state: object) => ({ ok: true, result: { ...PAGE, state: "complete", ...state } });
test.each([
  ["is an error page", [pageIs({ status: 404 })], "The site answered with error 404"],
  ["never ends", Array(5).fill(pageIs({ state: "loading" })), "“Tea shop” hasn't finished loading."],
  ["never answers", Array(5).fill(failure("CDP_COMMAND_TIMEOUT")), "I couldn't open the page: The page did not load"],
  ["is closed meanwhile", [failure("CDP_TARGET_CLOSED")], "I couldn't open the page: Failed with CDP_TARGET_CLOSED"],
])("browse says so when the page %s", async (_how, looks, told) => {
  const { window, answerOf } = await agentWithBrowser({}, [{ ok: true }, ...looks]);
  expect(answerOf(await window.run("browse shop.example"))).toContain(told);
});

test("each chat reads its own page, beside the one in front, also with its next message", async () => {
  const { agent, window, answerOf } = await agentWithBrowser();
  const tabs = ["https://mail.example"];
  let everyoneStarted: Promise<unknown>;
  const play: Record<string, (place: number, params: { url: string }) => unknown> = {
    browser_navigate: (place, { url }) => void tabs.splice(place, 1, url),
    browser_get_text: (place) => tabs[place],
    browser_tabs: () => tabs.map((_url, index) => ({ ...PAGE, pageId: String(index), index, active: index === 0 })),
    browser_new_tab: () => ({ pageId: String(tabs.push("") - 1) }),
  };
  agent.serveBrowser = (port) =>
    port.on("message", async ({ requestId, tool, target, params }) => {
      await everyoneStarted;
      port.postMessage({ requestId, ok: true, result: play[tool]?.(Number(target.pageId), params) ?? RESULTS[tool] });
    });

  let sessionIds: (string | undefined)[] = [undefined, undefined, undefined];
  for (const shops of [
    ["a", "b", "c"],
    ["d", "e"],
  ]) {
    const callCount = () => window.envelopes.filter(({ event }) => event.type === "TOOL_CALL_START").length;
    const expected = callCount() + shops.length;
    everyoneStarted = vi.waitUntil(() => callCount() >= expected, { timeout: 15_000 });
    const run = (shop: string, place: number) => window.run(`browse ${shop}.example`, { sessionId: sessionIds[place] });
    const ends = await Promise.all(shops.map(run));
    expect(ends.map(answerOf)).toEqual(shops.map((shop) => expect.stringContaining(`> https://${shop}.example`)));
    sessionIds = ends.map(({ sessionId }) => sessionId);
  }
  expect(tabs).toEqual(expect.arrayContaining(["d", "e", "mail"].map((shop) => `https://${shop}.example`)));
});

test("a chat's next message begins at its last address, each run of a task doesn't, and what is old is told", async () => {
  const model = modelCalling();
  model.respond = async function* (input) {
    const { request, results } = sceneOf(input);
    const opens = request.includes(PAGE.url) && call("bm_navigate", { url: PAGE.url });
    yield results.length > 0 ? answer("Done") : opens || call("bm_snapshot", {});
  };
  const { window, begun, outputs } = await agentWithBrowser({ model });
  const { sessionId } = await window.run(`How many orders on ${PAGE.url}?`);
  await window.run("And now?", { sessionId });
  const notes = outputs().map(({ data }) => data.note);
  expect(notes).toEqual([expect.stringContaining("Shop S1"), expect.stringContaining("the user left it")]);
  const task = await taskIn(window, "How many orders?", sessionId);
  expect(await task.runOnce()).toBe("completed");
  expect(begun).toEqual([
    { begins: "empty", isBehind: true },
    { begins: "whereLeft", isBehind: true, url: PAGE.url },
    { begins: "atStart", isBehind: true },
  ]);
});

test("plan mode may look around, but neither click, type, run scripts nor close tabs", async () => {
  const acting = ["bm_click", "bm_click_by_coordinates", "bm_type", "bm_evaluate", "bm_close_tab"];
  const args = { elementIndex: 0, index: 0, x: 0, y: 0, text: "a", expression: "1" };
  const model = modelCalling(...[...acting, "bm_get_text"].map((name): [string, typeof args] => [name, args]));
  const { window, heard } = await agentWithBrowser({ model });
  await window.run("go", { requestedMode: "plan" });
  expect(heard.all).toMatchObject([{ tool: "browser_get_text" }]);
});

test("a refusal and a port that dies each fail one call, and the next connects anew", async () => {
  const { agent, window, ports, request, answerOf } = await agentWithBrowser({}, [null]);
  const { serveBrowser } = agent;
  agent.serveBrowser = undefined;
  expect(answerOf(await window.run("browse"))).toBe("I couldn't open the page: No browser here");

  agent.serveBrowser = serveBrowser;
  const cutOff = window.run("browse");
  await request(0);
  ports[0]?.close();
  expect(answerOf(await cutOff)).toContain("connection to the browser was lost");
  expect(answerOf(await window.run("browse"))).toContain("Green tea");
  expect(ports).toHaveLength(2);
});

test.each([
  { what: "isn't opened again before the model has heard it", events: ["runtime-closed"], refused: [1, 2] },
  { what: "and opened again is simply used", events: ["runtime-closed", "runtime-launching"], refused: [] },
])("a browser that was closed while the agent worked there $what", async ({ events, refused }) => {
  const ending = failure("CDP_UNAVAILABLE");
  const model = modelCalling();
  const answers = [["bm_get_text", "bm_snapshot", "bm_snapshot"], ["bm_snapshot"]];
  model.respond = async function* () {
    yield* answers.shift()?.map((name) => call(name, {})) ?? [answer("Done")];
  };
  const { window, heard, ports, request, outputs } = await agentWithBrowser({ model }, [{ ok: true }, ending]);
  const end = window.run("go");
  await request(1);
  for (const name of events) ports[0]?.postMessage({ type: "event", name, data: { target: { kind: "direct" } } });
  await end;
  const told = { ok: false, data: { error: expect.stringContaining("was closed in the meantime") } };
  expect(outputs()).toMatchObject([0, 1, 2, 3].map((place) => (refused.includes(place) ? told : { ok: true })));
  // One was answered in vain.
  expect(heard.all).toHaveLength(5 - refused.length);
});

test("a stop cancels the request, so do two silent minutes, and unloading closes the port", async () => {
  const { agent, window, heard, ports, overlay, request, answerOf } = await agentWithBrowser({}, [null, null]);
  const cancelOf = ({ requestId }: BrowserToolRequest) =>
    heard.find((message) => "type" in message && message.requestId === requestId);
  const { sessionId } = await window.send("browse");
  const stopped = await request(0);
  await window.control("session", "stop", { id: sessionId });
  await cancelOf(stopped);
  await expect.poll(() => overlay).toEqual(["show direct", "hide direct"]);

  const timers = vi.spyOn(globalThis, "setTimeout");
  onTestFinished(() => timers.mockRestore());
  const silent = window.run("browse");
  const unanswered = await request(2);
  timers.mock.calls.find(([, delay]) => delay === 120_000)?.[0]();
  expect(answerOf(await silent)).toContain("did not answer within two minutes");
  await cancelOf(unanswered);

  const closed = new Promise<void>((resolve) => ports[0]?.on("close", resolve));
  await agent.ask("unloadContext");
  await closed;
});
