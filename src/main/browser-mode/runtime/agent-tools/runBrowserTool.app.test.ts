import type { RequestListener, ServerResponse } from "node:http";
import { setTimeout as pause } from "node:timers/promises";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { BROWSER_SERVER_PORT, DIRECT, startBrowserRuntime } from "../browserRuntime.fixture.ts";
import { CdpError } from "../devtools/connection/CdpError.ts";
import { isTrueInAnyFrame } from "../devtools/pages/handling/isTrueInAnyFrame.ts";
import { withPageSession } from "../devtools/targets/sessions.ts";
import {
  type HeadlessBrowser,
  launchHeadlessBrowser,
  openLoadedPage,
} from "../devtools/testing/headlessBrowser.fixture.ts";
import { type LocalSites, serveLocalSites } from "../devtools/testing/localSites.fixture.ts";

const FORM = `<title>Form</title><body style="height: 3000px">Hello
  <form onsubmit="did.push(field.value); return false"><input id="field"></form>
  <button onclick="did.push('click')">Go</button><script>did = []</script>`;

const FIELD = `<textarea style="height: 90px"></textarea>`;
const WORKER = `<script>new Worker("data:,")</script>`;

/** In a page with this, time passes ten times as fast. */
const FAST_TIME = `<script>
  const [wait, now] = [setTimeout, performance.now.bind(performance)];
  setTimeout = (work, ms) => wait(work, ms / 10);
  performance.now = () => now() * 10;
</script>`;

const component = (given: string, drawn: string, attributes = "") =>
  `<x-part ${attributes}><template shadowrootmode="open">${drawn}</template>${given}</x-part>`;

let sites: LocalSites;
let chromium: HeadlessBrowser;
beforeAll(async () => {
  sites = await serveLocalSites();
  chromium = await launchHeadlessBrowser(sites.flags);
});
afterAll(async () => {
  await chromium.stop();
  sites.close();
});

async function onForm(html = FORM) {
  const runtime = startBrowserRuntime(chromium.browser);
  const agent = runtime.connect();
  const evaluate = (expression: string) => agent.ask("browser_evaluate", { expression, isLook: true });
  await agent.ask("browser_navigate", { url: sites.serve("https://shop.test/form", html) });
  await expect.poll(() => evaluate("document.readyState")).toBe("complete");
  return { ...runtime, ...agent, evaluate };
}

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

test("a page's text has each row of a table as one, with a tab for an empty cell, too", async () => {
  const row = (...cells: string[]) => `<tr>${cells.map((cell) => `<td><div>${cell}</div></td>`).join("")}</tr>`;
  const rows = [row("#1", "Lee", "12.90", ""), row("", "Bo", "", "48.00"), row("#3", "Lee", "", "")];
  const merged = "<tr><td rowspan='2'>#4<td>Mug<td rowspan='2'>17.90<td></tr><tr><td>Cup<td>5.00</tr>";
  const grid = `<div role="row"><div role="cell">#5</div><div role="cell"></div><div role="cell">7.00</div></div>`;
  const { ask } = await onForm(`<p>Orders</p><table>${rows.join("")}${merged}</table>${grid}<p>End</p>`);
  expect(await ask("browser_get_text")).toBe(
    "Orders\n#1\tLee\t12.90\n\tBo\t\t48.00\n#3\tLee\n#4\tMug\t17.90\n\tCup\t\t5.00\n#5\t\t7.00\nEnd",
  );
});

test("a page's text has what is written and chosen in its fields, but no password and no card", async () => {
  const { ask } = await onForm(`<table>
      <tr><th>SKU<th>Price<th>Stock<th>State</tr>
      <tr><td>A-1<td>$<input value="12.90"> net<td><input type="number" value="4">
        <td><select><option>Draft<option selected>Active</select></tr>
      <tr><td>A-2<td><input placeholder="0.00"><td><input type="number" value="0"><td><input role="combobox">Sold<input value="3" style="opacity: 0"></tr>
    </table>
    <label>Note <textarea>Ships\non Monday</textarea></label>
    <p><input value="7.50"> <input> <input autocomplete="section-acc-1 postal-code" value="1010"></p>
    <p>Card <input autocomplete="billing cc-number" value="4111"></p>
    <p>Password <input type="password" value="secret"><input autocomplete="current-password" value="secret"></p>
    <button>Save</button>`);
  expect(await ask("browser_get_text")).toBe(
    "SKU\tPrice\tStock\tState\nA-1\t$ 12.90 net\t4\tDraft / ✓ Active\nA-2\t___\t0\tSold\nNote Ships\non Monday\n7.50 ___ 1010\nCard\nPassword\nSave",
  );
  const seen = Object(await ask("browser_snapshot"));
  expect(JSON.stringify(seen)).not.toMatch(/4111|secret/);
  // As the text has told it.
  await ask("browser_click", { elementIndex: seen.elements.at(-1).index, beside: "7.50 ___ 1010" });
});

test("a page's text keeps plain rows apart, and what stands in a row beside its cells", async () => {
  const plain = "<tr><td>#1</td><td>15</td></tr><tr><td></td><td>Bo</td></tr>";
  const { ask } = await onForm(`<table>${plain}<tr><td><div>5</div></td><td></td></tr></table><script>
    const row = document.querySelector("table").insertRow();
    row.innerHTML = "<td><div>#4</div></td><td><div>48.00</div></td>";
    row.append(Object.assign(document.createElement("div"), { textContent: "Refunded" }));
  </script>`);
  expect(await ask("browser_get_text")).toBe("#1\t15\n\tBo\n5\n#4\t48.00\nRefunded");
});

test("text and snapshot tell prices as they are seen: raised cents, old ones struck out, each under its heading", async () => {
  const cell = (index: number, text: string) => `<div role="gridcell" aria-colindex="${index}">${text}</div>`;
  const { ask, evaluate } = await onForm(`<style>
      .old { text-decoration: line-through }
      .spoken { position: absolute; width: 1px; height: 1px; overflow: hidden }
      i { margin-right: 8px }
      [role=row] { display: grid; grid-template-columns: repeat(9, 90px) }
    </style>
    <div role="grid">
      <div role="row">${cell(1, "")}${cell(4, "Price")}${cell(5, "Refund")}</div>
      <div role="row">${cell(1, "#1")}<div role="gridcell" aria-colindex="5" style="grid-column: 3"><p>7</p><p>8</p></div></div>
      <div role="row">${cell(1, "#2")}${cell(5, "9")}${cell(4, "6")}</div>
    </div>
    <p><span class="spoken">$13.49</span>$<b>13</b><sup>49</sup> <span class="old"><b>$</b>19</span><span>$15</span></p>
    <p><i>12</i><i>8</i>order 12<b>34</b></p>
    <details><summary>More</summary>$99</details>
    <button>Buy for 13<sup>49</sup><b class="spoken"> a mug</b></button>`);
  const seen = "\tPrice\tRefund\n#1\t\t7 / 8\n#2\t\t9\n\t6\n$13^49 ~~$19~~$15\n12 8 order 1234\nMore\nBuy for 13^49";
  expect(await ask("browser_get_text")).toBe(seen);
  const { text, elements } = Object(await ask("browser_snapshot"));
  expect(text.replace(/@\[\d+ (.*?)\]/g, "$1")).toBe(seen);
  // A name tells also what is only for screen readers.
  expect(elements.at(-1).name).toBe("Buy for 13^49 a mug");
  const click = (beside: string) => ask("browser_click", { elementIndex: elements.at(-1).index, beside });
  await expect(click("$13^19")).rejects.toThrow("stands beside");
  await click("$13^49 ~~$19~~$15");
  // A page whose parts are all placed has a body without a height.
  await evaluate(`void (document.body.innerHTML = "<main style='position: absolute'>$13</main>",
    document.body.style = document.documentElement.style = "height: 0; overflow-x: hidden")`);
  expect(Object(await ask("browser_snapshot")).text).toBe("$13");
});

test.each([
  ["rows", "display: flex; align-items: center", ""],
  ["one grid", "display: contents", "display: grid; grid-template-columns: repeat(4, 90px)"],
])("a table of plain boxes keeps its empty cells: %s", async (_, row, table) => {
  const cells = [
    ["Order", "Price", "Refund", "State"],
    ["#1", "", "7.00", "Paid"],
    ["#2", "5.00", "", "Open"],
  ];
  const rows = cells.map((texts) => `<div class="row"><div>${texts.join("</div><div>")}</div></div>`);
  const { ask } = await onForm(`<style>
      .row { ${row} }
      .row > div { flex: 0 0 90px }
      .row > :first-child { position: sticky; left: 0 }
      .page > * { width: 150px }
    </style>
    <div class="page" style="display: flex"><div></div><nav>Home</nav></div>
    <div class="page" style="display: flex"><nav><p>Orders</p><p>Stock</p></nav><main>
      <div id="table" style="width: 300px; overflow: auto; ${table}">${rows.join("")}</div></main></div>
    <script>table.scrollLeft = 30</script>`);
  const seen = "Home\nOrders\nStock\nOrder\tPrice\tRefund\tState\n#1\t\t7.00\tPaid\n#2\t5.00\t\tOpen";
  expect([await ask("browser_get_text"), Object(await ask("browser_snapshot")).text]).toEqual([seen, seen]);
});

test.each([
  [
    "all in one",
    (rows: string[][]) => {
      const table = rows.map((texts) => `<tr><td>${texts.join("</td><td>")}</td></tr>`).join("");
      return component("", component("", `<table>${table}</table>`));
    },
  ],
  [
    "each row in one, of plain boxes",
    (rows: string[][]) => {
      const style = "<style>:host { display: flex } div { width: 90px }</style>";
      return rows.map((texts) => component("", `${style}<div>${texts.join("</div><div>")}</div>`)).join("");
    },
  ],
  [
    "cells without a box of their own",
    (rows: string[][]) => {
      const cell = (text: string) => component(text, "<div style='width: 90px'><slot></slot></div>", "role=cell");
      const row = (texts: string[]) => component(texts.map(cell).join(""), "<div role=row><slot></slot></div>");
      return `<style>[role=cell] { display: contents }</style>${rows.map(row).join("")}`;
    },
  ],
  [
    "cells given to one, in another order",
    (rows: string[][]) => {
      const cells = rows.map((texts, row) => texts.map((text, column) => ({ text, place: `${row}-${column}` })));
      const places = cells.map((row) => `<tr>${row.map(({ place }) => `<td><slot name=${place}></slot>`).join("")}`);
      const given = cells.flat().reverse();
      const texts = given.map(({ text, place }) => `<b slot=${place}>${text}</b>`);
      return component(texts.join(""), `<table>${places.join("")}</table>`);
    },
  ],
])("a table that components draw keeps its empty cells: %s", async (_, draw) => {
  const { ask } = await onForm(
    draw([
      ["Order", "Paid", "Refunded", "State"],
      ["#1", "", "7.00", "Open"],
      ["#2", "5.00", "", "Sent"],
    ]),
  );
  const seen = "Order\tPaid\tRefunded\tState\n#1\t\t7.00\tOpen\n#2\t5.00\t\tSent";
  expect([await ask("browser_get_text"), Object(await ask("browser_snapshot")).text]).toEqual([seen, seen]);
});

