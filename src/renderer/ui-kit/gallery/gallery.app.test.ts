/*
 * Drives the gallery in a real browser and checks what unit tests can't: sizes, focus, keys,
 * layers, colours and accessibility. One server and one page serve all tests, so these run one
 * after another and each group or test starts by loading the page anew through show, with the
 * sections it needs. Controls are then found by their sample names. Errors that the page reports
 * meanwhile gather in one list, which is checked and emptied after each test. Where the page needs
 * time to settle, the checks poll or wait for an element instead of sleeping.
 */
import type { Locator, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, describe, expect, onTestFinished, test } from "vitest";
import { accessibilityFaults } from "../../../../tests/accessibilityFaults.ts";
import { serveGallery } from "./serveGallery.fixture.ts";

/**
 * Stays undefined if the server fails to start, whatever its type says.
 */
let gallery: Awaited<ReturnType<typeof serveGallery>>;
let page: Page;
/**
 * Uncaught errors and console errors of the page since the last check.
 */
const complaints: string[] = [];

beforeAll(async () => {
  // Each page loads axe-core anew, and V8 would optimize it each time for longer than it runs.
  gallery = await serveGallery("--js-flags=--no-maglev,--no-opt");
  // Both listeners are attached before the first load, so errors while the page starts are caught
  // too.
  page = await gallery.newPage();
  page.on("pageerror", (error) => complaints.push(error.message));
  page.on("console", (message) => message.type() === "error" && complaints.push(message.text()));
});

// The optional call keeps a failed start from being followed by a second error here.
afterAll(() => gallery?.close());

afterEach(() => {
  // splice(0) empties the list as it returns it, so a complaint fails one test and doesn't carry
  // over into the next.
  expect(complaints.splice(0)).toEqual([]);
});

/** Loads the page anew, with these sections alone: all of them take five times as long. */
async function show(language: string, ...sections: string[]) {
  // The pointer outlives a page load. Left where it was, it could hover a control of the new page.
  await page.mouse.move(0, 0);
  // Repeats the section key, as Section reads it with getAll: "en" with "Navigation" and "Dates"
  // gives lang=en&section=Navigation&section=Dates. Without sections the page shows all of them.
  const query = new URLSearchParams([["lang", language], ...sections.map((section) => ["section", section])]);
  await page.goto(`${gallery.url}?${query}`);
  // A section name must equal a title exactly. If none matches, no sample is rendered and this
  // wait times out.
  await page.locator("[data-sample]").first().waitFor();
  // Text widths change when a font arrives, so measuring has to wait for it.
  await page.evaluate(() => document.fonts.ready);
  // Without a graphics card, the spinners alone keep a core busy.
  await page.evaluate(() => {
    // Pauses endless animations alone. Finite ones must run on, since popups are waited for until
    // they have opened or gone.
    for (const animation of document.getAnimations())
      if (animation.effect?.getTiming().iterations === Infinity) animation.pause();
  });
}

/**
 * Matches the whole name, so "multi-select" doesn't find "multi-select of 20".
 */
const sample = (name: string) => page.locator(`[data-sample="${name}"]`);
/**
 * Takes the first match. toJSON turns the rectangle into a plain object that can be handed from
 * the browser to the test.
 */
const boxOf = (element: Locator) =>
  element.first().evaluate((found) => found.getBoundingClientRect().toJSON() as DOMRect);
/**
 * Gives the computed value, so two colours can be compared as strings even if they were written
 * differently.
 */
const styleOf = (element: Locator, property: string) =>
  element.first().evaluate((found, name) => getComputedStyle(found).getPropertyValue(name), property);
/**
 * Takes no first match: a locator that finds several elements throws here.
 */
const hasFocus = (element: Locator) => element.evaluate((found) => found === document.activeElement);
/**
 * Looks at both elements, as the scroll lock may sit on either.
 */
const isLocked = () =>
  page.evaluate(() =>
    [document.documentElement, document.body].some((element) => getComputedStyle(element).overflowY === "hidden"),
  );

/**
 * Gives the text of the highlighted row if it can really be seen, otherwise false. It probes two
 * points, 1 pixel inside the top and the bottom edge: if either is scrolled out or covered,
 * another element is found there. One poll can thus check the right row and its visibility
 * together.
 */
