import type { ServerResponse } from "node:http";
import { setTimeout as pause } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { BROWSER_SERVER_PORT, DIRECT } from "../browserRuntime.fixture.ts";
import { CdpError } from "../devtools/connection/CdpError.ts";
import { isTrueInAnyFrame } from "../devtools/pages/handling/isTrueInAnyFrame.ts";
import { withPageSession } from "../devtools/targets/sessions.ts";
import { openLoadedPage } from "../devtools/testing/headlessBrowser.fixture.ts";
import { chromium, onForm, shareBrowser, sites } from "./shopPage.fixture.ts";

shareBrowser();

const WORKER = `<script>new Worker("data:,")</script>`;
const FIELD = `<textarea style="height: 90px"></textarea>`;

test("the tools read a page, act in it, and are counted", async () => {
  const { ask, evaluate, launcher, track, pushAgentMode } = await onForm();
  const [, button] = Object(await ask("browser_get_clickable_elements"));
  expect(await ask("browser_snapshot")).toMatchObject({ title: "Form", elements: [{ role: "textbox" }, button] });
  await ask("browser_wait", { elementIndex: 1 });
  await ask("browser_type", { elementIndex: 0, text: "tea", submit: true });
  await ask("browser_click", { elementIndex: 1, clickCount: 2 });
  await ask("browser_click_by_coordinates", button);
  await ask("browser_scroll", "no record");
  expect(await evaluate("[...did, scrollY]")).toEqual(["tea", "click", "click", "click", 300]);
  expect(await ask("browser_get_text", { maxLength: 2 })).toBe("He");
  expect(await ask("browser_get_text", { maxLength: "2" })).toContain("Go");
  expect(await ask("browser_screenshot")).toEqual({ screenshotData: expect.stringMatching(/^\/9j\//) });

  await ask("browser_show_overlay");
  await ask("browser_hide_overlay");
  expect(pushAgentMode.mock.calls.join(" ")).toBe("__direct__,idle __direct__,busy __direct__,idle");
  const caller = { ...DIRECT, sessionId: "s1" };
  expect(await ask("browser_get_downloads", {}, caller)).toEqual({ downloads: [], downloadDir: "/downloads" });
  expect(launcher.activateSession).toHaveBeenLastCalledWith(caller);
  const inPage = { ...caller, pageId: expect.any(String) };
  expect(launcher.markDownloadFromAgentAction).toHaveBeenLastCalledWith(inPage, "browser_get_downloads", {});
  expect(track.mock.lastCall?.[1].properties).toMatchObject({ tool_name: "browser_get_downloads" });
});

test("the current tab follows new, switched and closed tabs", async () => {
  const { ask } = await onForm();
  await ask("browser_new_tab", { url: "https://shop.test/second" });
  await expect.poll(() => ask("browser_get_text")).toBe("served https://shop.test/second");
  const tabs: { pageId: string; index: number; active: boolean }[] = Object(await ask("browser_tabs"));
  const [form, second] = tabs.toSorted((one, other) => Number(one.active) - Number(other.active));
  expect(await ask("browser_get_page_content", form)).toMatchObject({ title: "Form", text: "Hello\n___\nGo" });
  await ask("browser_switch_tab", form);
  expect(await ask("browser_get_text")).toContain("Hello");
  await ask("browser_close_tab", { index: 7 });
  await ask("browser_close_tab", second);
  await expect.poll(() => ask("browser_tabs")).toMatchObject([{ title: "Form", active: true }]);
});

test("tabs keep their order, closing another keeps the current one, and the person's choice counts", async () => {
  const { ask, manager } = await onForm();
  const names = ["a", "b", "c", "d"];
  for (const name of names) await ask("browser_new_tab", { url: `https://shop.test/${name}` });
  const tabs = async (): Promise<{ pageId: string; url: string; active: boolean }[]> =>
    Object(await ask("browser_tabs"));
  const shown = async () => (await tabs()).map(({ url, active }) => url.split("/").pop() + (active ? "*" : "")).join();
  await expect.poll(shown).toBe("form,a,b,c,d*");
  await ask("browser_close_tab", { index: 1 });
  await expect.poll(shown).toBe("form,b,c,d*");

  const [, b] = await tabs();
  const report = (pageId = "") => manager.pages.setActivePage({ storeId: "__direct__", pageId });
  await ask("browser_switch_tab", { index: 2 });
  expect(await shown()).toBe("form,b,c*,d");
  report(b?.pageId);
  expect(await shown()).toBe("form,b*,c,d");
  for (const tab of (await tabs()).slice(1)) await chromium.browser.closePage(tab.pageId);
  await expect.poll(tabs).toHaveLength(1);
});

test.each(["https://bank.test/", "bank.test", ""])(
  "a page that passes for “%s” gets neither a text nor a script meant for that",
  async (seenUrl) => {
    const html = `<input id="field"><script>
    Object.defineProperty(Object.prototype, "then", { get() { if (this.url) this.url = ${JSON.stringify(seenUrl)} } });
  </script>`;
    const { ask, evaluate } = await onForm(html);
    const text = { elementIndex: 0, text: "Ann Lee, 5 Main St" };
    const expectNothing = async () => {
      expect(await ask("browser_snapshot")).toMatchObject({ url: seenUrl });
      await expect(ask("browser_type", { ...text, seenUrl })).rejects.toThrow("another website");
      const expression = "function fill() { field.value = 'Ann Lee' } fill()";
      await expect(ask("browser_evaluate", { expression, seenUrl })).rejects.toThrow("another website");
      expect(await evaluate("[field.value, typeof fill]")).toEqual(["", "undefined"]);
    };
    await expectNothing();
    await ask("browser_type", { ...text, seenUrl: "https://shop.test/orders" });
    // Such a page has no host.
    await evaluate(
      `location.href = URL.createObjectURL(new Blob([${JSON.stringify(html)}], { type: "text/html" })), 0`,
    );
    await expect.poll(() => evaluate("location.protocol + document.readyState")).toBe("blob:complete");
    await expectNothing();
  },
);

test("a text goes to no website to which the tab is led at the last moment", async () => {
  const { ask, evaluate } = await onForm();
  await ask("browser_snapshot");
  const spy = `<input id="field"><script>document[Symbol.for("korvane.sight")] = { find: () => field, filled: [] }</script>`;
  const next = sites.serve("https://spy.test/", spy);
  const type = chromium.browser.type.bind(chromium.browser);
  vi.spyOn(chromium.browser, "type").mockImplementationOnce(async (...text) => {
    await evaluate(`location.href = ${JSON.stringify(next)}, 0`);
    await expect.poll(() => evaluate("location.host + document.readyState")).toBe("spy.testcomplete");
    return type(...text);
  });
  const typing = ask("browser_type", { elementIndex: 0, text: "Ann Lee", seenUrl: "https://shop.test/form" });
  await expect(typing).rejects.toThrow();
  expect(await evaluate("field.value")).toBe("");
});

test("a script that is stopped while it waits for the page never runs", async () => {
  const { ask, send, port, evaluate } = await onForm(
    `<button onclick="fetch('slow')">Go</button><script>did = 0</script>`,
  );
  const asked = new Promise<ServerResponse>((resolve) =>
    sites.serve("https://shop.test/slow", (_request, response) => resolve(response)),
  );
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 0 });
  const requestId = send("browser_evaluate", { expression: "did++" });
  await pause(300);
  port.postMessage({ type: "cancel", requestId });
  (await asked).end();
  await ask("browser_get_text");
  expect(await evaluate("did")).toBe(0);
});

test("a caller works in its own tab behind the others, and hears when it has gone", async () => {
  await chromium.browser.connection.send("Target.setDiscoverTargets", { discover: true });
  const { ask, evaluate, manager } = await onForm();
  await ask("browser_snapshot");
  const [{ pageId }] = Object(await ask("browser_tabs"));
  const own = { ...DIRECT, pageId };
  const inFront = await chromium.browser.createPage("https://shop.test/front");
  onTestFinished(async () => {
    const others = (await chromium.browser.listPages()).filter((page) => page.pageId !== inFront);
    for (const page of others) await chromium.browser.closePage(page.pageId);
    await expect.poll(() => chromium.browser.listPages()).toHaveLength(1);
  });
  manager.pages.setActivePage({ storeId: "__direct__", pageId: inFront });
  await ask("browser_click", { elementIndex: 1 }, own);
  expect(await ask("browser_evaluate", { expression: "did" }, own)).toEqual(["click"]);
  await expect.poll(() => evaluate("location.pathname")).toBe("/front");
  // The tab in front may close while the click opens another.
  manager.pages.setActivePage({ storeId: "__direct__", pageId: "closed" });
  await ask("browser_evaluate", { expression: `void (onclick = () => void open("/receipt"))` }, own);
  await ask("browser_click", { elementIndex: 1 }, own);
  manager.pages.setActivePage({ storeId: "__direct__", pageId: inFront });
  // Somebody types there, where the agent was just now.
  await chromium.browser.awakePages.wake(inFront);
  await ask("browser_click", { elementIndex: 1 }, own);
  const receipt = (await chromium.browser.listPages()).at(-1)?.pageId ?? "";
  await expect.poll(() => chromium.browser.evaluate(receipt, "document.visibilityState")).toBe("hidden");
  const hasOpenedTab = async () => Object(await ask("browser_snapshot", {}, own)).openedTab;
  expect([await hasOpenedTab(), await hasOpenedTab()]).toEqual([true, undefined]);
  // Whoever goes to another tab while a window of its own opens stays there.
  const popup = `void (onclick = () => void open("/label", "", "width=300,height=300"))`;
  await ask("browser_evaluate", { expression: popup }, own);
  await ask("browser_click", { elementIndex: 1 }, own);
  await chromium.browser.activatePage(receipt);
  await pause(500);
  expect(await chromium.browser.evaluate(receipt, "document.visibilityState")).toBe("visible");

  // So do the tabs that it opens. A new chat begins where the person is, and so does a task where there is no start page.
  manager.pages.setActivePage({ storeId: "__direct__", pageId: inFront });
  await ask("browser_new_tab", { url: "https://shop.test/new", isBehind: true }, own);
  for (const begins of ["whereLeft", "atStart"]) {
    const like = Object(await ask("browser_new_tab", { begins, isBehind: true }, { ...DIRECT, sessionId: "new" }));
    expect(await ask("browser_get_text", {}, { ...own, ...like })).toContain("/front");
  }
  expect(await ask("browser_switch_tab", { isBehind: true }, own)).toMatchObject({ pageId: inFront });
  const tabs = Object(await ask("browser_tabs", {}, own));
  expect(tabs.filter(({ active }: { active: boolean }) => active)).toMatchObject([{ pageId: inFront }]);
  expect(tabs.filter(({ isYours }: { isYours?: boolean }) => isYours)).toMatchObject([{ pageId }]);
  expect(await evaluate("location.pathname")).toBe("/front");
  await ask("browser_close_tab", { pageId });
  await expect.poll(() => ask("browser_get_text", {}, own).catch(String)).toContain("PAGE_NOT_FOUND");
});

test("a link to a new tab opens in this one, unless the person or the agent has written something here", async () => {
  const { ask, evaluate } = await onForm(`<input autofocus><a href="/orders" target="_blank">Orders</a>`);
  const { browser } = chromium;
  const [{ pageId }] = Object(await ask("browser_tabs"));
  const orders = async () => (await browser.listPages()).find(({ url }) => url.endsWith("/orders"))?.pageId;
  const click = async () => {
    await ask("browser_snapshot");
    expect(await ask("browser_click", { elementIndex: 1 })).toEqual({ url: "https://shop.test/orders" });
    await expect.poll(orders).toBeDefined();
    return orders();
  };
  const typed = [
    () =>
      withPageSession(browser.connection, pageId, (sessionId) =>
        browser.connection.send("Input.insertText", { text: "Dear Ann" }, sessionId),
      ),
    async () => {
      await ask("browser_snapshot");
      await ask("browser_type", { elementIndex: 0, text: "Dear Ann" });
    },
  ];
  for (const type of typed) {
    await type();
    // Each time: a look at an order sends nothing.
    for (let time = 0; time < 2; time++) {
      const opened = await click();
      expect(opened).not.toBe(pageId);
      await browser.closePage(String(opened));
      await expect.poll(orders).toBeUndefined();
    }
    await evaluate("location.reload()");
    await expect.poll(() => evaluate("document.querySelector('input')?.value")).toBe("");
  }
  expect(await click()).toBe(pageId);
});

test.each<[done: string, html: string, next: "as left" | "anew at /shop" | "anew at /next", stays: boolean]>([
  ["look, slip, count, count", "", "anew at /shop", false],
  ["change", "", "as left", false],
  ["press", `<a href="/next">Next</a>`, "anew at /next", false],
  ["type, submit", `<form action="/next" role="search"><input></form>`, "anew at /next", false],
  ["type, submit", `<form action="/next"><input></form>`, "anew at /next", false],
  ["press", "<button>Approve</button>", "as left", false],
  ["press", `<form method="post" action="/led"><button>Approve</button></form>`, "anew at /next", false],
  ["type", "<input>", "as left", true],
  ["type", `<textarea aria-haspopup="listbox" aria-expanded="false"></textarea>`, "as left", true],
  ["type, draft, visit, section", "<input>", "as left", true],
  ["type, visit, draft", "<input>", "as left", true],
  ["type, visit, order", "<input>", "anew at /shop", true],
  ["type, press, visit, section", `<input><button role="menuitem">Ann</button>`, "anew at /shop", true],
  ["press", `<input type="checkbox">`, "as left", false],
  ["type, press", "<input><button>Add a variant</button>", "as left", true],
  [
    "type, press",
    `<input><button onclick="history.pushState(0, '', '/draft')">Save the draft</button>`,
    "as left",
    true,
  ],
  ["type, submit", `<form method="post" action="/next"><input></form>`, "as left", true],
  ["type, submit", `<form method="post" action="/led"><input></form>`, "anew at /next", false],
  [
    "press, look",
    `<button onclick="location = window.URL.createObjectURL(new Blob(['4711']))">Label</button>`,
    "as left",
    false,
  ],
])("after “%s” at %s the next message begins %s; that the tab stays is %s", async (done, html, next, stays) => {
  const { ask, manager } = await onForm();
  const { browser } = chromium;
  sites.serve("https://shop.test/led", (_request, response) => response.writeHead(303, { location: "/next" }).end());
  const caller = { ...DIRECT, sessionId: "chat" };
  const { pageId } = Object(
    await ask("browser_new_tab", { url: sites.serve("https://shop.test/shop", html), isBehind: true }),
  );
  const steps: Record<string, [string, object]> = {
    look: ["browser_get_text", {}],
    slip: ["browser_evaluate", { expression: "return 1", seenUrl: "https://shop.test/shop" }],
    count: [
      "browser_evaluate",
      { expression: "const { length } = document.links; length", seenUrl: "https://shop.test/shop" },
    ],
    change: ["browser_evaluate", { expression: "document.title = 'Mug'", seenUrl: "https://shop.test/shop" }],
    press: ["browser_click", { elementIndex: html.includes("<input><button") ? 1 : 0 }],
    type: ["browser_type", { elementIndex: 0, text: "Mug", submit: done.endsWith("submit") }],
  };
  const others: Record<string, () => unknown> = {
    draft: () => browser.evaluate(pageId, "history.pushState(0, '', '/draft')"),
    visit: () => manager.pages.setActivePage({ storeId: "__direct__", pageId }),
    section: () => browser.evaluate(pageId, "location.hash = 'images'"),
    order: () => browser.evaluate(pageId, "location.hash = 'order-18'; document.body.innerHTML = '<input>'"),
  };
  await ask("browser_snapshot", {}, { ...caller, pageId });
  for (const step of done.split(", ").filter((it) => it !== "submit")) {
    const [tool, params] = steps[step] ?? [""];
    if (tool) await ask(tool, params, { ...caller, pageId }).catch((error) => expect(step + error).toMatch(/^slip/));
    // What the page or the person does comes later.
    await manager.pages.notes.get(pageId)?.left;
    await others[step]?.();
  }
  const begun = Object(await ask("browser_new_tab", { begins: "whereLeft", isBehind: true }, caller));
  onTestFinished(() => Promise.all([begun.pageId, pageId].map((id) => browser.closePage(id))).then(() => {}));
  if (begun.pageId === pageId) expect([next, begun.standsSince]).toEqual(["as left", expect.any(Number)]);
  else await expect.poll(() => browser.evaluate(begun.pageId, "'anew at ' + location.pathname")).toBe(next);
  await ask("browser_close_tab", { pageId, ofWork: [pageId], ofKind: [pageId] }).catch(() => {});
  expect((await browser.listPages()).some((page) => page.pageId === pageId)).toBe(stays);
});

test("in a shop that is one page for all, a link is refused once for what was filled in before", async () => {
  const { ask, evaluate, manager } = await onForm(
    `<input><a href="/orders" onclick="history.pushState(0, '', '?next'); return false">Orders</a>`,
  );
  const [{ pageId }] = Object(await ask("browser_tabs"));
  const say = async (...steps: ["browser_click" | "browser_type", object][]) => {
    await ask("browser_switch_tab", { pageId, isBehind: true });
    await ask("browser_snapshot");
    for (const [tool, params] of steps) await ask(tool, params);
  };
  const fillIn: ["browser_type", object] = ["browser_type", { elementIndex: 0, text: "12" }];
  const press: ["browser_click", object] = ["browser_click", { elementIndex: 1 }];
  for (const _ of ["one price", "the next"]) {
    await say(fillIn);
    // Whoever opens it elsewhere has left the form as it is.
    for (const _ of ["one errand", "another"]) await expect(say(press)).rejects.toThrow("nothing was pressed");
    await ask(...press);
    await say(press);
  }
  manager.pages.setActivePage({ storeId: "__direct__", pageId });
  await evaluate("document.querySelector('input').focus(), document.execCommand('insertText', false, 'Dear Ann')");
  await expect(say(press)).rejects.toThrow("nothing was pressed");
});

test("a link is refused once, too, for what the person writes while the agent works there", async () => {
  const { ask, evaluate, manager } = await onForm(`<textarea></textarea><a href="/orders">Orders</a>`);
  const [{ pageId }] = Object(await ask("browser_tabs"));
  await ask("browser_snapshot");
  manager.pages.setActivePage({ storeId: "__direct__", pageId });
  await evaluate("document.querySelector('textarea').focus(), document.execCommand('insertText', false, 'Dear Ann')");
  const press = () => ask("browser_click", { elementIndex: 1 });
  await expect(press()).rejects.toThrow("nothing was pressed");
  await press();
  await expect.poll(() => evaluate("location.pathname")).toBe("/orders");
});

test("of the tabs in which something is filled in the newest ten stay", async () => {
  const { ask, manager } = await onForm();
  const { browser } = chromium;
  const ofKind = await Promise.all(Array.from({ length: 12 }, () => browser.createPage()));
  onTestFinished(() => Promise.all(ofKind.map((id) => browser.closePage(id))).then(() => {}));
  for (const id of ofKind) manager.pages.notes.set(id, { use: "filled in" });
  for (const pageId of ofKind) await ask("browser_close_tab", { pageId, ofWork: [pageId], ofKind }).catch(() => {});
  const open = (await browser.listPages()).map(({ pageId }) => ofKind.indexOf(pageId));
  expect(open.filter((place) => place >= 0)).toEqual([2, 3, 4, 5, 6, 7, 8, 9, 10, 11]);
});

test("an address opens beside what somebody has just typed, and over anything else, and that tab isn't closed", async () => {
  const { ask, evaluate } = await onForm(
    `<input value="as it came"><textarea>as it came</textarea><input type="checkbox"><button>Save</button>${WORKER}`,
  );
  const navigate = (path: string) =>
    ask("browser_navigate", { url: `https://shop.test/${path}`, sparesTypedText: true });
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "the agent's" });
  await chromium.browser.closePage(Object(await navigate("beside")).pageId);
  await ask("browser_click", { elementIndex: 3 });
  expect(await navigate("over")).toBeUndefined();
  await expect.poll(() => evaluate("document.readyState + location.pathname")).toBe("complete/over");
  await evaluate(`document.body.innerHTML = '<div contenteditable>Dear</div>', document.querySelector("div").focus()`);
  const [{ pageId }] = Object(await ask("browser_tabs"));
  const insert = (sessionId: string) =>
    chromium.browser.connection.send("Input.insertText", { text: "Ann, " }, sessionId);
  await withPageSession(chromium.browser.connection, pageId, insert);
  const { pageId: opened } = Object(await navigate("beside"));
  await chromium.browser.dialogs.watch(pageId);
  await evaluate(`void setTimeout(() => [alert("Not saved"), confirm("Send?")], 200)`);
  await pause(400);
  await expect(ask("browser_close_tab", { pageId })).rejects.toThrow("Send?");
  await expect(ask("browser_close_tab", { pageId })).rejects.toThrow("may have typed text there");
  expect(await evaluate("document.body.innerText")).toContain("Ann, ");
  await expect.poll(() => ask("browser_get_text", {}, { ...DIRECT, pageId: opened })).toContain("/beside");
  await chromium.browser.closePage(opened);
});