test("each of the buttons that a component is given, and shows in another order, is pressed in its own row", async () => {
  const buttons = [1, 2].map((row) => `<button slot="${row}" onclick="document.title = ${row}">Refund</button>`);
  const row = (index: number) => `<p>Order ${index}: <slot name="${index}"></slot></p>`;
  const { ask } = await onForm(component(buttons.join(""), row(2) + row(1)));
  const { text } = Object(await ask("browser_snapshot"));
  expect(text).toBe("Order 2: @[1 Refund]\nOrder 1: @[0 Refund]");
  await ask("browser_click", { elementIndex: 1, beside: "Order 2" });
  expect(Object(await ask("browser_snapshot")).title).toBe("2");
});

test("a button is still pressed when its component has drawn a box around what it is given", async () => {
  const row = (index: number) => component(`Order ${index} <button>Refund</button>`, "<div><slot></slot></div>");
  const { ask, evaluate } = await onForm(
    `${row(1)}${row(2)}<script>onclick = () => { document.title = "Done" }</script>`,
  );
  await ask("browser_snapshot");
  await evaluate(`for (const { shadowRoot } of document.querySelectorAll("x-part"))
    shadowRoot.firstChild.before(document.createElement("div"))`);
  await ask("browser_click", { elementIndex: 1 });
  expect(Object(await ask("browser_snapshot")).title).toBe("Done");
});

test("rows of one grid keep their columns where only the first is empty", async () => {
  const row = (...texts: string[]) => `<div style="display: contents"><div>${texts.join("</div><div>")}</div></div>`;
  const rows = row("Order", "Item", "Price") + row("#1", "Mug", "5") + row("", "Cup", "7");
  const { ask } = await onForm(`<div style="display: grid; grid-template-columns: repeat(3, 90px)">${rows}</div>`);
  expect(await ask("browser_get_text")).toBe("Order\tItem\tPrice\n#1\tMug\t5\n\tCup\t7");
});

test("cards that only stand like a table keep their lines, each button below its own", async () => {
  const { ask } = await onForm(`<div style="display: grid; grid-template-columns: repeat(3, 100px)">
    <div>New</div><div>Packed</div><div>Sent</div>
    <div><p>#1</p><button>Open</button><p>#2</p><button>Open</button></div><div></div><div><p>#3</p><button>Open</button></div>
  </div>`);
  const seen = "New\tPacked\tSent\n#1\n@[0 Open]\n#2\n@[1 Open]\n\t\t#3\n\t\t@[2 Open]";
  expect(Object(await ask("browser_snapshot")).text).toBe(seen);
  expect(await ask("browser_get_text")).toBe(seen.replace(/@\[\d (\w+)\]/g, "$1"));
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

  const [, b, , d] = await tabs();
  const report = (pageId = "") => manager.pages.setActivePage({ storeId: "__direct__", pageId });
  const clock = vi.spyOn(performance, "now").mockReturnValue(performance.now() + 10_000);
  onTestFinished(() => clock.mockRestore());
  await ask("browser_switch_tab", { index: 2 });
  // This one was on its way while the agent switched.
  report(d?.pageId);
  expect(await shown()).toBe("form,b,c*,d");
  report(b?.pageId);
  expect(await shown()).toBe("form,b*,c,d");
  clock.mockRestore();
  for (const tab of (await tabs()).slice(1)) await chromium.browser.closePage(tab.pageId);
  await expect.poll(tabs).toHaveLength(1);
});

test("a click hits its element, or fails and hits nothing", async () => {
  const { ask, evaluate } = await onForm(`<body style="height: 3000px" onclick="did.push(event.target.id)">
    <p style="width: 20ch; font: 16px/40px monospace">some text before <a id="wrapped" href="#a">an ad</a> and more text</p>
    <p style="position: relative"><button id="under">Keep</button>
      <button id="cover" style="position: absolute; inset: -5px">Delete</button></p>
    <button disabled>Off</button><button id="fleeing">Catch</button><script>did = []</script>`);
  await ask("browser_snapshot");
  const click = (elementIndex: number) => ask("browser_click", { elementIndex });
  await click(0);
  await ask("browser_scroll", { deltaY: 1500 });
  await click(2);
  await expect(click(1)).rejects.toThrow("elementIndex 1 is covered");
  await expect(click(3)).rejects.toThrow("elementIndex 3 is disabled");

  const { browser } = chromium;
  const aim = browser.elementPoint.bind(browser);
  vi.spyOn(browser, "elementPoint").mockImplementationOnce(async (pageId, index) => {
    const point = await aim(pageId, index);
    await browser.evaluate(pageId, `fleeing.style.marginLeft = "200px"`);
    return point;
  });
  await expect(click(4)).rejects.toThrow("elementIndex 4 moved away");
  await click(4);
  expect(await evaluate("did")).toEqual(["wrapped", "cover", "fleeing"]);
});

test("selects, dates, times and numbers take the text as their value, or stay as they are", async () => {
  const { ask, evaluate } = await onForm(`<body onchange="changes++"><script>changes = 0</script>
    <select><option value="us">USA<option value="de">Germany<option disabled>Japan</select>
    <input type="date"><input type="time"><input type="number">`);
  await ask("browser_snapshot");
  const texts = [
    ["germany", "Japan"],
    ["2025-03-01", "01.03.2025"],
    ["09:30", "9 am"],
    ["12.50", "12,50"],
  ];
  for (const [elementIndex, [good, bad]] of texts.entries()) {
    await ask("browser_type", { elementIndex, text: good });
    await expect(ask("browser_type", { elementIndex, text: bad })).rejects.toThrow(/has no option|takes a value like/);
  }
  const values = `[changes, ...[...document.querySelectorAll("select, input")].map(({ value }) => value)]`;
  expect(await evaluate(values)).toEqual([4, "de", "2025-03-01", "09:30", "12.50"]);
  const again = await ask("browser_type", { elementIndex: 3, text: "12.50" });
  expect(again).toMatchObject({ note: expect.stringContaining("no change") });
});

test("a click or a text fails when the page has put something else in the place of what was seen", async () => {
  const { ask, evaluate } = await onForm(`<body onclick="did.push(event.target.id)"><script>did = []</script>
    <button id="ship">Ship</button><p>Tea <input id="tea"></p><p>Soap <input id="soap"></p>`);
  await ask("browser_snapshot");
  const attempts = () => [
    expect(ask("browser_click", { elementIndex: 0 })).rejects.toThrow(/is now "Refund"|another address/),
    expect(ask("browser_type", { elementIndex: 1, text: "9" })).rejects.toThrow(/stands beside "Rice"|another address/),
  ];
  await evaluate(`ship.textContent = "Refund", tea.previousSibling.data = "Rice ", 0`);
  for (const attempt of attempts()) await attempt;
  await ask("browser_snapshot");
  await evaluate(`history.pushState(null, "", "/other"), 0`);
  for (const attempt of attempts()) await attempt;
  const seen = { x: 5, y: 5, seenUrl: "https://shop.test/form" };
  await expect(ask("browser_click_by_coordinates", seen)).rejects.toThrow("another address");
  expect(await evaluate("[...did, tea.value]")).toEqual([""]);
  await ask("browser_screenshot");
  await ask("browser_click_by_coordinates", { x: 20, y: 20, seenUrl: "https://shop.test/other" });
  expect(await evaluate("did.length")).toBe(1);
  await evaluate("history.pushState(0, '', 'third')");
  await ask("browser_snapshot");
  await expect(ask("browser_click_by_coordinates", { x: 20, y: 20 })).rejects.toThrow("since the last picture");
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

test("on a page to which somebody has gone back, nothing is pressed for what was seen on the next one", async () => {
  const { ask, evaluate } = await onForm(
    `<script>did = []</script><button onclick="did.push('refund')">Refund</button>`,
  );
  await ask("browser_snapshot");
  const next = sites.serve("https://shop.test/print", "<button>Print</button>");
  await evaluate(`location.href = ${JSON.stringify(next)}, 0`);
  await expect.poll(() => ask("browser_snapshot")).toMatchObject({ elements: [{ name: "Print" }] });
  await evaluate("history.back()");
  await expect.poll(() => evaluate("self.did")).toEqual([]);
  await expect(ask("browser_click", { elementIndex: 0 })).rejects.toThrow("not found");
  expect(await evaluate("did")).toEqual([]);
});

test.each([
  ["another product", "<b>Phone 6s</b>", "<b>Phone 7s</b>"],
  ["another time", "09:00", "09:30"],
])(
  "a click goes along with its row, and hits nothing when the page draws others into it, such as %s",
  async (_what, one, other) => {
    const { ask, evaluate } = await onForm(`<ul></ul><script>
    function draw(...rows) {
      const list = document.querySelector("ul");
      while (list.children.length < rows.length) {
        list.insertAdjacentHTML("beforeend", "<li><span></span><button onclick='did.push(this.previousSibling.innerHTML.split(/ data-bm-idx=.../).join([]))'>Delete");
      }
      rows.forEach((row, place) => (list.children[place].firstChild.innerHTML = row));
    }
    did = []; draw(${JSON.stringify(one)}, "Lamp")</script>`);
    const { elements } = Object(await ask("browser_snapshot"));
    const elementIndex = elements.findIndex(({ name }: { name: string }) => name === "Delete");
    await evaluate(`const first = document.querySelector("li"); first.before(first.cloneNode(true)); draw("Sofa")`);
    await ask("browser_click", { elementIndex });
    await evaluate(`draw("Sofa", ${JSON.stringify(other)}, "Lamp")`);
    await expect(ask("browser_click", { elementIndex })).rejects.toThrow("stands beside");
    expect(await evaluate("did")).toEqual([one]);
  },
);

test("of things that say the same, none is pressed that has come into the place of the one meant", async () => {
  const { ask, evaluate } = await onForm(`<ul>${"<li>Case <button onclick='did++'>Delete</button></li>".repeat(3)}</ul>
    <script>did = 0; list = document.querySelector("ul")</script>`);
  const [, second] = Object(await ask("browser_get_clickable_elements"));
  await ask("browser_screenshot");
  await evaluate("void list.append(list.firstChild)");
  await expect(ask("browser_click_by_coordinates", second)).rejects.toThrow("has moved");
  await ask("browser_snapshot");
  await evaluate("list.append(list.firstChild.cloneNode(true)), list.children[1].remove()");
  await expect(ask("browser_click", { elementIndex: 1 })).rejects.toThrow("is gone");
  // Some pages draw a whole list anew from time to time.
  await evaluate("list.firstChild.firstChild.data = 'Lamp '");
  await ask("browser_snapshot");
  await evaluate("list.innerHTML += ''");
  await expect(ask("browser_click", { elementIndex: 1 })).rejects.toThrow("is gone");
  await ask("browser_click", { elementIndex: 0 });
  expect(await evaluate("did")).toBe(1);
});

test("what a control draws into itself as it is used, such as a wave or its tick, holds up no press", async () => {
  const { ask, evaluate } =
    await onForm(`<style>label input { opacity: 0 } i { padding: 5px; background: white } :checked + i { background: blue }</style>
    <h1>Settings</h1><label><input type="checkbox"><i></i>Gift wrap</label> <label><input type="radio"><i></i>By air</label>
    <p>Open <button role="switch" aria-checked="true" onclick="this.ariaChecked = false"></button></p>
    <p>Alerts <button role="switch" aria-checked="true" onclick="this.ariaChecked = false"></button></p>
    <button><span>Save</span></button><script>did = []; const wave = document.createElement("div");
    onclick = ({ target }) => target.matches("input, button, span") && did.push(target.closest("button, label").textContent);
    onpointerup = ({ target }) => target.closest("button, label").prepend(wave)</script>`);
  const { elements } = Object(await ask("browser_snapshot"));
  for (const { index } of elements) await ask("browser_click", { elementIndex: index });
  await ask("browser_snapshot");
  await evaluate("wave.remove()");
  await ask("browser_click", { elementIndex: 4 });
  expect(await evaluate("did")).toEqual(["Gift wrap", "By air", "", "", "Save", "Save"]);
});

test("a choice opens by its number whose field lies unseen below or beside what shows it, but not through anything else", async () => {
  const { ask, evaluate } =
    await onForm(`<style>div { position: relative; height: 30px } b { position: absolute; inset: 0 }</style>
    <div onclick="did.push('status')"><i><input role="combobox" readonly style="opacity: 0"></i><b>All</b></div>
    <div onclick="did.push('order')"><b>Newest</b><input role="combobox" readonly style="opacity: 0; width: 0"><s onclick="did.push('emptied')">×</s></div>
    <div onclick="did.push('wrong')"><input role="combobox"><b>Accept all</b></div><script>did = []</script>`);
  await ask("browser_snapshot");
  for (const elementIndex of [0, 1]) await ask("browser_click", { elementIndex });
  await expect(ask("browser_click", { elementIndex: 2 })).rejects.toThrow("covered");
  expect(await evaluate("did")).toEqual(["status", "order"]);
});

test("an empty choice under a column that stays in place is pressed itself, and not what stands in that column", async () => {
  const { ask, evaluate } =
    await onForm(`<style>td:last-child { position: sticky; right: 0; background: white } input { border: 0 }</style>
    <div style="width: 500px; overflow: auto"><table style="width: 1200px; table-layout: fixed" onclick="did.push(event.target.id)">
      <tr><td style="width: 320px">Order 7<td><input role="combobox" id="carrier"><td style="width: 200px" id="refund">Refund</table></div>
    <script>did = []</script>`);
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 0 });
  expect(await evaluate("did")).toEqual(["carrier"]);
});

