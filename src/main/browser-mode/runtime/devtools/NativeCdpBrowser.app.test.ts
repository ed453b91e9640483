import { createHash, createPublicKey, verify } from "node:crypto";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from "vitest";
import { isCdpTargetGoneError } from "./connection/CdpError.ts";
import type { NativeCdpBrowser } from "./NativeCdpBrowser.ts";
import type { PausedRequest, RequestHandlers } from "./pages/handling/interceptors.ts";
import { holdPageSessions, withPageSession } from "./targets/sessions.ts";
import { listTargets } from "./targets/targetInfo.ts";
import {
  type HeadlessBrowser,
  launchHeadlessBrowser,
  openLoadedPage,
  SHELL_WEB_ORIGIN,
} from "./testing/headlessBrowser.fixture.ts";
import { type LocalSites, serveLocalSites } from "./testing/localSites.fixture.ts";

let sites: LocalSites;
let chromium: HeadlessBrowser;
let browser: NativeCdpBrowser;

beforeAll(async () => {
  sites = await serveLocalSites();
  chromium = await launchHeadlessBrowser(sites.flags);
  browser = chromium.browser;
});

afterAll(async () => {
  await chromium?.stop();
  sites?.close();
});

async function open(html: string, url = "https://shop.test/"): Promise<string> {
  const pageId = await openLoadedPage(browser, sites.serve(url, `<!doctype html>${html}`));
  // Some tests close their page themselves.
  onTestFinished(() => browser.closePage(pageId));
  return pageId;
}

const textOf = (pageId: string) => browser.getText(pageId, 1000);
const answerWith = (text: string) => ({
  status: 200,
  headers: { "content-type": "text/html; charset=utf-8" },
  body: Buffer.from(text),
});

async function expectNoSessionOn(targetId: string) {
  expect(await listTargets(browser.connection)).toContainEqual(expect.objectContaining({ targetId, attached: false }));
}

