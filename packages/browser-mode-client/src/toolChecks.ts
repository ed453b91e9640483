/*
 * Tries the browser tools one after another against the trial shop, and throws where a tool's
 * effect can't be seen. The checks share one running browser, so opening the runtime has to come
 * first and closing it last. In between, a check typically opens a page, uses its tool, and then
 * looks at the page, the tabs or the answer for proof.
 */
import assert from "node:assert/strict";
import { type BrowserToolName, BROWSER_TOOLS as TOOLS } from "@korvane/protocol";
import { eventually, named, type TrialBrowser } from "./TrialBrowser.ts";
import { REPORT } from "./TrialShop.ts";

type ToolCheck = (browser: TrialBrowser) => Promise<void>;

/**
 * Source text and not a function, since it is about the page's document, which this process
 * doesn't have.
 */
const SHOWS_TEA = `document.title === "Green tea"`;
const HAS_OVERLAY = `document.querySelector("#__kv_agent_overlay__")`;
/**
 * The shop's first page has two links, a field and a button, far too few to reach this index.
 */
const MISSING_ELEMENT = 999;

/**
 * One check for each tool, in the order in which they run. Each looks for what its tool has done in the browser, and
 * opens the page that it needs, so a failure doesn't spoil the next.
 */
export const toolChecks: Record<BrowserToolName, ToolCheck> = {
  async [TOOLS.RUNTIME_OPEN](browser) {
    await browser.ask(TOOLS.RUNTIME_OPEN, browser.target);
    // An answer alone isn't enough: a started browser must also list a tab.
    assert((await browser.tabs()).length > 0, "The browser shows no tab");
  },
  [TOOLS.NAVIGATE]: (browser) => browser.open("/tea"),
  async [TOOLS.EVALUATE](browser) {
    await browser.open("/");
    // The first page has one form, so 1 + 41 gives 42. The strict comparison also fails if the
    // number comes back as text.
    assert((await browser.evaluate("document.forms.length + 41")) === 42, "The expression has another value");
  },
  async [TOOLS.GET_TEXT](browser) {
    await browser.open("/tea");
    assert((await browser.ask(TOOLS.GET_TEXT, {})) === "9.50 a box", "It reads another text");
  },
  async [TOOLS.GET_PAGE_CONTENT](browser) {
    await browser.open("/tea");
    const page = (await browser.tabs()).find(({ active }) => active);
    // Without an active tab the id becomes the text "undefined", which names no page.
    const { title, text } = await browser.ask(TOOLS.GET_PAGE_CONTENT, { pageId: `${page?.pageId}` });
    assert(`${title}: ${text}` === "Green tea: 9.50 a box", `It reads another page: ${title}`);
  },
  async [TOOLS.SNAPSHOT](browser) {
    await browser.open("/");
    for (const name of ["Green tea", "Amount", "Order"]) await browser.element(name);
  },
  async [TOOLS.GET_CLICKABLE_ELEMENTS](browser) {
    await browser.open("/");
    named(await browser.ask(TOOLS.GET_CLICKABLE_ELEMENTS, {}), "Order");
  },
  async [TOOLS.WAIT](browser) {
    await browser.open("/");
    const { index } = await browser.element("Order");
    await browser.ask(TOOLS.WAIT, { elementIndex: index });
    // Not awaited here, since the rejection is what is wanted. A wait that succeeds fails the
    // check, and so does an error with another code.
    const inVain = browser.ask(TOOLS.WAIT, { elementIndex: MISSING_ELEMENT, timeoutMs: 200 });
    await assert.rejects(inVain, { code: "TOOL_TIMEOUT" }, "It found an element that isn't there");
  },
  async [TOOLS.TYPE](browser) {
    await browser.open("/");
    const { index } = await browser.element("Amount");
    await browser.ask(TOOLS.TYPE, { elementIndex: index, text: "12" });
    // Reads the field itself, so an answer from the tool without any typing wouldn't pass.
    await browser.until(`document.forms[0].amount.value === "12"`);
  },
  async [TOOLS.CLICK](browser) {
    await browser.open("/");
    const { index } = await browser.element("Green tea");
    await browser.ask(TOOLS.CLICK, { elementIndex: index });
    await browser.until(SHOWS_TEA);
  },
  async [TOOLS.CLICK_BY_COORDINATES](browser) {
    await browser.open("/");
    const { x, y } = await browser.element("Green tea");
    await browser.ask(TOOLS.CLICK_BY_COORDINATES, { x, y });
    await browser.until(SHOWS_TEA);
  },
  async [TOOLS.SCROLL](browser) {
    await browser.open("/");
    // The first page's body is 3000px high, which leaves room to scroll.
    await browser.ask(TOOLS.SCROLL, { deltaY: 400 });
    await browser.until("scrollY > 0");
  },
  async [TOOLS.SCREENSHOT](browser) {
    await browser.open("/");
    const { screenshotData } = await browser.ask(TOOLS.SCREENSHOT, {});
    // A JPEG begins with the bytes FF D8, read here as one big-endian number.
    assert(Buffer.from(screenshotData, "base64").readUInt16BE() === 0xffd8, "The picture is no JPEG");
  },
  async [TOOLS.TABS](browser) {
    await browser.open("/tea");
    const current = (await browser.tabs()).find(({ active }) => active);
    assert(current?.url.endsWith("/tea"), "The current tab isn't the one that was used last");
  },
  async [TOOLS.NEW_TAB](browser) {
    await browser.open("/");
    await openTeaInNewTab(browser);
    assert((await browser.tabs()).length > 1, "There is only one tab");
  },
  async [TOOLS.SWITCH_TAB](browser) {
    await browser.open("/");
    // Taken before the second tab opens, because afterwards the active tab is the tea page.
    const index = (await browser.tabs()).findIndex(({ active }) => active);
    await openTeaInNewTab(browser);
    await browser.ask(TOOLS.SWITCH_TAB, { index });
    await browser.until(`document.title === "Trial shop"`);
  },
  async [TOOLS.CLOSE_TAB](browser) {
    await browser.open("/");
    await openTeaInNewTab(browser);
    const tea = (await browser.tabs()).find(({ active }) => active);
    await browser.ask(TOOLS.CLOSE_TAB, { index: tea?.index });
    // Compares page ids and not indexes, since the tabs behind a closed one move up and another
    // could take its index.
    const hasGone = async () => !(await browser.tabs()).some(({ pageId }) => pageId === tea?.pageId);
    await eventually("The tab is still open", hasGone);
  },
  async [TOOLS.SHOW_OVERLAY](browser) {
    await browser.open(browser.place.securePage ?? "/");
    await browser.ask(TOOLS.SHOW_OVERLAY, {});
    // Only secure pages get one.
    if (browser.place.securePage) await browser.until(HAS_OVERLAY);
  },
  async [TOOLS.HIDE_OVERLAY](browser) {
    await browser.open(browser.place.securePage ?? "/");
    await browser.ask(TOOLS.HIDE_OVERLAY, {});
    await browser.until(`!${HAS_OVERLAY}`);
  },
  async [TOOLS.GET_DOWNLOADS](browser) {
    const url = browser.address("/orders.csv");
    const content = await browser.download(() => browser.ask(TOOLS.NAVIGATE, { url }));
    // The shop sends the headers at once and the rows 300 ms later, so a file read too early
    // wouldn't equal the report.
    assert(content === REPORT, "The file has another content");
  },
  async [TOOLS.GET_SESSION_ID](browser) {
    const { sessionId } = await browser.ask(TOOLS.GET_SESSION_ID, {});
    assert(sessionId === browser.target.sessionId, "The browser counts us as another session");
  },
  // Last, because the other checks need the browser running.
  [TOOLS.RUNTIME_CLOSE]: (browser) => browser.close(),
};

/**
 * Returns only once the tea page's title is there, so that callers can go on to look for the new
 * tab as the active one.
 */
async function openTeaInNewTab(browser: TrialBrowser): Promise<void> {
  await browser.ask(TOOLS.NEW_TAB, { url: browser.address("/tea") });
  await browser.until(SHOWS_TEA);
}