const highlightInView = () =>
  page.locator("[role=option][data-highlighted]").evaluate((row) => {
    const { x, top, bottom } = row.getBoundingClientRect();
    return [top + 1, bottom - 1].every((y) => row.contains(document.elementFromPoint(x + 9, y))) && row.textContent;
  });

/**
 * Sends the keys one by one to whatever has the focus at that moment, so the focus must be settled
 * before the call.
 */
async function press(...keys: string[]) {
  for (const key of keys) await page.keyboard.press(key);
}

// Both tests of a language share one load, so neither may change the page.
describe.each(["en", "zh-CN"])("in %s", (language) => {
  // These only look.
  beforeAll(() => show(language));

  test("controls have their sizes and nothing spills out of its place", async () => {
    const frame = "[data-slot=input-frame]";
    // Sample, element within it, width, height. An undefined width depends on content or layout
    // and isn't checked.
    const sizes = [
      ["default", "button", undefined, 36],
      ["input, long and clearable", frame, 256, 36],
      ["textarea, growing", "textarea", 256, 36],
      ["select, long and error", frame, 256, 36],
      ["multi-select", frame, 256, 36],
      ["tree select, multiple", frame, 256, 36],
      ["cascader", frame, 256, 44],
      ["date", frame, 248, 36],
      ["range calendar", "[aria-pressed]", 32, 32],
      ["one-time code", "[data-slot=input-otp-slot]", 36, 36],
      ["checkbox", "[role=checkbox]", 16, 16],
      ["switch, default", "[role=switch]", 36, 20],
      ["switch, sm", "[role=switch]", 33, 16],
      ["segmented", "[role=tablist]", undefined, 40],
      ["pagination", "input", 32, 32],
    ] as const;
    for (const [name, selector, width, height] of sizes) {
      // The width is left out when undefined, because toMatchObject would otherwise demand that it
      // be undefined.
      expect(await boxOf(sample(name).locator(selector)), name).toMatchObject(width ? { width, height } : { height });
    }
    // Lists samples whose content is wider than they are. One pixel is allowed for rounding: in a
    // sample 256 wide, content of 257 passes and 258 is reported.
    const spilling = await page
      .locator("[data-sample]")
      .evaluateAll((samples) =>
        samples.filter((one) => one.scrollWidth > one.clientWidth + 1).map((one) => one.dataset.sample),
      );
    expect(spilling).toEqual([]);
    // Without a loaded font the sizes above would have been measured with a fallback.
    expect(await page.evaluate(() => [...document.fonts].some((font) => font.status === "loaded"))).toBe(true);
  });

  test("the page has no accessibility fault", async () => {
    expect(await accessibilityFaults(page)).toEqual([]);
  });
});

test("the kit's own texts follow the language, also on a root of their own", async () => {
  await show("en", "Navigation", "Dates");
  // Locators search anew at each use, so the same function also reads the page after the second
  // load.
  const texts = async () => [
    await sample("pagination").locator("nav > span").innerText(),
    await sample("range calendar").locator("[aria-live]").first().innerText(),
    await sample("range calendar").locator("fieldset > span").first().innerText(),
  ];
  expect(await texts()).toEqual(["Total 101 items,20 items/page", "January 2027", "Su"]);
  await show("zh-CN", "Navigation", "Dates", "Overlays");
  expect(await texts()).toEqual(["共 101 条，20 条/页", "2027 年 1 月", "日"]);
  // The confirm is opened from code and not from the section's own tree, and its button must still
  // be in Chinese.
  await sample("confirm").getByRole("button").click();
  await page.getByRole("dialog").getByRole("button", { name: "取消" }).waitFor();
});

test("a textarea keeps the cells of a pasted table, says that it was pasted, and undo takes it back", async () => {
  await show("en", "Text fields");
  const field = sample("textarea, growing").locator("textarea");
  await field.fill("Refund");
  // The event is made by script, so the browser pastes nothing by itself: what changes comes from
  // the textarea's own handler. The plain text lacks the empty cells and the tabs, so the expected
  // value can only come from the HTML table.
  const pasted = await field.evaluate((found: HTMLTextAreaElement) => {
    const said: unknown[] = [];
    // Recorded on the document, where input events bubble to. Exactly one may arrive, since the
    // result is compared as a whole.
    document.addEventListener("input", (event) => said.push((event as InputEvent).inputType));
    const clipboardData = new DataTransfer();
    const row = (...cells: string[]) => `<tr>${cells.map((cell) => `<td><div>${cell}</div></td>`).join("")}</tr>`;
    clipboardData.setData("text/html", `<table>${row("#1", "12.90", "")}${row("#2", "", "&lt;48>")}</table>`);
    clipboardData.setData("text/plain", "#1\n12.90\n#2\n<48>");
    // Selects "Refund", so that the paste replaces it.
    found.select();
    found.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
    return [found.value, ...said];
  });
  // Three cells in each row give two tabs, even where a cell is empty, and the entity in the last
  // cell is decoded.
  expect(pasted).toEqual(["#1\t12.90\t\n#2\t\t<48>", "insertFromPaste"]);
  // A single undo after Enter must lead all the way back to the text before the paste.
  await press("Enter", "Control+z");
  expect(await field.inputValue()).toBe("Refund");
});