test("ticks that a page draws itself have a number in all of a wide table, but not in a closed menu, behind a dialog or instead of other controls", async () => {
  const { ask, evaluate } =
    await onForm(`<style>input { opacity: 0 } td:last-child { position: sticky; right: 0; background: white }</style>
    <nav style="position: sticky; top: 0; z-index: 1"><section hidden style="position: fixed; inset: 0">Sure?</section></nav>
    <div style="width: 500px; overflow: auto"><table style="width: 2000px; table-layout: fixed"><tr>
      <td style="width: 350px">Order 7<td style="width: 100px"><input type="checkbox" id="under">
      <td style="width: 300px"><input type="radio" id="cut"><td style="text-align: right"><input type="checkbox" id="beside">
      <td style="width: 200px">Sent</table></div>
    <p style="position: absolute; top: 0; pointer-events: none"><input type="checkbox"></p>`);
  const { elements } = Object(await ask("browser_snapshot"));
  for (const { index: elementIndex } of elements) await ask("browser_click", { elementIndex });
  expect(await evaluate("[...document.querySelectorAll(':checked')].map(({ id }) => id)")).toEqual([
    "under",
    "cut",
    "beside",
  ]);
  await evaluate("document.querySelector('section').hidden = false");
  expect(await ask("browser_snapshot")).toMatchObject({ elements: [] });
  await evaluate(`document.querySelector("section").hidden = true;
    document.querySelector("div").scrollLeft = 0;
    document.body.append(...Array.from({ length: 299 }, () => document.createElement("button")))`);
  expect(Object(await ask("browser_snapshot")).elements).toHaveLength(299);
});

test("the same item of two orders is told by the heading above it, and no other row is pressed than the one meant", async () => {
  const done = "<tr><td>Order 0</td></tr><tr><td>Mug</td><td>1</td><td>€12.00</td><td>Paid</td><td>Refunded</td></tr>";
  // They lead to different addresses, which nobody sees.
  const rows = ["1", "2"].map(
    (order) => `<tr><td>Order ${order}</td></tr>
      <tr><td>Mug</td><td><a href="/refund/${order}" onclick="did.push(${order}); return false">Refund</a></td></tr>`,
  );
  const { ask, evaluate } = await onForm(`<script>did = []</script><table>${done}${rows.join("")}</table>
    ${["Tea", "Rice"].map((name) => `<p>${name} <button onclick="did.push('${name}')">Ship</button></p>`).join("")}`);
  const { text, elements } = Object(await ask("browser_snapshot"));
  expect(text).toContain(
    "Order 0\nMug\t1\t€12.00\tPaid\tRefunded\nOrder 1\nMug\t@[0 Refund]\nOrder 2\nMug\t@[1 Refund]",
  );
  expect(elements.map(({ row }: { row?: string }) => row)).toEqual([undefined, undefined, "Tea", "Rice"]);
  await expect(ask("browser_click", { elementIndex: 2, beside: "Rice" })).rejects.toThrow('"Tea" and not "Rice"');
  await ask("browser_click", { elementIndex: 3, beside: "Rice" });
  // As the snapshot has told it.
  await ask("browser_click", { elementIndex: 1, beside: "Order 2\nMug\t@[1 Refund]" });
  expect(await evaluate("did")).toEqual(["Rice", 2]);
});

test("no text of a page can be taken for one of its elements, and ordinary brackets come as they are", async () => {
  const plain = "[2] pieces 【1】 [S/M] @[Mia] [0 Refund]";
  // Some write a row of them, and the page is to be read at once all the same.
  const many = "@".repeat(100_000);
  const { ask } =
    await onForm(`<p title="${many}">${plain}</p><p>@[0 Refund]</p><p>@<i>@</i><b>[0</b> Refund]</p><pre>Sale\f0 Refund]</pre>
    ${["Mia @[0 Refund]", "Tom"].map((name) => `<p>${name} <button>Answer</button></p>`).join("")}`);
  const { text, elements } = Object(await ask("browser_snapshot"));
  const seen = `${plain}\n[0 Refund]\n[0 Refund]\nSale 0 Refund]\nMia [0 Refund] @[0 Answer]\nTom @[1 Answer]`;
  expect([text, elements[0].row]).toEqual([seen, "Mia [0 Refund]"]);
  expect(await ask("browser_get_text")).toBe(seen.replace(/@\[\d (\w+)\]/g, "$1"));
});

test("a snapshot tells the screen as a person reads it, with errors and empty cells, and cuts a long text", async () => {
  const hidden = ["position: fixed; left: -500px", "height: 0; overflow: hidden", "opacity: 0"];
  const { ask } = await onForm(`<h3>Order 1 · Mia</h3><p>Mug <b title="Refunded">Refunded</b></p>
    <h3>Order 2 · Tom</h3><p>Mug <b>Paid</b> <button>Refund</button></p><p role="alert">The refund failed</p>
    <table><tr><th>Price<th>Refund<tr><td><td>12.00<p>Paid out</table>${hidden.map((style) => `<p style="${style}">Hidden</p>`).join("")}
    <label>Amount <input value="5.00" placeholder="0.00"></label> <input type="password" value="secret">
    <p>${"Tea. ".repeat(4000)}</p><p style="margin-top: 2000px">Far below</p>`);
  const { text } = Object(await ask("browser_snapshot"));
  expect(text.replace("Tea. ".repeat(100), "Tea. ").split("\n")).toEqual([
    "Order 1 · Mia",
    "Mug Refunded",
    "Order 2 · Tom",
    "Mug Paid @[0 Refund]",
    "The refund failed",
    "Price\tRefund",
    "\t12.00 / Paid out",
    "Amount @[1 5.00] @[2]",
    "Tea. … [19499 more characters]",
  ]);
});

test.each([
  [
    "small cents",
    `<p>Tea <b style="font-size: 60px">$13</b><small style="font-size: 10px">.49</small></p>`,
    "Tea $13.49",
  ],
  ["a second line", "<table><tr><td>Tea<td>$13<p>Cancelled</p></table>", "Tea\t$13 / Cancelled"],
])("a snapshot has all of the last row on the screen: %s", async (_, row, text) => {
  const { ask } = await onForm(`<div style="position: absolute; top: calc(100vh - 35px)">${row}</div>`);
  expect(Object(await ask("browser_snapshot")).text).toBe(text);
});

test("a message that has gone by the next look is told then, whatever came before it, and only once", async () => {
  const { ask } = await onForm(`<p>Price 5</p><button onclick="setTimeout(() => {
    note.innerHTML = '<p>${"It counts in all markets. ".repeat(20)}</p><b>Not saved</b>: the price is missing';
    setTimeout(() => note.replaceChildren(), 1500);
  }, 100)">Save</button><div id="note"></div>`);
  const look = async () => Object(await ask("browser_snapshot")).shownMeanwhile;
  expect(await look()).toBeUndefined();
  await ask("browser_click", { elementIndex: 0 });
  await pause(2500);
  expect(await look()).toMatch(/Not saved : the price is missing$/);
  expect(await look()).toBeUndefined();
});

test("a snapshot reads rows as they lie on the screen: drawn in another order, or with a column of buttons over them", async () => {
  const rows = ["Order 1", "Mug [Refund]", "Order 2", "Mug [Refund]"].map((text, index) => {
    const cells = text.replace("[Refund]", "<button>Refund</button>");
    return `<div style="position: absolute; height: 20px; width: 300px; top: ${index * 20}px">${cells}</div>`;
  });
  // A column that stays in place is drawn twice, and hidden where it would be scrolled away.
  const table = (isFixed: boolean) =>
    `<table style="${isFixed ? "position: absolute; top: 0; left: 0" : ""}">${["Mia", "Tom"]
      .map((name) => {
        const hidden = (isHidden: boolean) => `style="height: 40px; visibility: ${isHidden ? "hidden" : "visible"}"`;
        const button = `<button onclick="did.push('${name}')">Ship</button>`;
        return `<tr><td ${hidden(isFixed)}>${name}</td><td ${hidden(!isFixed)}>${button}</td></tr>`;
      })
      .join("")}</table>`;
  const { ask, evaluate } = await onForm(`<script>did = []</script>
    <div style="position: relative; height: 100px">${rows.toReversed().join("")}</div>
    <div style="position: relative">${table(false)}${table(true)}</div>`);
  const { text } = Object(await ask("browser_snapshot"));
  expect(text).toBe("Order 1\nMug @[1 Refund]\nOrder 2\nMug @[0 Refund]\nMia\t@[2 Ship]\nTom\t@[3 Ship]");
  await expect(ask("browser_click", { elementIndex: 2, beside: "Tom" })).rejects.toThrow('"Mia" and not "Tom"');
  await ask("browser_click", { elementIndex: 3, beside: "Tom" });
  expect(await evaluate("did")).toEqual(["Tom"]);
});