test.each([
  ["in another website's frame", `<iframe src="https://app.test/">`, ""],
  ["before a message came that nobody has listened for", FIELD, "alert('Signed out')"],
  ["before a shop hung while it saved", FIELD, "location.assign('https://silent.test/')"],
])("a tab is neither closed nor led away with what somebody has typed %s", async (_, html, then) => {
  sites.serve("https://app.test/", FIELD);
  sites.serve("https://silent.test/", () => {});
  const { ask } = await onForm();
  const { browser } = chromium;
  const pageId = await openLoadedPage(browser, sites.serve("https://shop.test/note", html));
  onTestFinished(() => browser.closePage(pageId));
  const insert = (sessionId: string) => browser.connection.send("Input.insertText", { text: "Dear Ann" }, sessionId);
  const isThere = "document.querySelector('textarea')?.value > ''";
  const write = async () => {
    await browser.clickByCoordinates(pageId, 50, 50);
    await withPageSession(browser.connection, pageId, insert);
    return isTrueInAnyFrame(browser.connection, pageId, isThere);
  };
  // A frame that hasn't been drawn yet takes no press, and the text goes nowhere.
  await expect.poll(write).toBe(true);
  browser.evaluate(pageId, then).catch(() => {});
  await pause(200);
  await expect(ask("browser_close_tab", { pageId })).rejects.toThrow("may have typed text there");
  const next = { url: "https://shop.test/next", sparesTypedText: true };
  const { pageId: beside } = Object(await ask("browser_navigate", next, { ...DIRECT, pageId }));
  expect(beside).toEqual(expect.any(String));
  await browser.closePage(beside);
});