describe("working a page", () => {
  test("lists, opens, clicks, types, submits and reads", async () => {
    const pageId = await open(`<title>Orders</title>
      <button onclick="this.textContent = event.isTrusted ? 'Shipped' : 'Faked'">Ship</button>
      <form action="/search"><input name="q" placeholder="Search" value="old"></form>`);
    const pages = await browser.listPages(pageId);
    expect(pages.filter(({ active }) => active)).toMatchObject([
      { pageId, url: "https://shop.test/", title: "Orders" },
    ]);
    expect((await browser.listPages()).filter(({ active }) => active)).toMatchObject([{ index: 0 }]);
    expect((await browser.listPages("no such page")).some(({ active }) => active)).toBe(false);

    expect(await browser.snapshot(pageId)).toMatchObject({
      url: "https://shop.test/",
      title: "Orders",
      elements: [
        { index: 0, role: "button", name: "Ship" },
        { index: 1, role: "textbox", name: "Search" },
      ],
    });
    await browser.click(pageId, 0);
    expect(await browser.getText(pageId, 5)).toBe("Shipp");
    await browser.setPageIdentity(pageId);
    expect(await browser.evaluate(pageId, "document.documentElement.dataset.kvPageId")).toBe(pageId);
    await browser.type(pageId, 1, "保温杯", true);
    await expect.poll(() => textOf(pageId)).toBe(`served ${new URL("https://shop.test/search?q=保温杯")}`);
    await expectNoSessionOn(pageId);
  });

  test("takes a picture of the view or of the whole page, also behind another tab", async () => {
    const pageId = await open(`<body style="margin: 0; height: 3000px; background: teal">`);
    const measure = (data: string) =>
      browser.evaluate(
        pageId,
        `fetch("data:image/jpeg;base64,${data}").then((r) => r.blob()).then(createImageBitmap).then((image) => {
          const canvas = new OffscreenCanvas(1, 1).getContext("2d");
          canvas.drawImage(image, 0, 0);
          return { height: image.height === innerHeight ? "view" : image.height, green: canvas.getImageData(0, 0, 1, 1).data[1] };
        })`,
      );
    const green = expect.closeTo(128, -1);
    expect(await measure(await browser.screenshot(pageId))).toEqual({ height: "view", green });
    expect(await measure(await browser.screenshot(pageId, true))).toEqual({ height: 3000, green });
    await open("In front", "https://shop.test/front");
    expect(await measure(await browser.screenshot(pageId))).toMatchObject({ green });
    await browser.activatePage(pageId);
    await expect.poll(() => browser.evaluate(pageId, "document.visibilityState")).toBe("visible");
  });

  test("a picture has the page's own pixels on a screen that shows them larger", async () => {
    const fine = await launchHeadlessBrowser([...sites.flags, "--force-device-scale-factor=1.5"]);
    onTestFinished(fine.stop);
    const pageId = await openLoadedPage(fine.browser, sites.serve("https://shop.test/", "<!doctype html>"));
    const sizeOf = (data: string) =>
      `fetch("data:image/jpeg;base64,${data}").then((r) => r.blob()).then(createImageBitmap).then(({ height }) => height - innerHeight)`;
    for (const fullPage of [false, true]) {
      expect(await fine.browser.evaluate(pageId, sizeOf(await fine.browser.screenshot(pageId, fullPage)))).toBe(0);
    }
  });

  test("a snapshot names what is on the screen, and never a password", async () => {
    const icon = (name: string, text: string) =>
      `<button><i role="img" aria-label="${name}" class="anticon anticon-${name}"></i>${text}</button>`;
    const pageId = await open(`<span id="label"> Labelled </span>
      <a href="/" aria-label="Home">x</a><a href="#" aria-label="Refund">x</a><a href="" aria-label="Ship">x</a>
      <div role="tab" aria-labelledby="label">x</div>
      <select aria-label="Size"><option>One</select><input value="typed"><input type="password" value="secret">
      <label><input type="checkbox" checked> Gift wrap</label><div contenteditable aria-label="Notes"><p>Old</p></div>
      <div contenteditable aria-label="Details"><p><b>Oak</b></div>
      <input type="reset" value="Clear"><input type="image" alt="Go"><input type="file" aria-label="Photo">
      <button>${"n".repeat(200)}</button>${icon("plus", " Add")}${icon("like", " 12")}
      <input type="hidden"><button hidden>x</button><button style="opacity: 0">x</button>
      <button style="visibility: hidden">x</button><button style="position: absolute; top: 5000px">x</button>`);
    const { elements, screensBelow } = await browser.snapshot(pageId);
    expect(screensBelow).toBeGreaterThan(1);
    expect(elements.map(({ index, x, y, row, role, name, ...state }) => [role, name, state])).toEqual([
      ["link", "Home", {}],
      ["button", "Refund", {}],
      ["button", "Ship", {}],
      ["tab", "Labelled", {}],
      ["combobox", "Size", { value: "One" }],
      ["textbox", "typed", {}],
      ["textbox", "", { state: "filled in" }],
      ["checkbox", "Gift wrap", { state: "checked" }],
      ["textbox", "Notes", { value: "Old" }],
      ["textbox", "Details", { value: "Oak", state: "what you change loses its pictures and formatting" }],
      ["button", "Clear", {}],
      ["button", "Go", {}],
      ["button", "Photo", { state: "only the user can choose a file" }],
      ["button", "n".repeat(120), {}],
      ["button", "Add", {}],
      ["button", "like 12", {}],
    ]);
  });

  test("a snapshot has the whole text of a field, since typing replaces all of it", async () => {
    const text = `${"Hand-made oak lamp. ".repeat(20)}Not for bathrooms.`;
    const pageId = await open(
      `<textarea>${text}</textarea><input value="${text}"><textarea>${"x".repeat(25_000)}</textarea>`,
    );
    const values = (await browser.snapshot(pageId)).elements.map(({ value }) => value);
    expect(values).toEqual([text, text, expect.stringMatching(/^x{19164}… \[5836 more characters\]$/)]);
  });

  test.each([
    ["a page that is wider than the window", "", "", ["Order 7", "Ship"]],
    ["a low panel that scrolls", "", "position: relative; overflow: auto", ["Order 7", "Ship"]],
    ["a dialog that scrolls", "", "position: fixed; inset: 0; overflow: auto", ["Order 7", "Ship"]],
    ["a drawer beside the page", "", "position: fixed; inset: 0", ["Order 7"]],
    ["a page that cuts off what lies beside it", "overflow-x: hidden", "", ["Order 7"]],
  ])("a snapshot has what can be reached to the side: %s", async (_, body, box, names) => {
    const pageId = await open(`<!doctype html><body style="${body}">
      <div style="${box}"><a href="#" style="position: absolute; left: -999px">Menu</a>
      <div style="width: 4000px"><a href="#">Order 7</a><button style="float: right">Ship</button></div></div>`);
    const namesNow = async () => (await browser.snapshot(pageId)).elements.map(({ name }) => name);
    expect(await namesNow()).toEqual(names);
    expect((await browser.snapshot(pageId)).text).toContain(
      names.map((name, index) => `@[${index} ${name}]`).join(" "),
    );
    await browser.scroll(pageId, 0, 0, names.length - 1);
    expect(await namesNow()).toEqual(names);
  });

  test("a snapshot tells a form's fields, and the one button that Enter would press", async () => {
    const pageId = await open(`<form><input aria-label="Other"></form><button>Outside</button><form id="search">
      <button hidden>Enter</button><input aria-label="Words"><button type="button">Clear</button><input type="submit" value="Find"><button>Delete all</button></form>
      <button form="search">Far</button>`);
    const told = async () =>
      (await browser.snapshot(pageId)).elements
        .map(({ name, form, submits }) => [name, form, submits].join())
        .join(" ");
    expect(await told()).toBe("Other,0, Outside,, Words,Find, Clear,, Find,,Find Delete all,, Far,,");
    const list = `<p role="option">Mugs</p><p role="menuitemcheckbox">Cups</p>`;
    const drawn = `<button type="button" role="switch" aria-checked="true">On</button>`;
    const opener = (role: string) =>
      `<input role="${role}" aria-haspopup="listbox" aria-expanded="true" aria-label="Category">`;
    const inComponent = `<x-part><template shadowrootmode="open">${opener("combobox")}</template></x-part>`;
    for (const field of [opener("combobox"), opener("button"), inComponent]) {
      await browser.evaluate(pageId, `document.body.setHTMLUnsafe('<form>${field}${drawn}</form>${list}')`);
      expect(await told()).toBe("Category,0, On,0, Mugs,0, Cups,0,");
    }
  });

  test("a snapshot marks 300 elements at most and clears the marks of the one before", async () => {
    const pageId = await open(`<p data-bm-idx="7"></p>${"<button>.</button>".repeat(400)}`);
    expect((await browser.snapshot(pageId)).elements).toHaveLength(300);
    const marked = `[...document.querySelectorAll("[data-bm-idx]")].map((element) => element.localName)`;
    expect(await browser.evaluate(pageId, marked)).toEqual(Array(300).fill("button"));
  });

  test("clicks count up", async () => {
    const pageId = await open(`<button>x</button>
      <script>var seen = []; onmousedown = onmouseup = ondblclick = (e) => void seen.push(e.type + e.detail + ":" + e.button)</script>`);
    await browser.snapshot(pageId);
    await browser.click(pageId, 0, "left", 2);
    await browser.click(pageId, 0, "middle");
    expect(await browser.evaluate(pageId, "seen.join(' ')")).toBe(
      "mousedown1:0 mouseup1:0 mousedown2:0 mouseup2:0 dblclick2:0 mousedown1:1 mouseup1:1",
    );
  });

  test("typing replaces the text of every kind of field, and refuses what takes none", async () => {
    const pageId = await open(`<textarea>old</textarea><div role="combobox" contenteditable>old</div>
      <input readonly onfocus="this.readOnly = false" value="old">
      <button>old</button><input type="checkbox" value="old"><input disabled value="old"><input readonly value="old">`);
    await browser.snapshot(pageId);
    const text = `"'); \${x} </script>`;
    for (const index of [0, 1, 2]) await browser.type(pageId, index, text);
    for (const index of [3, 4, 5, 6]) {
      await expect(browser.type(pageId, index, "stray")).rejects.toMatchObject({
        code: "EVALUATE_FAILED",
        message: `Error: elementIndex ${index} is not editable`,
      });
    }
    const contents = `[...document.querySelectorAll("[data-bm-idx]")].map((e) => e.value || e.textContent)`;
    expect(await browser.evaluate(pageId, contents)).toEqual([text, text, text, "old", "old", "old", "old"]);
    await expect(browser.click(pageId, 99)).rejects.toThrow(/elementIndex 99 not found$/);
    await browser.evaluate(pageId, `document.querySelector("button").hidden = true`);
    await expect(browser.click(pageId, 3)).rejects.toThrow(/elementIndex 3 is not visible$/);
    await expectNoSessionOn(pageId);
  });

  test("typing replaces all paragraphs of an editor that keeps its text itself, and no page that is editable as a whole", async () => {
    const pageId = await open(`<div contenteditable><p>old</p><p contenteditable>text</p></div><script>
      const editor = document.querySelector("div");
      let [text, isTyped] = [editor.innerHTML, false];
      editor.onbeforeinput = () => (isTyped = true);
      new MutationObserver(() => {
        if (isTyped) text = editor.innerHTML;
        else if (editor.innerHTML !== text) editor.innerHTML = text;
        isTyped = false;
      }).observe(editor, { childList: true, subtree: true, characterData: true })</script>`);
    expect((await browser.snapshot(pageId)).elements).toHaveLength(1);
    await browser.type(pageId, 0, "new\ntext");
    expect(await browser.evaluate(pageId, "editor.innerText.split(/\\n+/)")).toEqual(["new", "text"]);
    await browser.evaluate(pageId, "document.body.contentEditable = true");
    expect((await browser.snapshot(pageId)).elements).toEqual([]);
  });

  test("what is read of an editor can be typed back with more, and brings no empty paragraphs in", async () => {
    const pageId = await open(
      "<div contenteditable><p>One</p> <p>Two<br>three</p><p><br></p><ul><li>four</li></ul></div>",
    );
    for (const lines of ["One\nTwo\nthree\n\nfour", "One\nTwo\nthree\n\nfour!", "One\nTwo\nthree\n\nfour!!"]) {
      const [editor] = (await browser.snapshot(pageId)).elements;
      expect(editor?.name).toBe(lines);
      await browser.type(pageId, 0, `${lines}!`);
    }
  });

  test.each(["hidden", "inert"])("text for a field that became %s never goes into another", async (attribute) => {
    const pageId = await open(`<input><input type="password" value="old">`);
    await browser.snapshot(pageId);
    await browser.type(pageId, 0, "seller");
    await browser.evaluate(pageId, `document.querySelector("[type=password]").${attribute} = true`);
    await expect(browser.type(pageId, 1, "secret")).rejects.toThrow(/elementIndex 1 is not editable$/);
    const values = `[...document.querySelectorAll("input")].map(({ value }) => value)`;
    expect(await browser.evaluate(pageId, values)).toEqual(["seller", "old"]);
  });

  test("scrolls by a screen, by a distance or to an element", async () => {
    const pageId = await open(`<html style="scroll-behavior: smooth">
      <body style="height: 5000px"><button style="position: absolute; top: 2000px">Far</button>`);
    await browser.scrollByScreen(pageId, 1);
    expect(await browser.evaluate(pageId, "scrollY > innerHeight / 2 && scrollY < innerHeight")).toBe(true);
    await browser.scrollByScreen(pageId, -1);
    await browser.scroll(pageId, 0, 1900);
    expect((await browser.snapshot(pageId)).elements).toMatchObject([{ name: "Far" }]);
    await browser.scroll(pageId, 0, 300, 99);
    expect(await browser.evaluate(pageId, "scrollY")).toBe(1900);
    await browser.scroll(pageId, 0, 300, 0);
    const middle = Number(await browser.evaluate(pageId, "innerHeight / 2"));
    expect((await browser.elementPoint(pageId, 0)).y).toBeCloseTo(middle, -1);
  });

  test.each([
    ["a page that stands still around its list", "height: 100vh; overflow: hidden", "height: 100vh; overflow: auto"],
    ["a dialog over a long page", "height: 5000px", "position: fixed; inset: 10%; overflow: auto"],
    ["a form with a long text in it", "height: 5000px", "height: 90vh; overflow: auto", "scrollY"],
    [
      "a page that a small dialog holds still",
      "height: 5000px; overflow: hidden",
      "position: fixed; inset: 40%",
      "scrollY",
    ],
  ])("a screen further in %s", async (_, body, box, moved = "document.querySelector('div').scrollTop") => {
    const pageId = await open(`<!doctype html><body style="margin: 0; ${body}">
      <div style="${box}"><button style="position: relative; top: 2000px">Far</button></div>`);
    expect((await browser.snapshot(pageId)).screensBelow).toBeGreaterThan(1);
    expect(await browser.scrollByScreen(pageId, 1)).toBe(true);
    expect(await browser.evaluate(pageId, moved)).toBeGreaterThan(100);
    expect([await browser.scrollByScreen(pageId, -1), await browser.scrollByScreen(pageId, -1)]).toEqual([true, false]);
  });

  test.each([
    ["the list that has the focus, and not in the page under it", `role="listbox"`, "height: 99px", "height: 2000px"],
    ["the page under a calendar", "", "height: 100vh", ""],
  ])("a screen further in %s", async (_, role, box, page) => {
    const pageId = await open(`<!doctype html><body style="margin: 0; ${page}">
      <div ${role} tabindex="0" style="${box}; overflow: auto"><p style="height: 5000px"></div>
      <p style="position: fixed; inset: 40%">17</p><script>document.querySelector("div").focus()</script>`);
    await browser.scrollByScreen(pageId, 1);
    expect(await browser.evaluate(pageId, "document.querySelector('div').scrollTop")).toBeGreaterThan(50);
  });

  test.each([
    ["can be reached, as it scrolls that by the wheel", "scroll", false, ["Ship"]],
    ["is closed, where the wheel moves it in another way, as in a carousel", "click", false, []],
    ["is closed, whoever listens to the wheel", "scroll", true, []],
  ])("what a table cuts off %s", async (_, other, passive, names) => {
    const pageId = await open(`<!doctype html><body style="margin: 0"><div style="height: 90vh; overflow: hidden">
      <div style="overflow: hidden; height: 9000px"><p style="width: 3000px; text-align: right"><button>Ship</button></div></div>
      <script>const box = document.querySelector("div"); box.addEventListener("${other}", () => {});
      box.addEventListener("wheel", () => {}, { passive: ${passive} })</script>`);
    const { elements, screensBelow = 0 } = await browser.snapshot(pageId);
    expect(elements.map(({ name }) => name)).toEqual(names);
    const isOpen = names.length > 0;
    expect([screensBelow > 1, await browser.scrollByScreen(pageId, 1)]).toEqual([isOpen, isOpen]);
  });

  test("a table that has left a page stays in no memory, though the page's session goes on", async () => {
    const pageId =
      await open(`<!doctype html><div style="height: 90vh; overflow: hidden"><p style="height: 9000px"></div>
      <script>globalThis.table = new WeakRef(document.querySelector("div"))</script>`);
    onTestFinished(holdPageSessions(browser.connection, pageId));
    await browser.snapshot(pageId);
    await browser.evaluate(pageId, "document.querySelector('div').remove()");
    await browser.snapshot(pageId);
    await withPageSession(browser.connection, pageId, (sessionId) =>
      browser.connection.send("HeapProfiler.collectGarbage", {}, sessionId),
    );
    expect(await browser.evaluate(pageId, "table.deref() === undefined")).toBe(true);
  });

  test("a screen further in a page whose frame is a component", async () => {
    const pageId = await open(`<!doctype html><body style="margin: 0"><x-frame><template shadowrootmode="open">
      <main style="height: 100vh; overflow: auto"><slot></slot></main></template><p style="height: 5000px"></x-frame>`);
    expect((await browser.snapshot(pageId)).screensBelow).toBeGreaterThan(1);
    expect(await browser.scrollByScreen(pageId, 1)).toBe(true);
  });

  test("a chat that stands at its end can only be scrolled back", async () => {
    const pageId = await open(`<!doctype html><body style="margin: 0">
      <div style="display: flex; flex-direction: column-reverse; height: 100vh; overflow: auto"><p style="flex: 0 0 5000px">`);
    const { screensBelow } = await browser.snapshot(pageId);
    const moved = [await browser.scrollByScreen(pageId, 1), await browser.scrollByScreen(pageId, -1)];
    expect([screensBelow, ...moved]).toEqual([undefined, false, true]);
  });

  test("a script gives its value, its description or its error", async () => {
    const pageId = await open("");
    const results = {
      "Promise.resolve({ a: [1] })": { a: [1] },
      "void 0": undefined,
      null: null,
      NaN: "NaN",
      "2n": "2n",
    };
    for (const [script, value] of Object.entries(results))
      expect(await browser.evaluate(pageId, script)).toEqual(value);
    await expect(browser.evaluate(pageId, "Promise.reject(new TypeError('no stock'))")).rejects.toMatchObject({
      code: "EVALUATE_FAILED",
      message: expect.stringContaining("TypeError: no stock"),
    });
    expect(await browser.evaluate(pageId, "window.ran = true", () => false)).toBe(false);
    expect(await browser.evaluate(pageId, "window.ran")).toBeUndefined();
  });

  test("cookies are set, read and cleared, those of the session too", async () => {
    const pageId = await open(`<script>document.cookie = "part=3; Secure; SameSite=None; Partitioned"</script>`);
    await browser.setCookies([
      { name: "session", value: "1", domain: "shop.test", path: "/" },
      { name: "kept", value: "2", domain: ".shop.test", path: "/", expires: Date.now() / 1000 + 3600 },
    ]);
    await expect
      .poll(async () => (await browser.getCookies()).map(({ name }) => name).sort())
      .toEqual(["kept", "part", "session"]);
    await browser.clearCookies();
    expect(await browser.getCookies()).toEqual([]);
    await expect.poll(() => browser.evaluate(pageId, "document.cookie")).toBe("");
  });

  test("a download is reported with the pages that led to it, and lands in the profile's folder", async () => {
    const url = sites.serve("https://shop.test/orders.csv", (_request, response) =>
      response.setHeader("content-disposition", "attachment").end("order,price"),
    );
    const pageId = await open(
      `<a href="${url}" download="orders.csv">Export</a><a href="${url}" target="_blank">In a new tab</a>`,
    );
    const observer = { onBegin: vi.fn(), onProgress: vi.fn() };
    onTestFinished(await browser.installDownloadObserver(observer));
    const monitor = browser.createNativeRuntimeMonitor();
    onTestFinished(() => monitor.stop());
    await monitor.start();
    await browser.evaluate(pageId, `document.querySelector("a").click()`);
    await expect.poll(() => observer.onProgress.mock.lastCall).toMatchObject([{ state: "completed" }]);
    const begun = { guid: expect.any(String), url, suggestedFilename: "orders.csv" };
    expect(observer.onBegin.mock.calls).toEqual([[{ ...begun, origins: [pageId] }]]);
    expect(readFileSync(join(chromium.downloadFolder, "orders.csv"), "utf8")).toBe("order,price");
    await browser.evaluate(pageId, `document.querySelector("[target]").click()`);
    await expect.poll(() => observer.onBegin.mock.lastCall?.[0].origins).toEqual([expect.any(String), pageId]);
  });
});