test("Tab reaches every enabled control in the page's order, and each shows its focus", async () => {
  await show("en");
  const visited: string[] = [];
  const unmarked: string[] = [];
  // This first stop is the language link in the header. It is outside any sample and would end the
  // loop below at once.
  await press("Tab");
  // Normally ends when the focus leaves the samples; the number is a bound on the names collected.
  while (visited.length < 500) {
    await press("Tab");
    const stop = await page.evaluate(() => {
      const focused = document.activeElement;
      const name = focused?.closest<HTMLElement>("[data-sample]")?.dataset.sample;
      if (!focused || !name) return undefined;
      // The focus may be drawn on the element itself, on the frame around it, or on the slots of a
      // one-time code beside its input.
      const frames = [
        focused,
        focused.parentElement,
        ...(focused.parentElement?.querySelectorAll("[data-slot^=input-otp]") ?? []),
      ];
      // A ring of 3 pixels computes to a shadow with "0px 0px 0px 3px", which contains this text.
      // A solid outline counts as well.
      const ringed = frames.some((frame) => frame && getComputedStyle(frame).boxShadow.includes("0px 3px"));
      return { name, marked: ringed || getComputedStyle(focused).outlineStyle === "solid" };
    });
    if (!stop) break;
    // Several stops within one sample count once. If the focus came back to a sample later, its
    // name would appear twice and the comparison would fail.
    if (visited.at(-1) !== stop.name) visited.push(stop.name);
    if (!stop.marked) unmarked.push(stop.name);
  }
  // The samples that hold something to operate, in document order, which is the order that Tab has
  // to follow.
  const operable = await page
    .locator("[data-sample]:not([data-sample$=disabled]):has(input, textarea, button:enabled, [role=combobox])")
    .evaluateAll((samples) => samples.map((one) => one.dataset.sample));
  expect(visited).toEqual(operable);
  expect(unmarked).toEqual([]);
});

test("the counter of hidden tags follows the room that there is", async () => {
  await show("en", "Select");
  const row = sample("multi-select").locator("[data-select-tag-container]");
  // Sets the width and reads the tags in one go. The count follows a resize with a delay, so
  // callers poll. Hidden tags are inert and left out, and texts are cut to seven characters:
  // "Germany" stays whole, other names are shortened.
  const shownAt = async (width: number) => {
    await sample("multi-select").evaluate(
      (element, pixels) => element.style.setProperty("width", `${pixels}px`),
      width,
    );
    return (await row.locator("> :not([inert])").allInnerTexts()).map((text) => text.slice(0, 7));
  };
  // Five choices in all: all five fit at 900, none at 120, and at 280 two show while "+3" stands
  // for the rest. The last step widens the field again, so growing is tested as well as shrinking.
  await expect.poll(() => shownAt(900)).toEqual(["United ", "Germany", "Japan", "United ", "Pause e"]);
  await expect.poll(() => shownAt(120)).toEqual(["+5"]);
  await expect.poll(() => shownAt(280)).toEqual(["United ", "Germany", "+3"]);
});

test("the hidden tags show under the pointer and can be removed there, without taking the focus", async () => {
  await show("en", "Text fields", "Select");
  const field = sample("search").getByRole("textbox");
  // Puts the focus elsewhere first, to prove at the end that neither hovering nor removing has
  // moved it.
  await field.focus();
  const counter = sample("multi-select").locator("[data-slot=tag-counter]").first();
  await counter.hover();
  const popup = page.getByRole("dialog");
  // A click beside the growing popup would be tried again after scrolling, which takes the pointer off the counter.
  await popup.evaluate((found) => Promise.allSettled(found.getAnimations().map(({ finished }) => finished)));
  await popup.getByRole("button", { name: "Remove Japan" }).click();
  await expect.poll(() => counter.innerText()).toBe("+2");
  // Leaving with the pointer is what closes this popup; no key is pressed.
  await page.mouse.move(0, 0);
  await popup.waitFor({ state: "detached" });
  expect(await hasFocus(field)).toBe(true);
  expect(await sample("multi-select").getByRole("combobox").getAttribute("aria-expanded")).toBe("false");
});