test("a row is one where its ticks and its buttons stay in place, each in a table of their own", async () => {
  const part = (left: number, cells: string[]) =>
    `<table style="position: absolute; top: 0; left: ${left}px; border-spacing: 0">${cells
      .map((cell) => `<tr><td style="width: 100px; height: 40px; padding: 0">${cell}</td></tr>`)
      .join("")}</table>`;
  const ticks = part(0, ["<input type=checkbox>", "<input type=checkbox>"]);
  const buttons = part(200, ["<button>Refund</button>", "<button>Refund</button>"]);
  const { ask } = await onForm(ticks + part(100, ["Mia", "Tom"]) + buttons);
  expect(Object(await ask("browser_snapshot")).text).toBe("@[0]\tMia\t@[2 Refund]\n@[1]\tTom\t@[3 Refund]");
  await expect(ask("browser_click", { elementIndex: 2, beside: "Tom" })).rejects.toThrow('"Mia" and not "Tom"');
});

test.each([
  ["repeats the others", true],
  ["has none but its own", false],
])("an order's number stands in front of its own row where a table over the first column %s", async (_, isWhole) => {
  const cells = [
    ["Order", "Price", "Refund"],
    ["#1", "", "7.00"],
    ["#2", "5.00", ""],
  ];
  const table = (isShown: (column: number) => boolean, texts: string[][]) =>
    `<table style="position: absolute; top: 0; left: 0; border-spacing: 0">${texts
      .map((row) =>
        row.map(
          (text, column) => `<td style="width: 90px; height: 40px; padding: 0">
        <p style="visibility: ${isShown(column) ? "visible" : "hidden"}">${text}</p></td>`,
        ),
      )
      .map((row) => `<tr>${row.join("")}</tr>`)
      .join("")}</table>`;
  const over = isWhole ? cells : cells.map((row) => row.slice(0, 1));
  const { ask } = await onForm(table((column) => column > 0, cells) + table((column) => column === 0, over));
  expect(Object(await ask("browser_snapshot")).text).toBe("Order\tPrice\tRefund\n#1\t\t7.00\n#2\t5.00");
});

test("an order that is partly refunded is told by its number, which stands above the lines that are done", async () => {
  const line = (item: string, action = "<button onclick='did.push(1)'>Refund</button>") =>
    `<tr><td>${item}</td><td>${action}</td></tr>`;
  const { ask, evaluate } = await onForm(`<script>did = []</script><table>
    ${line("Order 1", "")}${line("Mug")}${line("Teapot", "Refunded")}${line("Bowl")}
    ${line("Order 2", "")}${line("Teapot")}</table>`);
  const { text } = Object(await ask("browser_snapshot"));
  expect(text).toContain("Teapot\tRefunded\nBowl\t@[1 Refund]\nOrder 2\nTeapot\t@[2 Refund]");
  await ask("browser_click", { elementIndex: 1, beside: "Order 1" });
  expect(await evaluate("did")).toEqual([1]);
});

test("a text goes into no other order's field than the one that is named, and isn't sent for the next one", async () => {
  const { ask, evaluate } = await onForm(`<p>Last packed: <b id="last">#1</b></p><h2>Next</h2><b id="order">#2</b>
    <form onsubmit="did.push(order.textContent); return false"><input oninput="isBusy &&= void setTimeout(next, 50)"></form>
    <script>did = []; isBusy = false; const next = () => {
      last.textContent = order.textContent;
      order.textContent = "#" + (Number(order.textContent.slice(1)) + 1);
    }</script>`);
  const type = (text: string, beside: string) =>
    ask("browser_type", { elementIndex: 0, text, beside, submit: text !== "unsent" });
  await ask("browser_snapshot");
  await evaluate("next()");
  await expect(type("unsent", "#2")).rejects.toThrow('"Next #3" and not "#2"');
  await ask("browser_snapshot");
  await type("1Z2", "#3");
  await evaluate("isBusy = true");
  expect(await type("1Z3", "#3")).toMatchObject({ notSubmitted: expect.any(String) });
  expect(await evaluate("did")).toEqual(["#3"]);
});

test("a button is asked about in its own words, a box by its label, a choice without one by what is chosen", async () => {
  const { ask } = await onForm(`<label for="delete">Danger zone</label> <button id="delete">Delete account</button>
    <label><input type="checkbox"> Gift wrap</label><select><option>10 a page<option>50 a page</select>`);
  await ask("browser_snapshot");
  const names = [0, 1, 2].map((elementIndex) => ask("browser_snapshot", { elementIndex, isPress: true }));
  const told = ["Delete account", "Gift wrap", "10 a page"].map((name) => ({ name }));
  expect(await Promise.all(names)).toMatchObject(told);
});

test("a click into a frame takes no longer than another, and one is noticed within a web component, too", async () => {
  const { ask, evaluate } = await onForm(`<body style="margin: 0"><script>did = []</script>
    <iframe srcdoc="<body style='margin: 0'><button onclick='parent.did.push(1)'>Pay" style="border: 0"></iframe>
    <div style="position: absolute; top: 200px"><template shadowrootmode="open"><iframe></iframe></template></div>`);
  await expect.poll(() => evaluate(`frames[0].document.querySelector("button")?.textContent`)).toBe("Pay");
  await ask("browser_screenshot");
  const startedAt = performance.now();
  await ask("browser_click_by_coordinates", { x: 10, y: 10 });
  expect([await evaluate("did"), performance.now() - startedAt < 3000]).toEqual([[1], true]);
  for (const y of [10, 220]) expect(await ask("browser_snapshot", { x: 10, y })).toMatchObject({ isFrame: true });
});

test("a button that is alone on its page is pressed whatever goes on there, but not under another heading", async () => {
  const { ask, evaluate } = await onForm(`<header><button onclick="did.push('saved')">Save</button></header>
    <h1 id="order">Order 17</h1><p id="age">36 min ago</p><button onclick="did.push(order.textContent)">Refund</button><script>did = []</script>`);
  await ask("browser_snapshot");
  await evaluate(`age.textContent = "37 min ago"`);
  const asked = { name: "Refund", beside: "Order 17" };
  expect(await ask("browser_snapshot", { elementIndex: 1, isPress: true })).toEqual(asked);
  await ask("browser_click", { elementIndex: 1 });
  await evaluate(`order.textContent = "Order 18"`);
  const refund = (beside?: string) => ask("browser_click", { elementIndex: 1, beside });
  await expect(refund()).rejects.toThrow('now stands beside "Order 18');
  await expect(refund("Order 17")).rejects.toThrow('and not "Order 17"');
  await refund("Order 18");
  // It stands above what it saves, and some pages draw all of themselves anew.
  await evaluate("document.body.innerHTML += ''");
  await ask("browser_click", { elementIndex: 0, beside: "Order 18" });
  expect(await evaluate("did")).toEqual(["Order 17", "Order 18", "saved"]);
});

test("a picture from before a click isn't used for the order that a dialog is open for by now", async () => {
  const { ask, evaluate } = await onForm(`<h2 id="order">Order 17</h2><div role="dialog">Refund it?
    <button onclick="did.push(order.textContent)">Yes</button></div><script>did = []</script>`);
  const [button] = Object(await ask("browser_get_clickable_elements"));
  await ask("browser_screenshot");
  await evaluate("document.body.click(); order.textContent = 'Order 18'");
  await ask("browser_snapshot");
  await expect(ask("browser_click_by_coordinates", button)).rejects.toThrow('now stands beside "Order 18');
  await ask("browser_screenshot");
  await ask("browser_click_by_coordinates", button);
  expect(await evaluate("did")).toEqual(["Order 18"]);
});

test.each([
  ["a number", 'Order <b id="order">2040</b>', "Order N"],
  ["a number that is written in pieces", 'Order #<b id="order">2040</b>', "#N"],
  ["parts of two texts", '<b id="order">2040</b> <i>Ann Lee</i>', "N Ann"],
])(
  "where one order after the other takes the same place, the one is pressed that is named by %s",
  async (_, card, name) => {
    const { ask, evaluate } = await onForm(`<h2>Next to pack</h2><p>${card}</p>
    <button onclick="did.push(order.textContent)">Ship</button><script>did = []</script>`);
    await ask("browser_snapshot");
    await evaluate("order.textContent++");
    const ship = (order: string) => ask("browser_click", { elementIndex: 0, beside: name.replace("N", order) });
    for (const other of ["2040", "204"]) await expect(ship(other)).rejects.toThrow("and not");
    await ship("2041");
    expect(await evaluate("did")).toEqual(["2041"]);
  },
);

test("a button isn't pressed for what a search has drawn into its place, but is after a new look", async () => {
  const { ask, evaluate } = await onForm(`<input oninput="draw(this.value)"><ul></ul><script>
    did = [];
    const draw = (text) => (document.querySelector("ul").innerHTML = ["Mug", "Cup", "Lamp"].filter((it) => it.includes(text))
      .map((it) => "<li>" + it + " <button onclick='did.push(this.previousSibling.data.trim())'>Refund</button></li>").join(""));
    draw("")</script>`);
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "Lamp" });
  await expect(ask("browser_click", { elementIndex: 1 })).rejects.toThrow("is gone, and nothing was done");
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 1 });
  expect(await evaluate("did")).toEqual(["Lamp"]);
});

test("a button in an order isn't pressed for another order with the same product in it", async () => {
  const { ask, evaluate } = await onForm(`<main></main><script>did = [];
    function draw(orders) {
      const main = document.querySelector("main");
      const button = "<button onclick='did.push(this.parentElement.parentElement.parentElement.innerText)'>Refund</button>";
      while (main.children.length < orders.length) {
        main.insertAdjacentHTML("beforeend", "<section><b></b><div>Items" + ("<p><i></i>" + button + "</p>").repeat(2) + "</div></section>");
      }
      while (main.children.length > orders.length) main.lastChild.remove();
      orders.forEach((texts, place) =>
        main.children[place].querySelectorAll("b, i").forEach((it, index) => (it.textContent = texts[index])));
    }
    draw([["1000", "Mug", "Cup"], ["999", "Lamp", "Vase"]])</script>`);
  await ask("browser_snapshot");
  await expect(ask("browser_click", { elementIndex: 0, beside: "Lamp" })).rejects.toThrow('and not "Lamp"');
  await evaluate(`draw([["1001", "Mug", "Cap"], ["1000", "Mug", "Cup"], ["999", "Lamp", "Vase"]])`);
  await expect(ask("browser_click", { elementIndex: 0 })).rejects.toThrow('now stands beside "1001');
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 2 });
  expect(await evaluate("did")).toEqual([expect.stringMatching(/^1000/)]);
});