describe("pages that misbehave", () => {
  const failureOf = (work: Promise<unknown>) => work.then(() => "no failure").catch((error) => error);

  async function startEndlessScript(pageId: string) {
    const failure = failureOf(browser.evaluate(pageId, "window.waiting = true; new Promise((r) => (window.keep = r))"));
    await expect.poll(() => browser.evaluate(pageId, "window.waiting")).toBe(true);
    return { failure };
  }

  test("a slow page gets longer than an ordinary command, and a refused one tells why", async () => {
    const pageId = await open("");
    await browser.navigate(
      pageId,
      sites.serve("https://shop.test/slow", (_, response) => void setTimeout(() => response.end("Late"), 5200)),
    );
    await expect.poll(() => textOf(pageId)).toBe("Late");
    await expect(browser.navigate(pageId, "https://nowhere.invalid/")).rejects.toMatchObject({
      code: "NAVIGATE_FAILED",
      message: "net::ERR_NAME_NOT_RESOLVED",
    });
  });

  test("a look at a document of which nothing has come yet waits for it", async () => {
    const url = sites.serve("https://shop.test/late", (_, response) => {
      response.flushHeaders();
      setTimeout(() => response.end("<button>Go</button>"), 500);
    });
    const pageId = await open("");
    await browser.navigate(pageId, url);
    expect((await browser.snapshot(pageId)).elements).toMatchObject([{ name: "Go" }]);
    await browser.navigate(pageId, url);
    expect(await textOf(pageId)).toBe("Go");
  });

  test("a page that closes in mid-command fails it at once, as do later commands", async () => {
    const pageId = await open("");
    const { failure } = await startEndlessScript(pageId);
    await browser.closePage(pageId);
    expect(await failure).toSatisfy(isCdpTargetGoneError);
    await expect.poll(() => failureOf(textOf(pageId))).toSatisfy(isCdpTargetGoneError);
  });

  test("a page closes also while its next document arrives", async () => {
    const late = sites.serve("https://shop.test/unanswered", () => {});
    for (const url of ["https://shop.test/a", "https://other.test/b", "https://shop.test/c", late]) {
      const pageId = await browser.createPage();
      const arrival = browser.navigate(pageId, url).catch(() => {});
      if (url !== late) await arrival;
      await browser.closePage(pageId);
      expect((await browser.listPages()).map((page) => page.pageId)).not.toContain(pageId);
    }
  });

  test("a page that navigates away in mid-command fails it at once", async () => {
    const pageId = await open("");
    const { failure } = await startEndlessScript(pageId);
    await browser.navigate(pageId, "https://other.test/");
    expect(await failure).toSatisfy(isCdpTargetGoneError);
  });

  test("a page that crashes in mid-command fails it at once, and a navigation brings it back", async () => {
    const pageId = await open("", "https://fragile.test/");
    const { failure } = await startEndlessScript(pageId);
    await failureOf(browser.navigate(pageId, "chrome://kill"));
    expect(await failure).toMatchObject({ code: "CDP_TARGET_CLOSED", message: expect.stringContaining("crashed") });
    await browser.navigate(pageId, sites.serve("https://fragile.test/again", "<!doctype html>Back"));
    await expect.poll(() => textOf(pageId)).toBe("Back");
  });

  test("a navigation that hangs gives way to the next one", async () => {
    const pageId = await open("");
    const neverAnswer = vi.fn();
    const hanging = failureOf(browser.navigate(pageId, sites.serve("https://other.test/hangs", neverAnswer)));
    await expect.poll(() => neverAnswer).toHaveBeenCalled();
    await browser.navigate(pageId, sites.serve("https://shop.test/next", "<!doctype html>Next"));
    await expect.poll(() => textOf(pageId)).toBe("Next");
    expect(await hanging).toMatchObject({ code: "NAVIGATE_FAILED" });
  });

  test("a dialog makes its page's commands time out and holds up no other page", async () => {
    const otherId = await open("Other", "https://other.test/");
    const pageId = await open("Asking");
    const { connection } = browser;
    await withPageSession(connection, pageId, async (sessionId) => {
      const opened = new Promise((resolve) =>
        onTestFinished(connection.onEvent("Page.javascriptDialogOpening", resolve)),
      );
      const asking = connection.send("Runtime.evaluate", { expression: "confirm('Sure?')" }, sessionId, {
        timeoutMs: 200,
      });
      await expect(asking).rejects.toMatchObject({ code: "CDP_COMMAND_TIMEOUT" });
      await opened;
      expect(await textOf(otherId)).toBe("Other");
      await connection.send("Page.handleJavaScriptDialog", { accept: true }, sessionId);
    });
    expect(await textOf(pageId)).toBe("Asking");
  });

  test("when the browser is killed, everything that waits fails at once with the reason", async () => {
    const doomed = await launchHeadlessBrowser(sites.flags);
    onTestFinished(doomed.stop);
    const onDisconnected = vi.fn();
    doomed.browser.onDisconnected(onDisconnected);
    const pageId = await doomed.browser.createPage();
    const sessionId = (
      await doomed.browser.connection.send("Target.attachToTarget", { targetId: pageId, flatten: true })
    ).sessionId;
    const endless = { expression: "new Promise((r) => (window.all ??= []).push(r))", awaitPromise: true };
    const waiting: Promise<unknown>[] = Array.from({ length: 1000 }, () =>
      failureOf(doomed.browser.connection.send("Runtime.evaluate", endless, String(sessionId), { timeoutMs: 600_000 })),
    );
    await expect.poll(() => doomed.browser.evaluate(pageId, "all.length")).toBe(1000);
    const loadingId = await doomed.browser.createPage();
    await new Promise((arrived) => {
      waiting.push(failureOf(doomed.browser.navigate(loadingId, sites.serve("https://shop.test/never", arrived))));
    });

    doomed.kill();
    const closed = expect.objectContaining({ code: "CDP_CONNECTION_CLOSED" });
    expect(await Promise.all(waiting)).toEqual(Array(1001).fill(closed));
    expect(await failureOf(doomed.browser.listPages())).toEqual(closed);
    expect(doomed.browser.isDisconnected()).toBe(true);
    expect(onDisconnected).toHaveBeenCalledOnce();
  });
});

