/*
 * Works the tab strip as a user does, with drags, menus, keys and deep links, and compares it each
 * time with a short text picture of the strip. The first test arranges tabs of three groups in a
 * narrow window, then checks that restarts and company switches bring them back. The second uses
 * sample pages to check that pages keep their state beside one that fails. Tabs are looked up by
 * name before each use, since their elements' ids aren't known to the tests.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { buildDeepLink } from "@korvane/protocol";
import type { TestPage } from "@korvane/shell/testing";
import { beforeAll, expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { type Korvane, launchKorvane } from "./launchKorvane.ts";
import { clickOn, untilGone, untilShown } from "./onScreen.ts";
import { loadableAddressOf } from "./previewFrames.ts";
import { shareKorvane } from "./shareKorvane.ts";
import { buildWithStandIns } from "./stand-ins/buildWithStandIns.ts";

const STRIP = "[data-slot=tab-bar]";
const MORE_TABS = '[aria-label="More tabs"]';
/** Room for a dozen tabs. */
const WIDE = 2400;

let mainScript: string;
/**
 * The callback reads the script's path when a test launches, by which time the hook below has set
 * it.
 */
const launch = shareKorvane({ signIn: true, state: { secureStorage: true } }, (options) =>
  launchKorvane({ ...options, mainScript }),
);

beforeAll(async () => {
  const build = await buildWithStandIns("samplePages.fixture.tsx");
  mainScript = build.mainScript;
  // Vitest runs a function returned from this hook once the file's tests are over, which removes
  // the build.
  return build.remove;
});

/** From left to right: "^" marks a pinned tab, "*" the active one, "#" a group's tag, and "…" is "More tabs". */
async function expectStrip(page: TestPage, expected: string): Promise<void> {
  // Runs in the page, where this file's constants don't exist, so the selector is handed over.
  const read = (strip: string) =>
    [...document.querySelectorAll(`${strip} button`)]
      .map(({ role, ariaLabel, ariaSelected, ariaPressed, textContent }) => {
        // A pinned tab is told by its aria-label, the others by their text: a pinned, active a3
        // reads "^a3*".
        if (role === "tab") return `${ariaLabel ? `^${ariaLabel}` : textContent}${ariaSelected === "true" ? "*" : ""}`;
        // The attribute is the text "true" or "false", and both count as true here. So a tag is
        // recognised whether it is pressed or not, and a button without the attribute is "More
        // tabs".
        return ariaPressed ? `#${textContent}` : "…";
      })
      .join(" ");
  await expect.poll(() => page.evaluate(read, STRIP)).toBe(expected);
}

/** The selector of the tab or tag with this name. */
async function inStrip(page: TestPage, name: string): Promise<string> {
  // The label goes before the text, so a pinned tab is found by the same name as before. Of two
  // with one name the leftmost is taken.
  const find = (strip: string, wanted: string) =>
    [...document.querySelectorAll(`${strip} button`)].find((it) => (it.ariaLabel ?? it.textContent) === wanted)?.id;
  await expect.poll(() => page.evaluate(find, STRIP, name)).toBeDefined();
  return `[id="${await page.evaluate(find, STRIP, name)}"]`;
}

async function choose(page: TestPage, name: string, entry: string): Promise<void> {
  await page.click(await inStrip(page, name), "right");
  await clickOn(page, entry);
}

async function drag(page: TestPage, name: string, onto: string, beyond = 0): Promise<void> {
  // The target's place is read before the drag begins, since tabs may make way once it is under
  // way.
  const { x, y } = await page.pointOf(await inStrip(page, onto));
  await page.movePointer(await inStrip(page, name));
  await page.pressPointer();
  await page.movePointer({ x: x + beyond, y });
  // Releasing before the strip marks something as dragged would make this a plain click.
  await page.pointOf(`${STRIP} [data-dragging]`);
  await page.releasePointer();
  await untilClicksCount(page);
}

/** The drag library swallows every click for a moment after a drag. */
async function untilClicksCount(page: TestPage): Promise<void> {
  // A throwaway element reports whether a click gets through. Its click is handled before the call
  // returns, so the answer is ready at once.
  const isClickHeard = () => {
    let isHeard = false;
    const probe = document.body.appendChild(document.createElement("i"));
    probe.onclick = () => (isHeard = true);
    probe.click();
    probe.remove();
    return isHeard;
  };
  await expect.poll(() => page.evaluate(isClickHeard)).toBe(true);
}