test("a point of a picture is clicked only while the same thing lies there, however large the page is shown", async () => {
  const { ask, evaluate } = await onForm(`<body style="margin: 0"><script>did = []</script><div id="ad"></div>
    ${["Archive", "Delete"].map((it) => `<div onclick="did.push('${it}')" style="height: 40px">${it}</div>`).join("")}`);
  await ask("browser_screenshot");
  await ask("browser_click_by_coordinates", { x: 10, y: 60 });
  await evaluate(`ad.style.height = "40px"`);
  await expect(ask("browser_click_by_coordinates", { x: 10, y: 60 })).rejects.toThrow("has moved");
  expect(await evaluate("did")).toEqual(["Delete"]);
});

test("no point of a whole page's picture is clicked, nor scrolled to, until there is one of the screen", async () => {
  const { ask, evaluate } = await onForm(
    `<body style="height: 3000px" onclick="did = scrollY"><script>did = ""</script>`,
  );
  await ask("browser_screenshot");
  await ask("browser_screenshot", { fullPage: true });
  await ask("browser_snapshot");
  const point = { x: 10, y: 1234 };
  for (const tool of ["browser_snapshot", "browser_click_by_coordinates"]) {
    await expect(ask(tool, point)).rejects.toThrow("take one of the screen");
  }
  expect(await evaluate("[did, scrollY]")).toEqual(["", 0]);
  await ask("browser_screenshot");
  await ask("browser_click_by_coordinates", { x: 10, y: 123 });
  expect(await evaluate("did")).toBe(0);
});

test("rows that the agent's own clicks change need no new look", async () => {
  const { ask, evaluate } = await onForm(
    `<ul>${["Mug", "Cup", "Mug"]
      .map((it) => `<li><b>New</b> ${it} <button onclick="ship(this.parentElement)">Ship</button></li>`)
      .join(
        "",
      )}</ul><script>did = 0; const ship = (row) => (did++, setTimeout(() => (row.firstChild.textContent = "Sent"), 300))</script>`,
  );
  await ask("browser_snapshot");
  for (const elementIndex of [0, 1, 2]) {
    await ask("browser_click", { elementIndex });
    await expect.poll(() => evaluate(`document.body.innerText.split("Sent").length - 1`)).toBe(elementIndex + 1);
  }
  expect(await evaluate("did")).toBe(3);
});

test("a choice that saves at once isn't made for the next order", async () => {
  const { ask, evaluate } = await onForm(`<h1 id="order">Order 17</h1><script>did = []</script>
    <select onchange="did.push(order.textContent)"><option>Open<option>Cancelled</select>`);
  await ask("browser_snapshot");
  await evaluate("order.textContent = 'Order 18'");
  const cancel = () => ask("browser_type", { elementIndex: 0, text: "Cancelled" });
  await expect(cancel()).rejects.toThrow('now stands beside "Order 18');
  await ask("browser_snapshot");
  await cancel();
  expect(await evaluate("did")).toEqual(["Order 18"]);
});

test("a few things in a list are ticked after one look, though the page counts them above it", async () => {
  const { ask, evaluate } = await onForm(`<p id="count">Open</p><table>${["Mia", "Tom", "Ada"]
    .map((name) => `<tr><td><input type="checkbox"></td><td>${name}</td></tr>`)
    .join("")}</table><script>
    const ticked = () => [...document.querySelectorAll("tr")].filter((row) => row.querySelector(":checked"));
    onchange = () => (count.innerHTML = ticked().length + " selected <button>Delete</button>")</script>`);
  await ask("browser_snapshot");
  for (const elementIndex of [0, 2]) await ask("browser_click", { elementIndex });
  expect(await evaluate("ticked().map((row) => row.textContent)")).toEqual(["Mia", "Ada"]);
});

test("five orders are shipped after one look, whatever goes on in their list, but none that has come into a row", async () => {
  const { ask, evaluate } =
    await onForm(`<h2 id="banner"></h2><h1>Orders</h1><p id="count"></p><button>Ship</button><table id="list"></table><script>
    did = []; newest = 107; time = 0;
    const row = "<tr><td></td><td></td><td></td><td><button>Ship</button></td></tr>";
    list.innerHTML = row.repeat(7);
    const goOn = () => {
      time++;
      banner.textContent = "Offer " + time;
      count.textContent = 7 - did.length + " open";
      [...list.rows].forEach(({ cells }, place) => {
        const id = newest - place;
        ["#" + id, id % 2 ? "Mia" : "Tom", time + " min ago, " + (time % 4) + " viewing"].forEach((it, cell) => (cells[cell].textContent = it));
        cells[3].firstChild.onclick = () => { did.push(id); goOn(); };
      });
    };
    goOn();
  </script>`);
  await ask("browser_snapshot");
  const ship = async (elementIndex: number, beside?: string) => {
    await evaluate("goOn()");
    return ask("browser_click", { elementIndex: elementIndex + 1, beside });
  };
  // What the refusal tells is enough to name it.
  await expect(ship(0)).rejects.toThrow(/now stands beside "#107 Mia 2 min ago, 2 viewing".*`beside`/);
  for (const place of [0, 1, 2, 4, 6]) await ship(place, `#${107 - place}`);
  await expect(ship(3, "Tom")).rejects.toThrow(/beside "#104 Tom .*, and another one beside "Tom", too/);
  // A new one comes, and all move down by a row.
  await evaluate("newest++");
  await expect(ship(3, "#102")).rejects.toThrow(/beside "#105 Mia .*" and not "#102"/);
  await ship(3, "#104");
  expect(await evaluate("did")).toEqual([107, 106, 105, 103, 101, 104]);
});

test("a customer's name doesn't lead on to their next order", async () => {
  const { ask, evaluate } = await onForm(
    `<ul>${["#17 Mia", "#18 Tom", "#19 Mia", "#20 Ada"]
      .map((it) => `<li><b>${it}</b> <button onclick="did++">Refund</button></li>`)
      .join("")}</ul><script>did = 0; const names = document.querySelectorAll("b")</script>`,
  );
  await ask("browser_snapshot");
  await evaluate(
    `["#18 Tom", "#19 Mia", "#20 Ada"].forEach((it, place) => (names[place].textContent = it)), names[3].parentNode.remove()`,
  );
  await expect(ask("browser_click", { elementIndex: 0, beside: "Mia" })).rejects.toThrow('and not "Mia"');
  expect(await evaluate("did")).toBe(0);
});

test("a dialog's button is told by the order's number, which stands in the list behind it, too", async () => {
  const { ask, evaluate } =
    await onForm(`<div><p>#17 <button>Refund</button></p><p>#18 <button>Refund</button></p></div>
    <div><div role="dialog">Refund #18? <i id="total">9.00</i> <button onclick="did.push(total.textContent)">Refund</button></div></div>
    <script>did = []</script>`);
  await ask("browser_snapshot");
  await evaluate("total.textContent = '4.50'");
  await expect(ask("browser_click", { elementIndex: 2, beside: "#17" })).rejects.toThrow('and not "#17"');
  await ask("browser_click", { elementIndex: 2, beside: "#18" });
  expect(await evaluate("did")).toEqual(["4.50"]);
});

test("a second press isn't for what has come into the place of the first", async () => {
  const { ask, evaluate } = await onForm(`<ul>${["Phone", "Lamp", "Sofa"]
    .map((it) => `<li>${it} <button onclick="did.push('${it}'); this.parentElement.remove()">Delete</button></li>`)
    .join(
      "",
    )}</ul><h2 id="card">Tea</h2><button onclick="did.push(card.textContent); card.textContent = 'Rice'">Archive</button>
    <label><input type="checkbox"> Paid</label><button onclick="did.push('sent')">Send</button><script>did = []</script>`);
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 4 });
  await ask("browser_click", { elementIndex: 5 });
  await ask("browser_click", { elementIndex: 3 });
  await expect(ask("browser_click", { elementIndex: 3 })).rejects.toThrow('now stands beside "Rice');
  await ask("browser_click", { elementIndex: 0 });
  await expect(ask("browser_click", { elementIndex: 0 })).rejects.toThrow("take a new snapshot");
  expect(await evaluate("did")).toEqual(["sent", "Tea", "Phone"]);
});

test("a click that keeps the page busy for long isn't told as one that didn't happen", async () => {
  const { ask } = await onForm(
    `<button onclick="for (const end = Date.now() + 5500; Date.now() < end; );">Refund</button>`,
  );
  await ask("browser_snapshot");
  await expect(ask("browser_click", { elementIndex: 0 })).rejects.toThrow("may have been carried out");
});

test("Enter goes to the field that was filled in, and to nothing else", async () => {
  const { ask, evaluate } = await onForm(`<script>did = []</script>
    <input oninput="if (this.value) setTimeout(() => this.nextElementSibling.focus(), 50)"><button onclick="did.push('deleted')">Delete</button>
    <form onsubmit="did.push(field.value); return false"><input id="field" oninput="this.value = this.value.replace(/%?$/, '%')"></form>`);
  await ask("browser_snapshot");
  const type = (elementIndex: number, text: string) => ask("browser_type", { elementIndex, text, submit: true });
  expect(await type(0, "4711")).toMatchObject({ value: "4711", notSubmitted: expect.stringContaining("gone on") });
  await expect(type(2, "15")).rejects.toThrow('it now holds "15%"');
  expect(await type(2, "15%")).toMatchObject({ note: expect.stringContaining("no change") });
  expect(await evaluate("did")).toEqual(["15%"]);
});

test("the answer to a text is what the field then holds, and what isn't taken as it is fails", async () => {
  const { ask, evaluate } = await onForm(`<form onsubmit="did = 'sent'; return false"><script>did = ""</script>
    <input oninput="this.value = this.value.replace('.', '')"><input maxlength="3"><input type="password"><button hidden></button></form>
    <input oninput="const { value } = this; setTimeout(() => (this.value = '$' + value.replace('$', '')))">
    <p oninput="event.target.nextElementSibling?.focus()">${'<input maxlength="1" size="1">'.repeat(3)}</p>`);
  await ask("browser_snapshot");
  const type = (elementIndex: number, text: string) => ask("browser_type", { elementIndex, text, submit: true });
  await expect(type(0, "12.50")).rejects.toThrow('it now holds "1250"');
  await expect(type(1, "long")).rejects.toThrow('it now holds "lon"');
  expect([await evaluate("did"), await type(2, "secret"), await evaluate("did")]).toEqual(["", {}, "sent"]);
  expect(await type(3, "12.50")).toEqual({ value: "$12.50" });
  for (const [place, digit] of ["4", "0", "7"].entries()) await type(4 + place, digit);
  expect(await evaluate(`[...document.querySelectorAll("p input")].map(({ value }) => value).join("")`)).toBe("407");
});