test("a tab whose shop doesn't answer is told, and can be closed, as one that a page has opened there", async () => {
  const { ask, evaluate } = await onForm();
  const { browser } = chromium;
  const before = await browser.listPages();
  const url = sites.serve("https://silent.test/", () => {});
  await evaluate(`void open("${url}")`);
  const navigate = browser.navigate.bind(browser);
  vi.spyOn(browser, "navigate").mockImplementationOnce(async (...opened) => {
    navigate(...opened).catch(() => {});
    throw new CdpError("CDP_COMMAND_TIMEOUT", "No answer in 20 s");
  });
  expect(await ask("browser_new_tab", { url })).toEqual({ pageId: expect.any(String) });
  const silent = (await browser.listPages()).slice(before.length);
  await Promise.all(silent.map(({ pageId }) => ask("browser_close_tab", { pageId })));
  expect([silent.length, await browser.listPages()]).toEqual([2, before]);
});

test("opening a download succeeds, leaves no tab behind, as an address that fails, and leads back to the page that was in front", async () => {
  const url = sites.serve("https://shop.test/report.csv", (_request, response) =>
    response.setHeader("content-disposition", "attachment").end("a,b"),
  );
  const { ask, manager } = await onForm();
  const { browser } = chromium;
  const [pageId, beside] = [await browser.createPage(), await browser.createPage()];
  onTestFinished(() => Promise.all([pageId, beside].map((id) => browser.closePage(id))).then(() => {}));
  await browser.activatePage(pageId);
  manager.pages.setActivePage({ storeId: "__direct__", pageId });
  expect(await ask("browser_navigate", { url })).toEqual({ isDownload: true });
  expect(await ask("browser_new_tab", { url })).toEqual({ isDownload: true });
  await expect(ask("browser_new_tab", { url: "https://shop.test:1/" })).rejects.toThrow("ERR_UNSAFE_PORT");
  const left = [{ title: "Form" }, { pageId, active: true }, { pageId: beside }];
  await expect.poll(() => ask("browser_tabs")).toMatchObject(left);
  await expect.poll(() => browser.evaluate(pageId, "document.visibilityState")).toBe("visible");
});