async function openFile({ test, page, home }: Korvane, name: string, appCode?: string): Promise<void> {
  await test.emit("open-url", buildDeepLink("korvane", "file-preview", { path: join(home, name), appCode }));
  // Waiting for the tab to be active keeps the order fixed when several files are opened in a row.
  await page.waitFor(`${await inStrip(page, name)}[aria-selected=true]`);
}

async function atWork(app: Korvane, width: number): Promise<Korvane> {
  // Not sooner: a window that has just loaded is yet to be maximized.
  await app.page.pointOf('[aria-label="Workspace"]');
  await app.page.resize(width, 700);
  return app;
}

test("a dozen tabs are arranged in a narrow window, and each company finds its own again after a quit", async () => {
  const app = await atWork(await launch(), 900);
  const { page } = app;
  // The files without an app code come to stand under the tag "AI", the others under their code.
  for (const [appCode, names] of Object.entries({ "": "a1 a2 a3 a4", ads: "b1 b2 b3 b4", erp: "c1 c2 c3 c4" })) {
    for (const name of names.split(" ")) await openFile(app, name, appCode);
  }
  // Twelve tabs don't fit in 900 pixels. Every group keeps its tag and some tab, the active c4
  // among them, and the rest go behind "More tabs".
  await expectStrip(page, "#AI a1 a2 a3 a4 #ads b1 #erp c4* …");
  expect(await accessibilityFaults(page)).toEqual([]);

  await drag(page, "a1", "a3");
  await expectStrip(page, "#AI a2 a3 a1 a4 #ads b1 #erp c4* …");
  // A tab stays in its group, and a drag that leaves the strip is over even if the pointer comes back.
  await drag(page, "a4", "b1");
  const a1 = await page.pointOf(await inStrip(page, "a1"));
  await page.movePointer(await inStrip(page, "a2"));
  await page.pressPointer();
  // Onto a1, down out of the strip, and back onto a1. The order must stay as it was, though the
  // release is over a1.
  for (const point of [a1, { x: a1.x, y: 300 }, a1]) await page.movePointer(point);
  await page.releasePointer();
  await untilClicksCount(page);
  await expectStrip(page, "#AI a2 a3 a1 a4 #ads b1 #erp c4* …");

  // The pointer stops short of the other tag, but the dragged tag's edge has passed its middle.
  await drag(page, "erp", "ads", 20);
  // The tag takes its whole group along. The group "ads" is now last and has no room left, not
  // even for its tag.
  await expectStrip(page, "#AI a2 a3 a1 a4 #erp c1 c2 c4* …");
  await choose(page, "a3", "Pin Tab");
  await choose(page, "c1", "Pin Tab");
  // a3 was pinned before c1. Dragged right as far as the unpinned a4, it passes c1 but stays among
  // the pinned tabs.
  await drag(page, "a3", "a4");
  await expectStrip(page, "^c1 ^a3 #AI a2 a1 a4 #erp c2 c3 c4* …");

  await page.click(MORE_TABS);
  await page.movePointer("[role=menuitem][title=b2]");
  expect(await accessibilityFaults(page)).toEqual([]);
  // Closes b2 from within the menu without opening it, and the menu stays for the choice of b3.
  await page.click("[role=menuitem][title=b2] [data-slot=close-mark]");
  await untilGone(page, "b2");
  await clickOn(page, "b3");
  // The chosen tab must be visible, so its group returns to the strip and "erp" gives up room for
  // it.
  await expectStrip(page, "^c1 ^a3 #AI a2 a1 a4 #erp c2 #ads b3* …");
  await page.press("Control+w");
  // b3 is closed, and its right neighbour b4 becomes active.
  await expectStrip(page, "^c1 ^a3 #AI a2 a1 a4 #erp c2 #ads b4* …");
  // The keys below start from the focused tab, so the focus has to have arrived there first.
  await page.waitFor("[role=tab][aria-selected=true]:focus");
  // From b4 at the end the focus wraps round to c1, then goes to a3, which Enter makes active.
  for (const key of ["ArrowRight", "ArrowRight", "Enter"]) await page.press(key);
  // A middle click closes a1 without making it active, so a3 stays the chosen one.
  await page.click(await inStrip(page, "a1"), "middle");
  await page.resize(WIDE, 700);
  await expectStrip(page, "^c1 ^a3* #AI a2 a4 #erp c2 c3 c4 #ads b1 b4");

  // Neither the quit nor the switch below waits the 3.5 seconds after which a change is saved by itself.
  await page.click(await inStrip(page, "erp"));
  const next = await atWork(await app.restart(), WIDE);
  // The click on its tag folded "erp" just before the quit, and it comes back folded: the tag is
  // there, its tabs aren't.
  await expectStrip(next.page, "^c1 ^a3* #AI a2 a4 #erp #ads b1 b4");
  await next.page.click(await inStrip(next.page, "erp"));
  await choose(next.page, "a3", "Unpin Tab");
  // Unpinned, a3 returns to its old place in its group, between a2 and a4, and remains active.
  await expectStrip(next.page, "^c1 #AI a2 a3* a4 #erp c2 c3 c4 #ads b1 b4");
  await choose(next.page, "ads", "Close group");

  await next.page.call("authAPI.switchCompany", { companyId: "c2" });
  // The file must open in the new company, so its name has to be on screen first.
  await untilShown(next.page, "Beta");
  await openFile(next, "beta");
  await expectStrip(next.page, "#AI beta*");
  await next.page.call("authAPI.switchCompany", { companyId: "c1" });
  // The group closed right before the switch stays closed, and Beta's tab hasn't come along.
  await expectStrip(next.page, "^c1 #AI a2 a3* a4 #erp c2 c3 c4");
  await next.page.call("authAPI.switchCompany", { companyId: "c2" });
  await expectStrip(next.page, "#AI beta*");
});