test("a select's popup flips where there is no room, keeps its highlight in view, and Tab leads on past it", async () => {
  await show("en");
  const trigger = sample("select, empty").getByRole("combobox");
  // Puts the trigger at the lower edge of the window, so the popup has no room below it.
  await trigger.evaluate((element) => element.scrollIntoView({ block: "end" }));
  await trigger.press("Enter");
  const list = page.getByRole("listbox");
  await list.locator(":focus").waitFor();
  const frame = await boxOf(sample("select, empty").locator("[data-slot=input-frame]"));
  // Flipped, the popup ends 7 pixels above the frame and shares its left edge. Polled, as it moves
  // into place while opening.
  await expect
    .poll(() => boxOf(page.locator("[data-select-popup]")))
    .toMatchObject({ left: frame.left, bottom: frame.top - 7, height: 240 });
  await press("End");
  // The last row must not reach below the popup's lower edge, or it would be cut off.
  await expect.poll(async () => (await boxOf(list.locator("[data-highlighted]"))).bottom <= frame.top - 7).toBe(true);
  await press("Tab");
  await list.waitFor({ state: "detached" });
  // The next control on the page, not the trigger again: Tab closes the list and moves on in one
  // step.
  await expect.poll(() => hasFocus(sample("select, search and clear").getByRole("combobox"))).toBe(true);
});

test.each([
  ["labelled multi-select", "Markets"],
  ["labelled tree select", "Stores"],
  ["labelled date range", "Period"],
])("the %s has its label's name, and the focus after a click on it", async (where, name) => {
  await show("en", "Labelled pickers");
  await sample(where).locator("label").first().click();
  // The exact name shows that the label is tied to the picker, and expanded: false that the click
  // gave it the focus without opening it.
  expect(await hasFocus(sample(where).getByRole("combobox", { name, exact: true, expanded: false }))).toBe(true);
});

test.each([
  ["select, search and clear", "jap", "Japan"],
  ["select, search in 1000", "77", "Store 77"],
  ["multi-select", "fra", "+4"],
  ["labelled tree select", "lum", "Lumen Outlet"],
])("in the %s, Enter after a search takes the first match", async (where, search, shown) => {
  await show("en", "Select", "Labelled pickers");
  const trigger = sample(where).getByRole("combobox");
  await trigger.press("Enter");
  // Waits until the search box in the popup has the focus, then types key by key, as filtering has
  // to follow real typing.
  await page.locator("input[placeholder^=Search]:focus").pressSequentially(search);
  await press("Enter");
  // For the multi-select the new choice joins the hidden tags, so the counter is what shows it.
  await expect.poll(() => trigger.innerText()).toContain(shown);
});

test.each([20, 1000])("a multi-select of %i without a search box is worked by keys alone", async (count) => {
  await show("en", "Select");
  const trigger = sample(`multi-select of ${count}`).getByRole("combobox");
  await trigger.press("ArrowDown");
  await page.locator("[role=listbox]:focus").waitFor();
  await press("End");
  await expect.poll(highlightInView).toBe(`Store ${count}`);
  // Space takes the last store, then Home and ArrowDown lead to the second, which Enter takes. The
  // list stays open between the two choices, so Escape has to close it.
  await press("Space", "Home", "ArrowDown", "Enter", "Escape");
  await expect.poll(() => hasFocus(trigger)).toBe(true);
  // The tags stand in the order of choosing, not in that of the list.
  expect(await trigger.innerText()).toBe(`Store ${count}\nStore 2`);
});