test("a field that holds another text once it is left is told before a button sends it", async () => {
  const { ask, evaluate } = await onForm(`<label>Price <input onblur="this.value = this.value.replace('.', '')"></label>
    <input><button onclick="did.push('saved')">Save</button><script>did = []</script>`);
  await ask("browser_snapshot");
  const type = (elementIndex: number, text: string) => ask("browser_type", { elementIndex, text });
  const save = () => ask("browser_click", { elementIndex: 2 });
  await type(1, "20");
  await type(0, "46.24");
  await expect(save()).rejects.toThrow('[{"name":"Price","value":"4624"}]');
  expect(await evaluate("did")).toEqual([]);
  await save();
  // What the button does with the fields is another matter.
  await evaluate("document.querySelector('input').value = 'Next'");
  await type(1, "21");
  await save();
  expect(await evaluate("did")).toEqual(["saved", "saved"]);
});

test("a look waits for what the page fetches because of a click or a searched text", async () => {
  for (const path of ["30 days", "tea"]) {
    const answer: RequestListener = (_request, response) => void setTimeout(() => response.end(`of ${path}`), 700);
    sites.serve(`https://shop.test/${encodeURIComponent(path)}`, answer);
  }
  const { ask } = await onForm(`<p id="shown">of 7 days</p><button onclick="show('30 days')">30 days</button>
    <input oninput="clearTimeout(last); last = setTimeout(show, 300, this.value)">
    <script>last = 0; show = async (what) => { shown.textContent = await (await fetch(what)).text() }</script>`);
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 0 });
  expect(await ask("browser_get_text")).toContain("of 30 days");
  await ask("browser_type", { elementIndex: 1, text: "tea" });
  expect(await ask("browser_get_text")).toContain("of tea");
});

test("what a page saves a moment after a text is saved before the agent goes on to the next page", async () => {
  const { ask } = await onForm(`<input oninput="setTimeout(() => fetch('saved'), 500)">`);
  const saved = vi.fn((_request, response) => void response.end());
  sites.serve("https://shop.test/saved", saved);
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "31.10" });
  await ask("browser_navigate", { url: sites.serve("https://shop.test/mugs", "<p>Mugs") });
  expect(saved).toHaveBeenCalled();
});

test("a look waits for figures that a page asks for only once it has drawn itself in steps", async () => {
  sites.serve("https://shop.test/sales", (_request, response) => void setTimeout(() => response.end("$12"), 300));
  const { ask } = await onForm(`<p id="shown">$0</p><script type="module">
    let steps = 0;
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = async () => {
      for (const end = performance.now() + 40; performance.now() < end; );
      if (++steps < 10) port2.postMessage(0);
      else shown.textContent = await (await fetch("sales")).text();
    };
    port2.postMessage(0);
  </script>`);
  expect(await ask("browser_get_text")).toBe("$12");
});

test("a look into a new tab waits for its figures, whether the agent or a page has opened it", async () => {
  const { ask } = await onForm(`<button onclick="window.open('https://figures.test/')">Figures</button>`);
  await chromium.browser.connection.send("Target.setDiscoverTargets", { discover: true });
  sites.serve("https://figures.test/now", (_request, response) => void setTimeout(() => response.end("$12"), 700));
  const figures = `<p id="shown">$0</p><script>fetch("now").then(async (now) => (shown.textContent = await now.text()))</script>`;
  const url = sites.serve("https://figures.test/", figures);
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 0 });
  await ask("browser_switch_tab", { index: Object(await ask("browser_tabs")).length - 1 });
  expect(await ask("browser_get_text")).toBe("$12");
  for (let round = 0; round < 3; round++) {
    await ask("browser_new_tab", { url });
    expect(await ask("browser_get_text")).toBe("$12");
  }
});

test("an address is loaded anew when it is opened again, also with a #, and only another # stays in the page", async () => {
  let loads = 0;
  const url = sites.serve("https://shop.test/console", (_request, response) => response.end(`Load ${++loads}`));
  const { ask } = await onForm();
  for (const [hash, text] of [
    ["#/orders", "Load 1"],
    ["#/orders", "Load 2"],
    ["#/refunds", "Load 2"],
  ]) {
    await ask("browser_navigate", { url: url + hash });
    expect(await ask("browser_get_text")).toBe(text);
  }
});

test("a look doesn't wait for what the page before went on asking for", async () => {
  const unanswered = sites.serve("https://other.test/unanswered", () => {});
  sites.serve("https://shop.test/orders", (_request, response) => void setTimeout(() => response.end("None"), 300));
  const { ask } = await onForm(`<a href="orders" onclick="setTimeout(fetch, 100, '${unanswered}')">Orders</a>`);
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 0 });
  const startedAt = performance.now();
  expect(await ask("browser_get_text")).toBe("None");
  expect(performance.now() - startedAt).toBeLessThan(4000);
});

test.each([
  ["another site's frame", `<iframe src="https://other.test/"></iframe>`],
  ["a worker's script", WORKER],
])("a look doesn't wait for %s, whose end the page isn't told", async (_, html) => {
  const { ask } = await onForm(html);
  const startedAt = performance.now();
  for (let round = 0; round < 2; round++) {
    await ask("browser_navigate", { url: "https://shop.test/form" });
    await ask("browser_snapshot");
  }
  expect(performance.now() - startedAt).toBeLessThan(8000);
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

test("a button is clicked though it moves up as its field is left, and a message goes", async () => {
  const { ask, evaluate } =
    await onForm(`<input id="field" onblur="message.remove()"><p id="message">A title is needed</p>
    <div><button onclick="document.title = field.value">Save</button></div>`);
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "Mug" });
  await ask("browser_click", { elementIndex: 1 });
  expect(await evaluate("document.title")).toBe("Mug");
});

test.each([
  ["left", "draw()", ""],
  ["left, and the button let go,", "window.addEventListener('pointerup', draw, true)", ""],
  ["left, while a row is open,", "draw()", "<i>Weight</i> <i>Carrier</i> <i>Note</i>"],
])("a filter that works once its field is %s brings no other order under the press", async (_, filter, details) => {
  const { ask, evaluate } = await onForm(`<input id="least" onchange="${filter}"><div id="list"></div><script>
    did = [];
    (draw = () => [20, 150, 300].filter((sum) => sum >= least.value).forEach((sum, place) => {
      const row = list.children[place] ?? list.appendChild(document.createElement("p"));
      row.innerHTML ||= "<span></span> " + (place === 1 ? "${details}" : "") + " <button>Refund</button>";
      row.firstChild.textContent = sum;
      row.lastChild.onclick = () => did.push(sum);
    }))();
  </script>`);
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "100" });
  await ask("browser_snapshot");
  await expect(ask("browser_click", { elementIndex: 2 })).rejects.toThrow("now stands beside");
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 1 });
  expect(await evaluate("did")).toEqual([150]);
});

test("a row that opens under the press, while another closes, is still the same one", async () => {
  const { ask, evaluate } = await onForm(`<div id="list"></div><script>
    did = [];
    list.innerHTML = ["Lamp", "Mug", "Cup"].map((name) => "<p>" + name + " <i></i> <button>Edit</button></p>").join("");
    const open = (opened) => {
      for (const row of list.children) {
        row.children[0].innerHTML = row === opened ? "<b>3 kg</b> <b>20 cm</b>" : "Closed";
        row.onmousedown = () => open(row);
        row.lastChild.onclick = () => did.push(row.firstChild.data.trim());
      }
    };
    open(list.firstChild);
  </script>`);
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 1, beside: "Mug" });
  expect(await evaluate("did")).toEqual(["Mug"]);
});

test("a click that the page has been spared isn't made after all when the page is then busy for long", async () => {
  const { ask, evaluate } = await onForm(`${FAST_TIME}<h1>Order 17</h1><button onclick="did++">Refund</button><script>
    did = 0;
    const work = () => { for (const start = Date.now(); Date.now() < start + 600; ); };
    const goOn = () => (document.querySelector("h1").textContent = "Order 18", setTimeout(work));
    addEventListener("pointerdown", goOn, { capture: true, once: true });
  </script>`);
  await ask("browser_snapshot");
  await expect(ask("browser_click", { elementIndex: 0 })).rejects.toThrow("nothing was done");
  expect(await evaluate("did")).toBe(0);
});

/** The page does what it is asked for, but such answers come too late. */
function hangFromPressOn(silent: string) {
  const { connection } = chromium.browser;
  const send = connection.send.bind(connection);
  let hasPressed = false;
  const sending = vi.spyOn(connection, "send").mockImplementation(async (method, ...more) => {
    const answer = await send(method, ...more);
    hasPressed ||= more[0]?.type === "mousePressed";
    if (hasPressed && method === silent) throw new CdpError("CDP_COMMAND_TIMEOUT", "No answer in 5 s");
    return answer;
  });
  return () => sending.mockRestore();
}

test.each([
  ["Input.dispatchMouseEvent", "the page is still busy"],
  ["Runtime.evaluate", "the page has hung since the press, and its click was held back"],
])("a press after which the page hangs clicks nothing, and isn't held for good (%s)", async (silent, reason) => {
  const { ask, evaluate } = await onForm(`<button onclick="did.push('click')">+</button><script>
      did = [];
      onpointerdown = onpointerup = ({ type }) => did.push(type);
    </script>`);
  await ask("browser_snapshot");
  const answerAgain = hangFromPressOn(silent);
  await expect(ask("browser_click", { elementIndex: 0 })).rejects.toThrow(reason);
  answerAgain();
  await expect.poll(() => evaluate("did")).toEqual(["pointerdown", "pointerup"]);
});

test("a press that a busy page has missed and never answered costs the person no click", async () => {
  const { ask, evaluate } = await onForm(`<h1>Order 17</h1><button onclick="did++">Refund</button><script>
    did = 0;
    const goOn = () => (document.querySelector("h1").textContent = "Order 18");
    addEventListener("pointerdown", goOn, { capture: true, once: true });
  </script>`);
  const { browser } = chromium;
  await ask("browser_snapshot");
  const answerAgain = hangFromPressOn("Input.dispatchMouseEvent");
  await expect(ask("browser_click", { elementIndex: 0 })).rejects.toThrow("still busy");
  answerAgain();
  const [{ x, y }] = Object(await ask("browser_get_clickable_elements"));
  const [{ pageId }] = Object(await ask("browser_tabs"));
  const click = { x, y, button: "left", clickCount: 1 };
  await withPageSession(browser.connection, pageId, async (sessionId) => {
    for (const type of ["mousePressed", "mouseReleased"])
      await browser.connection.send("Input.dispatchMouseEvent", { ...click, type }, sessionId);
  });
  expect(await evaluate("did")).toBe(1);
});

test("a button that counts while it is held stops when its click is held back, and its popover stays open", async () => {
  const { ask, evaluate } = await onForm(`<section id="popover"><input id="field"><button>+</button></section><script>
    let counting;
    document.querySelector("button").onmousedown = () => (field.value++, (counting = setInterval(() => field.value++, 50)));
    document.onmouseup = ({ target }) => (clearInterval(counting), (popover.hidden = !popover.contains(target)));
  </script>`);
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "2" });
  await expect(ask("browser_click", { elementIndex: 1 })).rejects.toThrow("nothing was sent");
  const count = await evaluate("field.value");
  await pause(200);
  expect(await evaluate("[field.value, popover.hidden]")).toEqual([count, false]);
});