describe("interception", () => {
  async function openIntercepted(handlers: RequestHandlers) {
    const { browser, stop } = await launchHeadlessBrowser(sites.flags);
    onTestFinished(stop);
    await browser.interceptRequests(handlers);
    return browser;
  }

  test("the shell's API calls are answered by the handler; everything else goes on unchanged", async () => {
    const asked: PausedRequest[] = [];
    const browser = await openIntercepted({
      onShellApiCall(request) {
        asked.push(request);
        if (request.url.endsWith("throws")) throw new Error("The local server is down");
        if (request.url.endsWith("unfit")) return { ...answerWith(""), status: -1 };
        return request.url.endsWith("declined") ? undefined : answerWith("已拦截");
      },
      onNavigation: () => undefined,
    });
    const pageId = await openLoadedPage(browser, `${SHELL_WEB_ORIGIN}/security-check`);
    const post = (path: string) =>
      browser.evaluate(
        pageId,
        `fetch("${path}", { method: "POST", body: "{}", headers: { "x-a": "b" } }).then((r) => r.text())`,
      );

    const selfCheck = "/v1/browser-envs/7/self-check";
    const answered = [
      "/api/browser-runtime/context?storeId=1",
      "/api/close-store",
      `${selfCheck}/start`,
      "/v1/browser-envs/7/fingerprint-baseline",
    ];
    const letGo = [`${selfCheck}/throws`, `${selfCheck}/unfit`, `${selfCheck}/declined`];
    const neverAsked = ["/api/browser-runtime/contextual", "/v1/browser-envs/7/8/self-check/start", "/api/other"];
    for (const path of answered) expect(await post(path)).toBe("已拦截");
    for (const path of [...letGo, ...neverAsked]) expect(await post(path)).toBe(`served ${SHELL_WEB_ORIGIN}${path}`);
    expect(asked).toMatchObject(
      [...answered, ...letGo].map((path) => ({
        url: SHELL_WEB_ORIGIN + path,
        method: "POST",
        postData: "{}",
        headers: { "x-a": "b" },
      })),
    );
  });

  test("navigations are policed across sites, redirects and new tabs, frames are not", async () => {
    const blockPage = `${SHELL_WEB_ORIGIN}/block`;
    const asked: string[] = [];
    const browser = await openIntercepted({
      onShellApiCall: () => answerWith("by the API"),
      onNavigation({ url }) {
        asked.push(url);
        if (url === blockPage)
          return answerWith(
            `<script>fetch("/api/close-store").then((r) => r.text()).then((t) => document.write("Blocked " + t))</script>`,
          );
        if (url.includes("forbidden")) return { status: 302, headers: { location: blockPage }, body: Buffer.alloc(0) };
        return undefined;
      },
    });
    const pageId = await browser.createPage();
    const textOf = (id: string) => browser.getText(id, 1000);

    const frame = sites.serve("https://forbidden.test/frame", `<script>parent.postMessage("Frame ran", "*")</script>`);
    const framing = sites.serve(
      "https://other.test/framing",
      `<script>onmessage = (e) => document.body.append(e.data)</script><iframe src="${frame}"></iframe>`,
    );
    await browser.navigate(pageId, framing);
    await expect.poll(() => textOf(pageId)).toMatch(/Frame ran$/);
    expect((await browser.listPages()).map(({ url }) => url)).not.toContain(frame);

    await browser.navigate(pageId, "https://forbidden.test/");
    await expect.poll(() => textOf(pageId)).toBe("Blocked by the API");
    expect(asked).toEqual([framing, "https://forbidden.test/", blockPage]);

    // Whoever holds Control has the browser open the tab, which then waits for nobody.
    const onRequest = vi.fn((_request, response) => void response.end());
    const link = sites.serve("https://forbidden.test/link", onRequest);
    await browser.navigate(
      pageId,
      sites.serve("https://shop.test/links", `<a href="${link}" target="_blank">Link</a>`),
    );
    await expect.poll(() => textOf(pageId)).toBe("Link");
    for (const click of ["click()", `dispatchEvent(new MouseEvent("click", { ctrlKey: true }))`]) {
      await browser.evaluate(pageId, `void document.querySelector("a").${click}`);
      const last = async () => textOf(String((await browser.listPages()).at(-1)?.pageId));
      await expect.poll(last).toBe("Blocked by the API");
      await browser.closePage(String((await browser.listPages()).at(-1)?.pageId));
    }
    expect(onRequest).not.toHaveBeenCalled();
  });
});