test("a long list opens at its choice, and keeps it highlighted while it is scrolled away", async () => {
  await show("en", "Select");
  const trigger = sample("select, search in 1000").getByRole("combobox");
  await trigger.click();
  await expect.poll(highlightInView).toBe("Store 500");
  // Scrolls by script, which moves neither the pointer nor the highlight.
  await page.getByRole("listbox").evaluate((list) => list.scrollTo(0, 0));
  await page.getByRole("option", { name: "Store 1", exact: true }).waitFor();
  // From the choice, Store 500, one step down is Store 501. Had the highlight followed the
  // scrolling, a store near the top would be taken.
  await press("ArrowDown", "Enter");
  await expect.poll(() => trigger.innerText()).toBe("Store 501");
});

test("pickers show what they were given: all leaves of three levels, a late option, an unusual page size", async () => {
  await show("en", "Trees", "Navigation");
  // Polled, since the options arrive after the first render.
  await expect.poll(() => sample("tree select, late options").getByRole("combobox").innerText()).toBe("France");
  expect(await sample("pagination, unusual size").getByRole("combobox").innerText()).toBe("25 items/page");
  await sample("cascader, three levels").getByRole("combobox").click();
  // "true" and not "mixed": everything below Europe counts as chosen.
  expect(await page.getByRole("checkbox", { name: "Select Europe" }).getAttribute("aria-checked")).toBe("true");
});

test("under forced colours, a switch and a radio show whether they are on", async () => {
  await show("en", "Choices");
  await page.emulateMedia({ forcedColors: "active" });
  // The page is shared, so the setting has to be undone even when the test fails.
  onTestFinished(() => page.emulateMedia({ forcedColors: null }));
  const fill = (element: Locator) => styleOf(element, "background-color");
  const switches = sample("switch, default").getByRole("switch");
  const radio = sample("radio").getByRole("radio", { checked: true });
  for (const control of [switches.nth(0), switches.nth(1), radio]) {
    expect(await styleOf(control, "border-top-width")).toBe("1px");
    // The inner span has to stand out from the control around it, or its position or mark couldn't
    // be seen.
    expect(await fill(control.locator("span"))).not.toBe(await fill(control));
  }
  // The first switch is off and the second on; their tracks must differ as well.
  expect(await fill(switches.nth(0))).not.toBe(await fill(switches.nth(1)));
});

test.each([
  [
    "selects",
    ["Select", "Labelled pickers"],
    "[data-sample*=select]:not([data-sample*=tree]) [role=combobox]",
    "click",
  ],
  [
    "trees and dates",
    ["Trees", "Dates", "Labelled pickers"],
    ":is([data-sample*=tree], [data-sample*=cascader], [data-sample*=date]) [role=combobox]",
    "click",
  ],
  [
    "popovers and menus",
    ["Overlays"],
    ":is([data-sample=popover], [data-sample=dropdown], [data-sample=menu]) button",
    "click",
  ],
  ["dialogs", ["Overlays"], ":is([data-sample=dialog], [data-sample=confirm], [data-sample=drawer]) button", "click"],
  [
    "hints",
    ["Overlays", "Select"],
    ":is([data-sample=tooltip], [data-sample$=hover]) button, [data-sample=multi-select] [tabindex] > [data-slot=tag-counter]",
    "hover",
  ],
] as const)("the %s have no accessibility fault while they are open", async (_what, sections, selector, action) => {
  await show("en", ...sections);
  // The last open popup, as a layer opened later comes later in the document. The locator is
  // resolved anew for each opener.
  const popup = page.locator("[data-base-ui-portal] [data-open]:visible").last();
  const openers = await page.locator(selector).and(page.locator(":not([data-disabled])")).all();
  // Without this, a selector that matches nothing would pass, as the loop would check nothing.
  expect(openers).not.toEqual([]);
  // Gathered over all openers, so one run reports everything.
  const faults: string[] = [];
  for (const opener of openers) {
    await opener[action]({ position: { x: 3, y: 9 } });
    await popup.waitFor();
    // The rest of the page is as it was, and takes seconds to check.
    faults.push(...(await accessibilityFaults(page, "[data-base-ui-portal], [aria-expanded=true]")));
    // Escape closes what a click has opened, and moving the pointer away ends a hover. The popup
    // must be gone before the next opener, or it could be taken for the new one.
    await press("Escape");
    await page.mouse.move(0, 0);
    await popup.waitFor({ state: "detached" });
  }
  expect(faults).toEqual([]);
});