test("a page that throws offers Retry while its neighbours work on, and Ctrl+W in an embedded page closes its tab", async () => {
  const app = await launch();
  const { page } = app;
  // Somebody who has no tabs yet.
  await page.call("authAPI.logout");
  await app.signIn({ account: "a2" });
  await atWork(app, 900);
  const report = join(app.home, "report.html");
  // The report tells the top window of a click, which turns the message into the attribute
  // "data-clicked" for the test to read.
  writeFileSync(report, `<script>onclick = () => top.postMessage("clicked", "*")</script>`);
  await page.evaluate(
    (address: string) => {
      const { samplePages } = window;
      addEventListener("message", ({ data }) => document.body.toggleAttribute(`data-${data}`, true));
      // Set before the page opens, so that its very first drawing throws.
      samplePages.broken = "Stock";
      samplePages.open("Orders");
      samplePages.open("Report", address);
      samplePages.open("Stock");
    },
    await loadableAddressOf(app, report),
  );
  await untilShown(page, "This page could not be displayed");
  await expect.poll(() => JSON.stringify(app.log())).toContain("Stock is broken");

  await page.click(await inStrip(page, "Orders"));
  await page.click("input[aria-label=Orders]");
  await page.type("half a thought");
  // Takes the names out of the list as it reads them, so a call gives just the pages drawn since
  // the call before, each once.
  const drawn = () => page.evaluate(() => [...new Set(window.samplePages.drawn.splice(0))]);
  const typed = () => page.evaluate(() => document.querySelector<HTMLInputElement>("[aria-label=Orders]")?.value);
  // Throws away what was drawn up to now; the check below is about the drag, the switch and the
  // retry.
  await drawn();
  await drag(page, "Orders", "Stock");
  await expectStrip(page, "#AI Report Stock Orders*");
  await page.click(await inStrip(page, "Stock"));
  // Without "void" the whole object, functions included, would be the result to send back.
  await page.evaluate(() => void Object.assign(window.samplePages, { broken: "" }));
  await clickOn(page, "Retry");
  await untilShown(page, "The page Stock");
  // Report is not among them, so it wasn't drawn again, and the kept text shows that Orders wasn't
  // mounted anew by its move.
  expect([await drawn(), await typed()]).toEqual([["Orders", "Stock"], "half a thought"]);
  // "Refresh Tab" is the menu's first entry.
  await page.click(await inStrip(page, "Orders"), "right");
  // Keys pressed before the menu has the focus would go elsewhere.
  await page.waitFor("[role=menu]:focus-within");
  expect(await accessibilityFaults(page)).toEqual([]);
  for (const key of ["Home", "Enter"]) await page.press(key);
  await page.waitFor(`${await inStrip(page, "Orders")}:focus`);
  // A refresh, unlike the drag, does mount the page anew, and the typed text is gone.
  await expect.poll(typed).toBe("");

  await page.click(await inStrip(page, "Report"));
  // A frame of another process takes no clicks until it has been drawn.
  const wasClicked = () => page.evaluate(() => document.body.hasAttribute("data-clicked"));
  // Clicks again at every attempt. The attribute is never taken away, so one click that arrives is
  // enough.
  await expect.poll(() => page.click("iframe").then(wasClicked)).toBe(true);
  await page.press("Control+w");
  // The shortcut was pressed with the focus in the frame, and still closed Report; Stock, to its
  // right, takes over.
  await expectStrip(page, "#AI Stock* Orders");
});