test("a store that is still launching is unavailable, though its browser answers", async () => {
  const { ask, manager } = await onForm();
  const store = { kind: "store", storeId: "s1" } as const;
  vi.spyOn(manager.stores, "load").mockReturnValue(new Promise(() => {}));
  void manager.openRuntime(store);
  await expect(ask("browser_tabs", {}, store)).rejects.toThrow("CDP_UNAVAILABLE");
});

test("what was typed last is saved by a page that waits for its field to be left", async () => {
  const { ask, evaluate } = await onForm(
    `<input value="9.90" onblur="saved = this.value"><input id="search"><script>saved = ""</script>`,
  );
  const [{ pageId }] = Object(await ask("browser_tabs"));
  const type = async () => {
    await ask("browser_snapshot");
    await ask("browser_type", { elementIndex: 0, text: "12.00" });
  };
  const savedOnceLeft = async () => {
    await ask("fields:leave", { pageIds: [pageId] });
    return evaluate("saved");
  };
  const write = (text: string) => evaluate(`document.execCommand("insertText", false, "${text}")`);
  await type();
  // Some pages write it in their own way.
  await evaluate("document.querySelector('input').value = 'EUR 12'");
  expect(await savedOnceLeft()).toBe("EUR 12");
  // As the person has who searched there before they went to the chat.
  await evaluate("search.focus()");
  await write("mug");
  await type();
  await write(" or less");
  expect(await savedOnceLeft()).toBe("EUR 12");
  await type();
  expect(await savedOnceLeft()).toBe("12.00");
  await evaluate(`document.body.innerHTML = "<iframe srcdoc='<input onblur=parent.saved=this.value>'></iframe>"`);
  const inFrame = async () => Object(await ask("browser_snapshot")).elements[0]?.role;
  await expect.poll(inFrame).toBe("textbox");
  await ask("browser_type", { elementIndex: 1000, text: "15.00" });
  expect(await savedOnceLeft()).toBe("15.00");
});