test("a date is picked by keyboard alone", async () => {
  await show("en", "Dates");
  const field = sample("date").getByRole("combobox");
  await field.press("Enter");
  const calendar = page.getByRole("dialog");
  await calendar.waitFor();
  // Exact, or "15" and "25" would match as well.
  const fifth = calendar.getByRole("button", { name: "5", exact: true }).first();
  // Six stops at most. If the day isn't reached, Enter lands elsewhere and the last check fails.
  for (let stops = 0; stops < 6 && !(await hasFocus(fifth)); stops += 1) await press("Tab");
  await press("Enter");
  await calendar.waitFor({ state: "detached" });
  expect([await field.inputValue(), await hasFocus(field)]).toEqual(["2027-01-05", true]);
});

test("keys go to the topmost layer only: select, then confirm, then dialog", async () => {
  await show("en", "Overlays");
  await sample("dialog").getByRole("button").press("Enter");
  const dialog = page.locator("[role=dialog]", { hasText: "Move store" });
  await dialog.waitFor();
  await press("Tab");
  expect(await hasFocus(dialog.getByRole("button", { name: "Close" }))).toBe(true);

  // Goes on from the close button to the select in the dialog and opens it. Waiting for a focused
  // option makes sure that Escape goes to the list.
  await press("Tab", "Enter");
  await page.locator("[role=option]:focus").waitFor();
  await press("Escape");
  await page.getByRole("listbox").waitFor({ state: "detached" });

  // Works only if the closed list has given the focus back to its trigger, as Tab counts from
  // there.
  await press("Tab", "Enter");
  const confirm = page.locator("[role=dialog]", { hasText: "standard browser" });
  await confirm.waitFor();
  await press("Escape");
  await confirm.waitFor({ state: "detached" });
  // Base UI sets this attribute to an empty string while the dialog is open; a closed one would
  // give null.
  expect(await dialog.getAttribute("data-open")).toBe("");

  // Opens the confirm again without a Tab, which shows that the focus had returned to its button.
  await press("Enter");
  await confirm.waitFor();
  await press("Enter", "Tab", "Tab", "Enter");
  await page.locator("#toast-container").getByText("Local cache cleared").waitFor();
  // The confirm must be gone first, otherwise Escape could go to it and not to the dialog.
  await confirm.waitFor({ state: "detached" });
  await press("Escape");
  await dialog.waitFor({ state: "detached" });

  expect(await hasFocus(sample("dialog").getByRole("button"))).toBe(true);
});

test("a confirm dims the drawer under it, and the page stays locked until both are gone", async () => {
  await show("en");
  await sample("drawer").getByRole("button").click();
  const drawer = page.locator("[data-slot=drawer-popup]");
  await drawer.getByRole("button", { name: "Clear cache" }).click();
  const confirm = page.locator("[data-slot=dialog-popup]");
  await confirm.waitFor();
  // Far from the confirm itself, where its backdrop should be on top. The window must be larger
  // than this point, as outside it nothing is found.
  await expect
    .poll(() => page.evaluate(() => document.elementFromPoint(1400, 800)?.getAttribute("data-slot")))
    .toBe("dialog-backdrop");
  await confirm.getByRole("button", { name: "Cancel" }).click();
  await confirm.waitFor({ state: "detached" });
  // Closing the upper layer must not release the lock that the drawer still needs.
  expect(await isLocked()).toBe(true);
  await drawer.getByRole("button", { name: "Close" }).click();
  await expect.poll(isLocked).toBe(false);
});

test("a submenu opens beside its item, and a destructive item warns by its icon alone", async () => {
  // The Button section is loaded for its destructive sample, whose background is the colour to
  // compare with.
  await show("en", "Button", "Overlays");
  await sample("menu").getByRole("button").click();
  const item = (name: string) => page.getByRole("menuitem", { name });
  expect(await styleOf(item("Delete"), "color")).toBe(await styleOf(item("Refresh Tab"), "color"));
  expect(await styleOf(item("Delete").locator("svg"), "color")).toBe(
    await styleOf(sample("destructive").getByRole("button"), "background-color"),
  );
  await item("Move to").hover();
  const offset = async () => {
    const [from, to] = [
      await boxOf(item("Move to")),
      await boxOf(page.locator("[data-slot=dropdown-menu-sub-content]")),
    ];
    // Rounds away fractions of a pixel and joins both distances into one string, so a poll can
    // compare them together: "0,-3" means that the submenu touches the item's right edge and
    // starts 3 pixels higher.
    return [Math.round(to.left - from.right), Math.round(to.top - from.top)].join();
  };
  await expect.poll(offset).toBe("0,-3");
});