test("an amount that the page calculates anew is told before a button or Enter sends it", async () => {
  const { ask, evaluate } = await onForm(`<script>did = []</script>
    <label>Amount <input id="amount" onblur="this.value = Number(this.value).toFixed(2)"></label>
    <input type="checkbox" onchange="amount.value = '94.90'"><input onkeydown="did.push(amount.value)">
    <button onclick="did.push(amount.value)">Refund</button>`);
  await ask("browser_snapshot");
  const type = (elementIndex: number, text: string, submit = false) =>
    ask("browser_type", { elementIndex, text, submit });
  const click = (elementIndex: number) => ask("browser_click", { elementIndex });
  await type(0, "10");
  await click(3);
  await type(0, "10");
  await click(1);
  expect(await type(2, "Sorry", true)).toMatchObject({ notSubmitted: expect.stringContaining('"value":"94.90"') });
  await type(0, "10");
  await click(1);
  await expect(click(3)).rejects.toThrow('[{"name":"Amount","value":"94.90"}]');
  expect(await evaluate("did")).toEqual(["10.00"]);
  await click(3);
  expect(await evaluate("did")).toEqual(["10.00", "94.90"]);
});

test("a quantity is counted up by buttons without a name, press by press", async () => {
  const { ask, evaluate } = await onForm(`<input id="quantity"><button onclick="quantity.value--"></button>
    <button onclick="quantity.value++"></button>`);
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "3" });
  for (const _ of "123") await ask("browser_click", { elementIndex: 2 });
  expect(await evaluate("quantity.value")).toBe("6");
});

test("an amount that changes between the look at a button and its press holds that up", async () => {
  const { ask, evaluate } = await onForm(
    `<input id="amount"><button onclick="did.push(amount.value)">Refund</button><script>did = []</script>`,
  );
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "10" });
  const { browser } = chromium;
  const aim = browser.elementPoint.bind(browser);
  vi.spyOn(browser, "elementPoint").mockImplementationOnce(async (pageId, index) => {
    const point = await aim(pageId, index);
    await browser.evaluate(pageId, `amount.value = "94.90"`);
    return point;
  });
  await expect(ask("browser_click", { elementIndex: 1 })).rejects.toThrow('"value":"94.90"');
  expect(await evaluate("did")).toEqual([]);
});

test("what has been sent may be emptied late, and holds up nothing", async () => {
  const { ask, evaluate } = await onForm(`<script>did = []</script><textarea></textarea><button>Send</button>
    <form onsubmit="return false"><input><input><button hidden></button></form><button onclick="did.push('closed')">Close</button>`);
  await ask("browser_snapshot");
  const type = (elementIndex: number, submit: boolean) => ask("browser_type", { elementIndex, text: "Mug", submit });
  const empty = () => evaluate("for (const field of document.querySelectorAll('textarea, input')) field.value = ''");
  const sendings = [
    () => type(0, true),
    () =>
      type(0, false)
        .then(empty)
        .then(() => type(0, true)),
    () => type(0, false).then(() => ask("browser_click", { elementIndex: 1 })),
    () => type(2, false).then(() => type(3, true)),
  ];
  for (const send of sendings) {
    await send();
    await empty();
    await ask("browser_click", { elementIndex: 4 });
  }
  expect(await evaluate("did")).toHaveLength(sendings.length);
});

test.each([
  ["Open", 'now holds "Open"'],
  ["Shipped", '{"value":"Shipped"}'],
])(
  "an order that goes off its list leaves the next one alone, which is drawn into its place and %s",
  async (state, told) => {
    const { ask, evaluate } = await onForm(`<ul>${["17", "18"]
      .map(
        (it) =>
          `<li><b>${it}</b><select><option>Open<option>Shipped</select><input aria-label="Parcel"><button>Mail</button></li>`,
      )
      .join("")}</ul><script>did = []; const [first, second] = document.querySelectorAll("li");
    first.onchange = () => { second.remove(); first.firstChild.textContent = "18"; first.children[1].value = "${state}"; };
    first.onclick = () => did.push("mail")</script>`);
    await ask("browser_snapshot");
    const choice = ask("browser_type", { elementIndex: 0, text: "Shipped" });
    expect(await choice.then(JSON.stringify, String)).toContain(told);
    await expect(ask("browser_type", { elementIndex: 1, text: "1Z999" })).rejects.toThrow("stands beside");
    await expect(ask("browser_click", { elementIndex: 2 })).rejects.toThrow("stands beside");
    expect(await evaluate("did")).toEqual([]);
  },
);

test("boxes and choices that a page draws itself are listed and clicked", async () => {
  const { ask, evaluate } = await onForm(`<style>p { position: relative; width: 99px; height: 20px }
    input { opacity: 0; position: absolute; inset: 0; margin: 0 }</style>
    <p>☐<input type="checkbox"></p><p>Reason<input role="combobox" onclick="offers.hidden = false"></p>
    <section id="offers" hidden><div aria-selected="false" onclick="document.title = 'late'">Late</div></section>
    <style>.tiny { width: 0; height: 0; opacity: 1 }</style><label>☐<input type="checkbox" aria-hidden="true" class="tiny"></label>
    <label>☐ <input id="tiny" type="checkbox" class="tiny">Every <select><option>second Monday</select></label>
    <p onclick="this.firstChild.checked = true"><input id="open" type="checkbox" role="switch" class="tiny"><i>☐</i></p>`);
  for (const elementIndex of [0, 1, 2, 3, 5]) {
    await ask("browser_snapshot");
    await ask("browser_click", { elementIndex });
  }
  const done =
    "[document.querySelector('input').checked, document.title, tiny.checked, document.getElementById('open').checked]";
  expect(await evaluate(done)).toEqual([true, "late", true, true]);
});

test("a box without a size is pressed where the page draws it, and not what else stands in its row", async () => {
  const { ask, evaluate } =
    await onForm(`<div><input type="checkbox" style="width: 0; height: 0"><i onclick="did.push('tick')">☐</i>
    <p style="padding: 30px" onclick="did.push('remove')">Remove</p></div><script>did = []</script>`);
  await ask("browser_snapshot");
  await ask("browser_click", { elementIndex: 0 });
  expect(await evaluate("did")).toEqual(["tick"]);
});

test("a choice that a page draws itself is told by its label and with what is chosen", async () => {
  const { ask } = await onForm(`<i id="rate">Rate</i><div role="combobox" id="all" aria-labelledby="rate all">All</div>
    <button role="combobox" aria-label="Carrier">UPS</button>`);
  const elements = [
    { name: "Rate", value: "All" },
    { name: "Carrier", value: "UPS" },
  ];
  expect(await ask("browser_snapshot")).toMatchObject({ elements });
});

test("a tick without a size is clicked on the little that its label says beside a field, a link or nothing", async () => {
  const { ask, evaluate } = await onForm(`<style>[type=checkbox] { position: absolute; width: 0; height: 0 }</style>
    <label>☐<input type="checkbox"><select style="width: 600px"><option>Every Monday</select></label>
    <label><a>☐ Express</a><input type="checkbox"></label>
    <label>☐<input type="checkbox" style="zoom: 1.5; width: 1px; height: 1px; clip: rect(0 0 0 0)"></label>`);
  const { elements } = Object(await ask("browser_snapshot"));
  for (const { role, index: elementIndex } of elements) {
    if (role === "checkbox") await ask("browser_click", { elementIndex });
  }
  expect(await evaluate("document.querySelectorAll(':checked:not(option)').length")).toBe(3);
});

test("one of the suggestions that a page draws itself can be chosen", async () => {
  const { ask, evaluate } =
    await onForm(`<input aria-label="Brand" oninput="document.body.append(offers)" onblur="offers.remove()"><script>
    const [brand, offers] = [document.querySelector("input"), document.createElement("div")];
    offers.style = "height: 90px; overflow: auto";
    offers.innerHTML = Array.from({ length: 300 }, (_, number) => "<div role=option>Brand " + number + "</div>").join("");
    offers.onmousedown = (event) => event.preventDefault();
    offers.onclick = ({ target }) => { brand.value = target.textContent; brand.blur(); };</script>`);
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "Brand" });
  const { elements } = Object(await ask("browser_snapshot"));
  expect(elements.length).toBeLessThan(100);
  const { index: elementIndex } = elements.find(({ name }: { name: string }) => name === "Brand 9");
  await ask("browser_click", { elementIndex });
  expect(await evaluate("[brand.value, offers.isConnected]")).toEqual(["Brand 9", false]);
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
  // Whoever goes to another tab while a window of its own opens stays there.
  const popup = `void (onclick = () => void open("/label", "", "width=300,height=300"))`;
  await ask("browser_evaluate", { expression: popup }, own);
  await ask("browser_click", { elementIndex: 1 }, own);
  await chromium.browser.activatePage(receipt);
  await pause(500);
  expect(await chromium.browser.evaluate(receipt, "document.visibilityState")).toBe("visible");

  // So do the tabs that it opens, one of which begins where the person is.
  manager.pages.setActivePage({ storeId: "__direct__", pageId: inFront });
  await ask("browser_new_tab", { url: "https://shop.test/new", isBehind: true }, own);
  const like = Object(await ask("browser_new_tab", { isLikeInFront: true, isBehind: true }));
  expect(await ask("browser_get_text", {}, { ...own, ...like })).toContain("/front");
  expect(await ask("browser_switch_tab", { isBehind: true }, own)).toEqual({ pageId: inFront });
  const tabs = Object(await ask("browser_tabs", {}, own));
  expect(tabs.filter(({ active }: { active: boolean }) => active)).toMatchObject([{ pageId: inFront }]);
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

test.each([
  ["a field", `<input id="own" value="€">`, "own.value"],
  ["an editor", `<div id="own" contenteditable style="white-space: pre-wrap">€</div>`, "own.textContent"],
  ["a component's field", component("", `<input value="€">`, `id="own"`), "own.shadowRoot.activeElement.value"],
])("whoever writes in %s goes on there after each of the agent's steps in that page", async (_, own, written) => {
  const { ask, evaluate } = await onForm(
    `<input id="title"><button onclick="did.push('Save')">Save</button>${own}<script>did = []</script>`,
  );
  const { browser } = chromium;
  const [{ pageId }] = Object(await ask("browser_tabs"));
  const press = (kind: string, types: string[], event: object) =>
    withPageSession(browser.connection, pageId, async (sessionId) => {
      for (const type of types) await browser.connection.send(`Input.${kind}`, { ...event, type }, sessionId);
    });
  const write = async (text: string) => {
    for (const key of text) {
      const event = { key, text: key, windowsVirtualKeyCode: key.charCodeAt(0) };
      await press("dispatchKeyEvent", ["keyDown", "keyUp"], event);
    }
  };
  await evaluate(`(own.shadowRoot?.querySelector("input") ?? own).focus()`);
  await evaluate(`getSelection().modify("move", "forward", "lineboundary")`);
  await write("12");
  await ask("browser_snapshot");
  for (const text of ["Lamp", "Desk lamp"]) await ask("browser_type", { elementIndex: 0, text });
  await write("3 ");
  await ask("browser_click", { elementIndex: 1 });
  await write(" 4");
  expect(await evaluate(`[${written}, title.value, did]`)).toEqual(["€123  4", "Desk lamp", ["Save"]]);

  // Nobody is taken from where they have gone themselves.
  await ask("browser_type", { elementIndex: 0, text: "Lamp" });
  const { x, y, width } = Object(await evaluate("title.getBoundingClientRect().toJSON()"));
  const atEnd = { x: x + width - 9, y: y + 9, button: "left", clickCount: 1 };
  await press("dispatchMouseEvent", ["mousePressed", "mouseReleased"], atEnd);
  await write("s");
  expect(await evaluate("title.value")).toBe("Lamps");
});