test("a passkey made on one https page signs in on another", async () => {
  const firstId = await open("", "https://login.test/register");
  const first = await browser.attachManagedVirtualAuthenticator(firstId);
  const id = await browser.evaluate(
    firstId,
    `navigator.credentials.create({ publicKey: {
      challenge: new Uint8Array(16), rp: { name: "Shop" }, pubKeyCredParams: [{ type: "public-key", alg: -7 }],
      user: { id: new Uint8Array(1), name: "seller", displayName: "Seller" },
    } }).then(({ id }) => id)`,
  );
  const privateKey = String((await first.getCredentials())[0]?.privateKey);
  const toldFirst = vi.fn();
  first.onCredentialAsserted(toldFirst);

  const secondId = await open("", "https://login.test/sign-in");
  const second = await browser.attachManagedVirtualAuthenticator(secondId);
  const toldSecond = vi.fn();
  second.onCredentialAsserted(toldSecond);
  await second.addCredential({ credentialId: String(id), rpId: "login.test", privateKey });
  // Whatever else happens on the page, the passkey stays, and sessions don't pile up.
  const onAttached = vi.fn();
  onTestFinished(browser.connection.onEvent("Target.attachedToTarget", onAttached));
  await browser.navigate(secondId, "https://other.test/");
  await browser.navigate(secondId, "https://login.test/sign-in");
  await browser.snapshot(secondId);
  expect(onAttached).toHaveBeenCalledOnce();
  await expect(browser.attachManagedVirtualAuthenticator(secondId)).rejects.toThrow(/one internal authenticator/);
  await second.waitForPageReady();
  await second.waitForAssertionAvailability();
  const { authenticatorData, clientDataJSON, signature } = Object(
    await browser.evaluate(
      secondId,
      `navigator.credentials.get({ publicKey: PublicKeyCredential.parseRequestOptionsFromJSON({
        challenge: "AAAA", userVerification: "required", allowCredentials: [{ type: "public-key", id: "${id}" }],
      }) }).then((credential) => credential.toJSON().response)`,
    ),
  );

  const bytes = (text: string) => Buffer.from(text, "base64url");
  const signed = Buffer.concat([bytes(authenticatorData), createHash("sha256").update(bytes(clientDataJSON)).digest()]);
  const publicKey = createPublicKey(`-----BEGIN PRIVATE KEY-----\n${privateKey}\n-----END PRIVATE KEY-----`);
  expect(verify("sha256", signed, publicKey, bytes(signature))).toBe(true);
  const credentialId = bytes(String(id)).toString("base64");
  await expect.poll(() => toldSecond.mock.calls).toEqual([[{ credentialId, rpId: "login.test", signCount: 1 }]]);
  expect(toldFirst).not.toHaveBeenCalled();

  await second.close();
  await second.close();
  await expectNoSessionOn(secondId);
  await browser.closePage(firstId);
  await first.close();
});