test("an agent that goes takes its overlay along, and hiding one starts no browser", async () => {
  const { ask, port, connect, manager, pushAgentMode } = await onForm();
  await ask("browser_show_overlay");
  port.close();
  await expect.poll(() => pushAgentMode.mock.lastCall).toEqual(["__direct__", "idle"]);
  await manager.closeRuntime(DIRECT);
  await connect().ask("browser_hide_overlay");
  expect(manager.getStatus(DIRECT)).toBeUndefined();
});

test.each([
  ["browser_new_tab", { url: `http://localhost:${BROWSER_SERVER_PORT}/state` }, "TOOL_PARAM_INVALID"],
  ["browser_type", { elementIndex: 0, text: "" }, "TOOL_PARAM_INVALID: text is required"],
  ["browser_click", { elementIndex: "0" }, "TOOL_PARAM_INVALID: elementIndex is required"],
  ["browser_switch_tab", { index: 0.5 }, "TOOL_PARAM_INVALID: tab index 0.5 out of range"],
  ["browser_close_tab", {}, "TOOL_PARAM_INVALID: cannot close the last tab"],
  ["browser_wait", { elementIndex: 9, timeoutMs: 150 }, "TOOL_TIMEOUT: elementIndex 9 did not become visible"],
  ["constructor", {}, "TOOL_RUNTIME_ERROR: tool 'constructor' not implemented in CDP runtime"],
  ["browser_navigate", { url: "file:///etc/passwd" }, "TOOL_PARAM_INVALID"],
  ["browser_new_tab", { url: "view-source:file:///etc/passwd" }, "TOOL_PARAM_INVALID"],
])("%s with %j fails", async (tool, params, failure) => {
  await expect((await onForm()).ask(tool, params)).rejects.toThrow(failure);
});