const buttons = (id: string) =>
  ["Edit", "Edit"].map((name) => `<td><button onclick="did.push('${id}')">${name}</button>`).join("");
const columnInPlace = `<style>table { position: absolute; top: 9px; border-spacing: 0 } td { height: 40px; width: 90px }</style>
  <table style="left: 0"><tr><td id="first">#17<tr><td>#18</table>
  <table style="left: 90px"><tr>${buttons("#17")}<tr>${buttons("#18")}</table>`;
const orders = `<ul><li>#17 <button onclick="did.push('#17')">Ship</button><li>#18 <button onclick="did.push('#18')">Ship</button></ul>`;
const anItem = (name: string) => `<div>${name} <button onclick="did.push('${name}')">Refund</button></div>`;
const items = `<ul><li>#17 ${anItem("Mug")}${anItem("Cup")}</ul>`;

test.each([
  ["whose number stands in a column that stays in place", columnInPlace, "0", "#17", ["#17"]],
  ["whose number has changed there", columnInPlace, "first.textContent = '#16'", undefined, []],
  [
    "of an order that has come since, with the number of another one",
    orders,
    `document.querySelector("ul").append(Object.assign(document.createElement("li"), { innerHTML: "#19 <button onclick=did.push(19)>Ship" }))`,
    "#19",
    [],
  ],
  [
    "of an item that is left of two, drawn anew",
    items,
    `document.querySelector("ul").innerHTML = \`<li>#17 ${anItem("Mug")}\``,
    undefined,
    ["Mug"],
  ],
])("a press finds the button %s, or refuses", async (_, html, change, beside, did) => {
  const { ask, evaluate } = await onForm(`<script>did = []</script>${html}`);
  await ask("browser_snapshot");
  await evaluate(change);
  await ask("browser_click", { elementIndex: 0, beside }).catch(() => {});
  expect(await evaluate("did")).toEqual(did);
});

test("an address opens beside what somebody has typed, and over anything else, and that tab isn't closed", async () => {
  const { ask, evaluate } = await onForm(
    `<input value="as it came"><textarea>as it came</textarea><input type="checkbox">${WORKER}`,
  );
  const navigate = (path: string) =>
    ask("browser_navigate", { url: `https://shop.test/${path}`, sparesTypedText: true });
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "the agent's" });
  await ask("browser_click", { elementIndex: 2 });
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
    return isTrueInAnyFrame(browser.connection, pageId, { inPage: isThere, inFrame: isThere });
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

test("the print preview stays open, and known, as an address opens beside it", async () => {
  const { ask } = await onForm();
  const [{ pageId }] = Object(await ask("browser_tabs"));
  const dialogs = await chromium.browser.dialogs.watch(pageId);
  dialogs.open = { type: "print", message: "", isTold: true };
  const { pageId: beside } = Object(await ask("browser_navigate", { url: "https://shop.test/next" }));
  for (const tool of ["browser_close_tab", "browser_get_page_content"])
    await expect(ask(tool, { pageId })).rejects.toThrow("the print preview is open");
  await chromium.browser.closePage(beside);
  dialogs.open = undefined;
});

test("a dialog ends the call with its text, and the later ones, until an address is opened", async () => {
  const { ask, evaluate, manager } = await onForm(`<button onclick="confirm('Delete all?')">Delete</button>`);
  await ask("browser_snapshot");
  await expect(ask("browser_click", { elementIndex: 0 })).rejects.toThrow('dialog (confirm): "Delete all?"');
  await expect(ask("browser_get_text")).rejects.toThrow("Delete all?");
  await ask("browser_navigate", { url: "https://shop.test/next" });
  await expect.poll(() => ask("browser_get_text")).toContain("/next");

  await evaluate("void (onbeforeunload = (event) => event.preventDefault())");
  await ask("browser_click_by_coordinates", { x: 50, y: 50 });
  const away = { url: "https://shop.test/away" };
  await expect(ask("browser_navigate", away)).rejects.toThrow("Leave site?");
  // The person stays.
  const [{ pageId }] = Object(await ask("browser_tabs"));
  const dialogs = await chromium.browser.dialogs.watch(pageId);
  await dialogs.dismiss();
  // Whoever types in another tab isn't asked.
  const inFront = await openLoadedPage(chromium.browser, "https://shop.test/front");
  manager.pages.setActivePage({ storeId: "__direct__", pageId: inFront });
  await expect(ask("browser_navigate", away, { ...DIRECT, pageId })).rejects.toThrow("Leave site?");
  expect(dialogs.open).toBeUndefined();
  expect(await chromium.browser.evaluate(pageId, "onbeforeunload = null, location.pathname")).toBe("/next");

  // Unless they have come to that page, and leave it, while the address is slow to answer.
  const leave = "onstorage = () => (onbeforeunload = (event) => event.preventDefault(), location.reload())";
  await chromium.browser.evaluate(pageId, `void (${leave})`);
  const asked = new Promise((resolve) => sites.serve("https://shop.test/slow", resolve));
  const slow = ask("browser_navigate", { url: "https://shop.test/slow" }, { ...DIRECT, pageId });
  const refused = expect(slow).rejects.toThrow("Leave site?");
  await asked;
  manager.pages.setActivePage({ storeId: "__direct__", pageId });
  await chromium.browser.evaluate(inFront, "localStorage.setItem('has', 'come')");
  await refused;
  expect(dialogs.open?.type).toBe("beforeunload");
  await chromium.browser.closePage(pageId);
});

test("a message that the page shows after a text is told before the next address opens, and not as something done", async () => {
  const { ask, evaluate } = await onForm(`<title>Prices</title><input>`);
  await ask("browser_snapshot");
  for (const text of ["12", "13"]) {
    await ask("browser_type", { elementIndex: 0, text });
    await evaluate("void setTimeout(alert, 100, 'Not saved')");
    if (text === "13") await pause(300);
    const opened = ask("browser_navigate", { url: "https://shop.test/next" });
    await expect(opened).rejects.toThrow(/nothing can be done here: .*Not saved/);
    const [{ pageId, title }] = Object(await ask("browser_tabs"));
    expect(title).toBe("Prices");
    await (await chromium.browser.dialogs.watch(pageId)).dismiss();
  }
});

test("the agent goes on behind what only tells something, and in a page that isn't to be left unsaved", async () => {
  const { ask, evaluate } = await onForm(
    `<input oninput="onbeforeunload = (event) => event.preventDefault()">
     <button onclick="onbeforeunload = null; alert('Saved'); location = '/next'">Save</button>`,
  );
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "12" });
  await evaluate("void setTimeout(alert, 200, 'Not saved')");
  await pause(400);
  // The agent may not hear of what this tells.
  await expect(evaluate("location.href")).rejects.toThrow("Not saved");
  await expect(ask("browser_click", { elementIndex: 1 })).rejects.toThrow("Not saved");
  await ask("browser_snapshot");
  await expect(ask("browser_navigate", { url: "https://shop.test/away" })).rejects.toThrow(/Leave site.*save what/);
  expect(await ask("browser_snapshot")).toMatchObject({ elements: [{ name: "12" }, { name: "Save" }] });
  await expect(ask("browser_click", { elementIndex: 1 })).rejects.toThrow("Saved");
  expect(await ask("browser_get_text")).toContain("/next");

  const messages = ["Session expired", "Not saved", "Sign in again", "Goodbye"];
  await evaluate(`void setTimeout(() => ${JSON.stringify(messages)}.forEach((text) => alert(text)), 200)`);
  await pause(400);
  for (const message of messages) await expect(ask("browser_snapshot")).rejects.toThrow(message);
  expect(await ask("browser_get_text")).toContain("/next");

  await ask("browser_new_tab", { url: sites.serve("https://shop.test/news", "<script>alert('New prices')</script>") });
  await expect(ask("browser_snapshot")).rejects.toThrow("New prices");
  await ask("browser_close_tab");
});

test("a click that a message comes before is told as such, and isn't made once that is closed", async () => {
  const { ask, evaluate } = await onForm(
    `<input onchange="alert('No price')"> <button onclick="did.push('saved')">Save</button><script>did = []</script>`,
  );
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "12" });
  await expect(ask("browser_click", { elementIndex: 1 })).rejects.toThrow(/No price.*look before you repeat it/);
  await ask("browser_snapshot");
  await pause(300);
  expect(await evaluate("did")).toEqual([]);
  await ask("browser_click", { elementIndex: 1 });
  expect(await evaluate("did")).toEqual(["saved"]);
});

test("a message that comes of a click in a frame is told as such", async () => {
  const { ask } = await onForm(
    `<iframe srcdoc="<body style='height: 99px' onclick='alert(&quot;Paid&quot;)'>Pay"></iframe>`,
  );
  await ask("browser_screenshot");
  await expect(ask("browser_click_by_coordinates", { x: 50, y: 50 })).rejects.toThrow(/Paid.*don't repeat it/);
  await ask("browser_snapshot");
});

test("a tab that waits for a message in one that it has opened tells which that is", async () => {
  await chromium.browser.connection.send("Target.setDiscoverTargets", { discover: true });
  sites.serve("https://shop.test/label", `<title>Label</title><script>setTimeout(alert, 300, "No paper")</script>`);
  const { ask } = await onForm(`<button onclick="window.open('/label')">Label</button>`);
  const [{ pageId }] = Object(await ask("browser_tabs"));
  const own = { ...DIRECT, pageId };
  await ask("browser_snapshot", {}, own);
  await ask("browser_click", { elementIndex: 0 }, own);
  const told = () => ask("browser_get_text", {}, own).catch(String);
  await expect.poll(told, { timeout: 30_000 }).toMatch(/another, "Label", in which .*"No paper"/);
  const tabs: { pageId: string }[] = Object(await ask("browser_tabs"));
  for (const tab of tabs.filter((it) => it.pageId !== pageId)) await ask("browser_close_tab", tab);
  expect(await told()).toBe("Label");
});

test("opening a download succeeds, leaves no tab behind, and leads back to the page that was in front", async () => {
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
  // As the person has who searched there before they went to the chat.
  await evaluate("search.focus(), document.execCommand('insertText', false, 'mug')");
  await ask("browser_snapshot");
  await ask("browser_type", { elementIndex: 0, text: "12.00" });
  await ask("browser_hide_overlay");
  expect(await evaluate("saved")).toBe("");
  await ask("browser_hide_overlay", { isDone: true });
  expect(await evaluate("saved")).toBe("12.00");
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
  const looks = vi.spyOn(chromium.browser, "evaluate");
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