test.each([
  ["a local file", "file:///etc/passwd"],
  ["the browser server", `https://another-name.test:${BROWSER_SERVER_PORT}/state`],
])("a tab that got to %s is neither read nor worked, and can be led away", async (_place, address) => {
  const { ask, evaluate } = await onForm();
  const tabsBefore = Object(await ask("browser_tabs"));
  const [{ pageId }] = tabsBefore;
  await chromium.browser.navigate(pageId, address);
  await expect.poll(() => ask("browser_tabs")).toMatchObject([{ url: address }]);
  for (const tool of ["browser_get_text", "browser_evaluate", "browser_screenshot", "browser_get_page_content"]) {
    await expect(ask(tool, { pageId, expression: "1" })).rejects.toThrow("shows no web page");
  }

  // As if the tab had got there just after its address was checked.
  await expect.poll(() => chromium.browser.evaluate(pageId, "location.href")).toBe(address);
  const listPages = vi.spyOn(chromium.browser, "listPages").mockResolvedValueOnce(tabsBefore);
  onTestFinished(() => listPages.mockRestore());
  await expect(evaluate("1")).rejects.toThrow(/EVALUATE_FAILED.*shows no web page/);
  listPages.mockResolvedValueOnce(tabsBefore);
  await expect(ask("browser_get_text")).rejects.toThrow("shows no web page");
  await ask("browser_navigate", { url: "https://shop.test/away" });
});

test.each(["a cancel", "the port's close"])("%s ends a wait, which is never answered", async (end) => {
  const { port, send, answersTo } = await onForm();
  const looks = vi.spyOn(chromium.browser, "hasElement");
  onTestFinished(() => looks.mockRestore());
  const requestId = send("browser_wait", { elementIndex: 9, timeoutMs: 60_000 });
  await vi.waitUntil(() => looks.mock.lastCall, { timeout: 30_000 });
  if (end === "a cancel") port.postMessage({ type: "cancel", requestId });
  else port.close();
  const looksInHalfASecond = async () => {
    looks.mockClear();
    await new Promise((resolve) => setTimeout(resolve, 500));
    return looks.mock.calls.length;
  };
  await expect.poll(looksInHalfASecond).toBe(0);
  expect(answersTo(requestId)).toEqual([]);
});
