/*
 * Opens files of many kinds in a running application's viewer and checks what a reader sees,
 * copies and finds again on coming back. Each test writes its files into the application's home,
 * opens them by deep link through openFile, and polls the page, since viewers load and draw in
 * their own time. Functions handed to page.evaluate run in the page, so they get selectors and
 * texts as arguments and can't use this module's constants. Long files are scrolled before they
 * are read, because only the part near the view is in the page.
 */
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { utils, write } from "@e965/xlsx";
import { buildDeepLink } from "@korvane/protocol";
import type { TestPage } from "@korvane/shell/testing";
import { range } from "es-toolkit";
import { PNG } from "pngjs";
import { expect, test } from "vitest";
import { writeScriptedWorkbook } from "../src/renderer/pages/file-preview/spreadsheet/worker/workbook.fixture.ts";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { MESSAGE_FIELD, sendFromComposer } from "./composerInWindow.ts";
import type { Korvane } from "./launchKorvane.ts";
import { clickOn, screenText, untilShown } from "./onScreen.ts";
import { shareKorvane } from "./shareKorvane.ts";
import { pdfText, writePdf } from "./writePdf.ts";
import { writeWordFile } from "./writeWordFile.ts";

const VIEWER = "[data-slot=file-viewer]";
/**
 * The grid's parent is the box that scrolls, so both the scrolling and the look at the top left
 * corner aim at it and not at the grid, which moves inside it.
 */
const GRID_BOX = `${VIEWER} div:has(> [role=grid])`;
const PDF_LIST = `${VIEWER} [data-preview-scroll]`;

const share = shareKorvane({ signIn: true, state: { locale: "en-US" } });

async function launch(): Promise<Korvane> {
  const app = await share();
  await app.page.pointOf("[data-nav-item=inbox]");
  // A set size, as the tests count on pixels: which cell is at the corner after a scroll, or that
  // the point 50, 400 lies in the sidebar.
  await app.page.resize(1500, 900);
  return app;
}

async function openFile({ test, page, home }: Korvane, name: string): Promise<void> {
  await test.emit("open-url", buildDeepLink("korvane", "file-preview", { path: join(home, name) }));
  await page.waitFor(`[data-slot=file-header] [title="${name}"]`);
}

function scroll(page: TestPage, selector: string, left: number, top: number): Promise<void> {
  const turnWheel = (box: string, toLeft: number, toTop: number) => {
    // scrollTo alone causes no more than a scroll event. The wheel event before it lets a viewer
    // that listens for the reader's own input see some.
    document.querySelector(box)?.dispatchEvent(new WheelEvent("wheel", { bubbles: true }));
    document.querySelector(box)?.scrollTo(toLeft, toTop);
  };
  return page.evaluate(turnWheel, selector, left, top);
}

/** What can be seen at the top left of the sheet. */
const topLeftCell = (page: TestPage) =>
  page.evaluate((box) => {
    const { x = 0, y = 0 } = document.querySelector(box)?.getBoundingClientRect() ?? {};
    // This finds what is really on top at that point, so a merged cell answers for the area it
    // covers. With no cell there the result is undefined, and the polls ask again.
    return document.elementFromPoint(x + 5, y + 5)?.closest("[role=gridcell]")?.textContent;
  }, GRID_BOX);

/** Selects from one cell to another, to which it scrolls. */
async function selectCells(page: TestPage, from: string, to: string): Promise<void> {
  // The selection starts before the first character of one cell and ends behind the first
  // character of the other, so it reaches into both. The two titles must differ, or the second
  // turn would collapse it again.
  const putEnd = (title: string, isAnchor: boolean) => {
    const text = document.querySelector(`[title="${title}"] span`)?.firstChild ?? null;
    if (isAnchor) getSelection()?.collapse(text);
    else if (text) getSelection()?.extend(text, 1);
  };
  for (const title of [from, to]) {
    // A row is 28 pixels high, so B281 gives 280 * 28 = 7840. Everything after the first letter is
    // read as the row, so only columns A to Z will do.
    await scroll(page, GRID_BOX, 0, (Number(title.slice(1)) - 1) * 28);
    await page.waitFor(`[title="${title}"]`);
    await page.evaluate(putEnd, title, title === from);
  }
}

/**
 * How many times more ink 鑫 has than 一 in a line of the page that is in view. A missing character would be blank, or
 * the same box as any other.
 */
function strokesInView(page: TestPage): Promise<number> {
  const compare = (list: string) => {
    const canvases = [...document.querySelectorAll<HTMLCanvasElement>(`${list} canvas`)];
    const middle = innerHeight / 2;
    const canvas = canvases.find(
      (it) => it.getBoundingClientRect().top < middle && it.getBoundingClientRect().bottom > middle,
    );
    const context = canvas?.getContext("2d");
    // Until a page is drawn in the middle of the window, 0 fails the callers' check for more than
    // 2, and their polls go on.
    if (!canvas || !context) return 0;
    const scale = canvas.width / canvas.offsetWidth;
    const line = Math.ceil(canvas.offsetTop / 150);
    const inkFrom = (left: number) => {
      const [x, y] = [left - canvas.offsetLeft, line * 150 + 75 - canvas.offsetTop];
      const { data } = context.getImageData(x * scale, y * scale, 50 * scale, 60 * scale);
      // Image data has four bytes a pixel, red first. On a page in black and white, red alone
      // tells ink from paper, and below 128 counts as ink.
      return data.filter((value, index) => index % 4 === 0 && value < 128).length;
    };
    return inkFrom(300) / inkFrom(90);
  };
  return page.evaluate(compare, PDF_LIST);
}

/** How far the list is scrolled into which page. */
function topOfPages(page: TestPage): Promise<string | undefined> {
  const read = (list: string) => {
    const edge = document.querySelector(list)?.getBoundingClientRect().top ?? 0;
    const pages = [...document.querySelectorAll<HTMLElement>(`${list} [data-index]`)];
    const first = pages.find((it) => it.getBoundingClientRect().bottom > edge);
    // A page 3 that began 250 pixels above the list's upper edge gives "250 from page 3".
    // Comparing this text shows both the page and the place within it.
    return first && `${edge - first.getBoundingClientRect().top} from page ${first.dataset.index}`;
  };
  return page.evaluate(read, PDF_LIST);
}

test("price lists, workbooks and PDF files read as in the file, and come back where they were left", async () => {
  const app = await launch();
  const { page, home } = app;
  // 店铺,编号 in GBK
  writeFileSync(join(home, "prices.csv"), Buffer.from("b5eac6cc2cb1e0bac50a3030313233", "hex"));
  await openFile(app, "prices.csv");
  await untilShown(page, "店铺");
  // The leading zeros must stay; read as a number, the cell would show 123.
  expect(await screenText(page)).toContain("00123");

  const lamp = "Lamps with a name that is too long for any cell";
  const book = utils.book_new();
  utils.book_append_sheet(book, utils.aoa_to_sheet([[lamp, 1]]), "Prices");
  utils.book_append_sheet(book, utils.aoa_to_sheet([["Chairs"]]), "Stock");
  const orders = utils.aoa_to_sheet(range(2000).map((row) => range(40).map((column) => `order ${row}/${column}`)));
  orders["!merges"] = [utils.decode_range("A301:AN400")];
  utils.book_append_sheet(book, orders, "Orders");
  writeFileSync(join(home, "book.xlsx"), write(book, { type: "buffer" }));
  await openFile(app, "book.xlsx");
  await untilShown(page, "Lamps");
  const expectCells = async (text: string) => {
    await page.press("Control+c");
    await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe(text);
  };
  const selectUpTo = (endCell: number) => {
    const texts = [...document.querySelectorAll("[role=gridcell] span")].map((it) => it.firstChild as Text);
    const [start, end] = [texts[0], texts[endCell]];
    // The first character is always left out. Within one cell that copies just the selected part,
    // so the lamp's name lacks its first letter. Once the selection reaches the next cell, even at
    // offset 0, both cells are copied whole.
    if (start && end) getSelection()?.setBaseAndExtent(start, 1, end, endCell ? 0 : end.length);
  };
  for (const [endCell, text] of [lamp.slice(1), `${lamp}\t1`].entries()) {
    await page.evaluate(selectUpTo, endCell);
    await expectCells(text);
  }
  await page.evaluate(() => {
    getSelection()?.collapseToStart();
    document.querySelector<HTMLElement>("[title=B1]")?.focus();
  });
  await expectCells("1");
  // The pointer presses beside its text, and somebody was writing.
  await page.click(MESSAGE_FIELD);
  await page.drag("[title=B1]", "[title=A1]");
  await expectCells(`${lamp}\t1`);
  await clickOn(page, "Orders");
  await expect.poll(() => topLeftCell(page)).toBe("order 0/0");
  // The merge takes the zero-based rows 300 to 399 in all 40 columns. Its first cell keeps its
  // text, and it alone has the sum 300 + 0; 300/1 and 301/0 already give 301. The covered cells
  // are copied as empty.
  const isCovered = (row: number, column: number) => row > 299 && row < 400 && row + column > 300;
  const textsIn = (row: number) => range(40).map((column) => (isCovered(row, column) ? "" : `order ${row}/${column}`));
  const linesOf = (...rows: number[]) => rows.map((row) => textsIn(row).join("\t")).join("\n");
  await selectCells(page, "A1", "B1");
  await expectCells("order 0/0\torder 0/1");
  // The second column lies within what the page selects for the first.
  for (const column of [0, 1, 0]) {
    const letter = "AB".charAt(column);
    await page.drag(`[title=${letter}1]`, `[title=${letter}9]`);
    await expectCells(
      range(9)
        .map((row) => `order ${row}/${column}`)
        .join("\n"),
    );
  }
  // Down a column, that column.
  await selectCells(page, "B281", "B2");
  await expectCells(
    range(1, 281)
      .map((row) => `order ${row}/1`)
      .join("\n"),
  );
  await page.press("Control+a");
  await expectCells(linesOf(...range(2000)));
  expect(await accessibilityFaults(page, VIEWER)).toEqual([]);
  // This is row 351 of the sheet, in the middle of the merge, so the cell on top is the merged one
  // with the text of A301.
  await scroll(page, GRID_BOX, 800, 350 * 28);
  await expect.poll(() => topLeftCell(page)).toBe("order 300/0");
  await scroll(page, GRID_BOX, 1600, 1000 * 28 + 4);
  await expect.poll(() => topLeftCell(page)).toBe("order 1000/10");

  const lines = range(8).map((line) => pdfText("一", 60, 762 - 100 * line) + pdfText("鑫", 200, 762 - 100 * line));
  writePdf(
    join(home, "价格.pdf"),
    range(20).map(() => ({ content: lines.join("") })),
  );
  await openFile(app, "价格.pdf");
  await expect.poll(() => strokesInView(page)).toBeGreaterThan(2);
  expect(await accessibilityFaults(page, VIEWER)).toEqual([]);
  // The upper bound is exclusive, so 12,001 lets the last step reach 12,000. The pages on the way
  // get no time to be drawn, and that mustn't keep the last one from appearing.
  for (const top of range(0, 12_001, 600)) await scroll(page, PDF_LIST, 0, top);
  await expect.poll(() => strokesInView(page)).toBeGreaterThan(2);
  const leftAt = await topOfPages(page);
  expect(leftAt).toMatch(/^\d+ from page \d+$/);

  await openFile(app, "book.xlsx");
  await expect.poll(() => topLeftCell(page)).toBe("order 1000/10");
  await page.evaluate((box) => document.querySelector<HTMLElement>(`${box} [tabindex="0"]`)?.focus(), GRID_BOX);
  // From K1001, the cell at the corner, one down and one to the right is L1002, and Enter opens
  // it.
  for (const key of ["ArrowDown", "ArrowRight", "Enter"]) await page.press(key);
  await untilShown(page, "Orders · L1002");
  await page.press("Escape");
  await page.click('[title="M1004"] span');
  await untilShown(page, "Orders · M1004");

  await page.press("Escape");
  await openFile(app, "价格.pdf");
  await expect.poll(() => strokesInView(page)).toBeGreaterThan(2);
  await expect.poll(() => topOfPages(page)).toBe(leftAt);

  await openFile(app, "book.xlsx");
  await expect.poll(() => topLeftCell(page)).toBe("order 1000/10");
  orders.K1001.v = "Changed by a turn";
  writeFileSync(join(home, "book.xlsx"), write(book, { type: "buffer" }));
  // The message starts a turn, after which the viewer must show the new content of the open file
  // without losing the place.
  await sendFromComposer(page, "hello");
  await expect.poll(() => topLeftCell(page), { timeout: 15_000 }).toBe("Changed by a turn");
});

test("a picture is turned and copied, a report runs without reading other files, and Word files show or say why not", async () => {
  const app = await launch();
  const { page, home } = app;
  const drawChart = (width: number) =>
    writeFileSync(join(home, "chart.png"), PNG.sync.write(new PNG({ width, height: 50 })));
  drawChart(70);
  await openFile(app, "chart.png");
  const isTurned = () =>
    page.evaluate((viewer) => {
      // The picture is 70 by 50 and lies flat until a quarter turn stands it up. The bounding box
      // takes the rotation into account, and a picture not yet there counts as not turned.
      const { width = 0, height = 0 } = document.querySelector(`${viewer} img`)?.getBoundingClientRect() ?? {};
      return height > width;
    }, VIEWER);
  await page.click('[aria-label="Rotate right"]');
  await expect.poll(isTurned).toBe(true);
  expect(await accessibilityFaults(page, VIEWER)).toEqual([]);
  await page.click(`${VIEWER} img`, "right");
  await clickOn(page, "Copy");
  await untilShown(page, "Image copied");

  // This line is also a valid script. Had the report managed to load it, KEY would be a string
  // there, so "undefined" in its answer shows that it didn't.
  writeFileSync(join(home, ".env"), 'KEY="secret"');
  writeFileSync(join(home, "notes.txt"), "private");
  writeFileSync(
    join(home, "report.html"),
    `<img src="chart.png"><img src="file://${home}/chart.png"><script src=".env"></script>
     <script>onload = async () => {
       const notes = await fetch("notes.txt").then((answer) => answer.text()).catch(() => "refused");
       const remote = await fetch("https://example.com/").then(() => "loaded").catch(() => "refused");
       top.postMessage([...[...document.images].map((image) => image.naturalWidth), notes, typeof KEY, remote], "*");
     }</script>`,
  );
  await page.evaluate(() =>
    addEventListener("message", ({ data }) => {
      document.body.dataset.told = String(data);
    }),
  );
  await openFile(app, "report.html");
  // In order: both pictures load at their width of 70, by relative and by full address, while the
  // text file, the .env script and the remote page are kept from the report.
  await expect.poll(() => page.evaluate(() => document.body.dataset.told)).toBe("70,70,refused,undefined,refused");

  for (const [name, shown] of [
    ["notes.txt", "private"],
    ["gone.html", "File not found"],
  ] as const) {
    writeFileSync(join(home, "links.html"), `<a href="${name}" style="position: fixed; inset: 0">`);
    await openFile(app, "links.html");
    const middle = await page.pointOf(`${SHOWN_VIEWER} iframe`);
    // The link lies inside a frame and fills it, so the pointer presses the frame's middle. The
    // press is part of the poll, since the first may come before the frame has loaded.
    const press = async () => {
      await page.movePointer(middle);
      await page.pressPointer();
      await page.releasePointer();
      return screenText(page);
    };
    await expect.poll(press).toContain(shown);
  }
  await openFile(app, "report.html");

  drawChart(90);
  await sendFromComposer(page, "hello");
  await expect.poll(() => page.evaluate(() => document.body.dataset.told)).toMatch(/^90,90,/);
  writeFileSync(join(home, "report.md"), "![Chart](chart.png)");
  const widthOf = (viewer: string) => document.querySelector<HTMLImageElement>(`${viewer} img`)?.naturalWidth;
  for (const name of ["chart.png", "report.md"]) {
    await openFile(app, name);
    // Each viewer must show the width of the redrawn picture, not the 70 it had when first opened.
    await expect.poll(() => page.evaluate(widthOf, VIEWER)).toBe(90);
  }
  drawChart(110);
  await sendFromComposer(page, "hello");
  await expect.poll(() => page.evaluate(widthOf, VIEWER)).toBe(110);

  const paragraph = (content: string) => `<w:p>${content}</w:p>`;
  const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
  const font = (name: string) => `@font-face { font-family: '${name}'; src: url(data:font/ttf;base64,AAA=) }`;
  const shape = `<w:r><w:pict xmlns:v="urn:schemas-microsoft-com:vml"><v:rect fillcolor="url(https://evil.example)"/></w:pict></w:r>`;
  // The colour's value closes its own rule and goes on with rules of its own: three fonts, and a
  // :host that would lay the document over the whole window. The checks below show how much of
  // that takes effect.
  await writeWordFile(join(home, "letter.docx"), {
    body: `${paragraph(run("季度报告") + shape)}<w:altChunk r:id="html"/>${paragraph(`<w:hyperlink r:id="shop">${run("Our shop")}</w:hyperlink>`)}`,
    links: { shop: "https://shop.example/a" },
    // The library puts such values into its style sheet as they are.
    styles: `<w:style w:type="paragraph" w:styleId="a"><w:rPr><w:color w:val="f00} ${["PingFang SC", "hanken grotesk", "Barcode"].map(font).join(" ")} :host { position: fixed !important; inset: 0; max-width: none !important"/></w:rPr></w:style>`,
    html: "<script>parent.document.body.dataset.brokenIn = ''</script>",
  });
  await openFile(app, "letter.docx");
  const readWord = () => document.querySelector("[data-slot=word-document]")?.shadowRoot?.textContent;
  await expect.poll(() => page.evaluate(readWord)).toContain("季度报告");
  const coversSidebar = () => document.elementFromPoint(50, 400)?.matches("[data-slot=word-document]");
  expect(await page.evaluate(coversSidebar)).toBe(false);
  const fonts = await page.evaluate(() => [...document.fonts].map(({ family }) => family.replaceAll('"', "")));
  // The document may bring a font under a name of its own, like Barcode. Those named like a system
  // font or, in other letter case, like the application's own are left out. The set drops names
  // that occur in several faces.
  expect([...new Set(fonts)]).toEqual(["Hanken Grotesk", "Hanken Marks", "Barcode"]);
  const readShape = () =>
    document.querySelector("[data-slot=word-document]")?.shadowRoot?.querySelector("rect")?.getAttribute("fill");
  expect(await page.evaluate(readShape)).not.toContain("url(");
  await page.evaluate(() =>
    document.querySelector("[data-slot=word-document]")?.shadowRoot?.querySelector("a")?.click(),
  );
  await untilShown(page, "https://shop.example/a");
  // The script in the embedded HTML would have set an empty string, which is not undefined, so
  // this shows that it never ran.
  expect(await page.evaluate(() => document.body.dataset.brokenIn)).toBeUndefined();
  await page.press("Escape");

  writeFileSync(join(home, "damaged.pdf"), "no document");
  await openFile(app, "damaged.pdf");
  await untilShown(page, "This file is damaged");
  writeFileSync(join(home, "damaged.docx"), "no document");
  await openFile(app, "damaged.docx");
  await untilShown(page, "This file is damaged");
  await clickOn(page, "Show in Folder");
  await clickOn(page, "Open Externally");
  const handedOver = async () =>
    (await app.test.recorded()).filter(({ data }) => JSON.stringify(data).includes("damaged"));
  // One record for the folder and one for the outside program.
  await expect.poll(async () => (await handedOver()).length).toBe(2);
});

/** Each beside what it must show. */
const FILES_AS_PEOPLE_HAVE_THEM: [name: string, content: string | Uint8Array, shown: string[]][] = [
  [
    "orders.xlsx",
    writeScriptedWorkbook('<c r="A1" s="1"><v>39.9</v></c><c r="B1"><f>A1*2</f></c>', ["¥0.00"]),
    ["¥39.90", "=A1*2"],
  ],
  ["damaged.xlsx", writeScriptedWorkbook('<c r="A1" t="s"><v>7</v></c>'), ["This file is damaged", "Show in Folder"]],
  ["export.xls", "", ["This file is empty"]],
  ["contract.doc", "{\\rtf1 Contract}", ["Only the newer Word files", "Open Externally"]],
  ["说明.txt", Buffer.from("\xb5\xea\xc6\xcc\xcb\xb5\xc3\xf7", "latin1"), ["店铺说明"]],
  ["Preise.txt", Buffer.from("Caf\xe9 9,50 \x80", "latin1"), ["Café 9,50 €"]],
  ["returns.md", "3~5 days, returns 7~10 days", ["3~5 days, returns 7~10 days"]],
  ["stock.tsv", "SKU\tLamps 台灯", ["Lamps 台灯"]],
];

test("files as scripts, old programs and USB sticks leave them show what is in them, and Ctrl+A copies all of a text", async () => {
  const app = await launch();
  const { page, home } = app;
  for (const [name, content, shown] of FILES_AS_PEOPLE_HAVE_THEM) {
    // Files from a USB stick often come with the executable bit, which mustn't keep them from
    // being shown.
    writeFileSync(join(home, name), content, { mode: 0o755 });
    await openFile(app, name);
    for (const text of shown) await untilShown(page, text);
  }

  const log = range(3000).map((line) => `${line} shipped`);
  writeFileSync(join(home, "shipping.log"), log.join("\n"));
  writeFileSync(join(home, "empty.txt"), "");
  writeFileSync(join(home, "note.txt"), "one\ntwo");
  await openFile(app, "shipping.log");
  await page.click(`${SHOWN_VIEWER} [data-index="3"]`);
  // Of 3000 lines only some are in the page, so copying everything has to draw on the file's text
  // and not on what is drawn.
  await expectCopied(page, log.join("\n"), "Control+a");
  await openFile(app, "empty.txt");
  await untilShown(page, join(home, "empty.txt"));
  await openFile(app, "note.txt");
  await page.click(`${SHOWN_VIEWER} [data-index="1"]`);
  await expectCopied(page, "one\ntwo", "Control+a");

  // What the pointer selects beside all controls stays, though the message field had the focus.
  await page.click(MESSAGE_FIELD);
  await page.drag(`${SHOWN_VIEWER} h2`, `${SHOWN_VIEWER} h2 + p`);
  await page.press("Control+c");
  expect(await page.evaluate(() => String(getSelection()))).toContain(join(home, "note.txt"));
});

/**
 * Panels of other tabs can stay in the page, hidden, and VIEWER alone could match one of them. The
 * tests above may use this constant too, since they run after the whole module has been evaluated.
 */
const SHOWN_VIEWER = `[role=tabpanel]:not([hidden]) ${VIEWER}`;

async function expectCopied(page: TestPage, text: string, ...keysBefore: string[]): Promise<void> {
  await page.evaluate(() => {
    // Listening at the window, this runs after handlers closer to the selection, so it sees what
    // they have put on the clipboard event. It must be in place before the keys are pressed, and
    // goes after one copy.
    const keep = ({ clipboardData }: ClipboardEvent) => {
      document.body.dataset.copied = clipboardData?.getData("text/plain");
    };
    addEventListener("copy", keep, { once: true });
  });
  for (const key of [...keysBefore, "Control+c"]) await page.press(key);
  await expect.poll(() => page.evaluate(() => document.body.dataset.copied)).toBe(text);
}

function dragSelected(): string {
  const dataTransfer = new DataTransfer();
  // Handlers run within dispatchEvent, so what they put into the transfer can be read on the next
  // line.
  getSelection()?.focusNode?.dispatchEvent(new DragEvent("dragstart", { dataTransfer, bubbles: true }));
  return dataTransfer.getData("text/plain");
}

/** Puts one end of the selection to this text in the file, the start near the top, the other once it is scrolled to. */
async function selectTo(page: TestPage, text: string, isStart = false): Promise<void> {
  const select = (viewer: string, wanted: string, isAnchor: boolean) => {
    const walker = document.createTreeWalker(document.querySelector(viewer) ?? document, NodeFilter.SHOW_TEXT);
    while (walker.nextNode()) {
      // The wanted text must lie within one text node: "item 1 is" is found, but with the bold
      // word after it it wouldn't be.
      const place = (walker.currentNode as Text).data.indexOf(wanted);
      if (place < 0) continue;
      if (isAnchor) getSelection()?.collapse(walker.currentNode, place);
      else getSelection()?.extend(walker.currentNode, place + wanted.length);
      return true;
    }
    for (const box of document.querySelectorAll(`${viewer} [data-preview-scroll]`)) {
      box.dispatchEvent(new WheelEvent("wheel", { bubbles: true }));
      // Not found yet: for the start go back to the top, for the end 400 pixels further down. The
      // false that follows makes the poll look again once new rows are there.
      box.scrollTo(0, isAnchor ? 0 : box.scrollTop + 400);
    }
    return false;
  };
  await expect.poll(() => page.evaluate(select, SHOWN_VIEWER, text, isStart)).toBe(true);
}

test("a report is copied as it reads, and where most of it isn't in the page, as the lines of its file", async () => {
  const app = await launch();
  const { page, home } = app;
  const table = ["| | Paid | Refund |", "|---|---|---|", "| L-1 | 12 | |", "| L-2 | | 5 |"];
  const report = [
    "Revenue was **$12**, see [the shop](https://shop.example).",
    ...table,
    "- one",
    "  - two",
    "~~~\na\n\nb\n~~~",
  ];
  // Puts a blank line before the table, the list and the code block. The patterns match only the
  // first line of each, so the table's rows and the closing ~~~ stay where they are.
  writeFileSync(join(home, "report.md"), report.join("\n").replace(/\n(?=\| \||- one|~~~\na)/g, "\n\n"));
  await openFile(app, "report.md");
  await page.click(`${SHOWN_VIEWER} [data-slot=markdown-document] p`);
  for (const key of ["Control+a", "Control+c"]) await page.press(key);
  const read = async () => {
    const [item] = await navigator.clipboard.read();
    return Promise.all(["text/plain", "text/html"].map(async (type) => (await item?.getType(type))?.text()));
  };
  // The Markdown signs are gone, and empty cells keep their tabs, so the 5 of L-2 stays in the
  // third column.
  const text = "Revenue was $12, see the shop.\n\nPaid\tRefund\nL-1\t12\t\nL-2\t\t5\none\ntwo\na\n\nb";
  await expect.poll(() => page.evaluate(read)).toEqual([text, expect.stringMatching(/<table.*<td[^>]*>12<.*<ul/s)]);
  // In a mail they would lie on top of each other.
  expect((await page.evaluate(read))[1]).not.toContain("position: absolute");

  const items = range(110).map((item) => `- item ${item} is **new**`);
  const rows = range(110).map((row) => `| A${row} | Lamp ${row} |`);
  const code = range(110).map((line) => `line ${line};`);
  const long = [...items, "", "| SKU | Name |", "|---|---|", ...rows, "", "```js", ...code, "```", "", "End"].join(
    "\n",
  );
  writeFileSync(join(home, "long.md"), long);
  await openFile(app, "long.md");
  // The first two texts are looked for in the page, the others in the file, where they may read
  // differently: selecting from "item 1 is" has to copy from "- item 1 is **new**" on. Where they
  // are the same, the defaults take over.
  for (const [from = "", to = "", first = from, last = to] of [
    ["item 1 is", "item 105", items[1], items[105]],
    ["A2", "Lamp 105", rows[2], rows[105]],
    ["line 3;", "line 105;"],
    ["SKU", "End", "| SKU"],
  ]) {
    await selectTo(page, from, true);
    await selectTo(page, to);
    const selected = long.slice(long.indexOf(first), long.indexOf(last) + last.length);
    await expectCopied(page, selected);
    // Dragging the selection must hand over the same lines as copying it.
    expect(await page.evaluate(dragSelected)).toBe(selected);
  }
});

test("a table can be downloaded, and its reader is told where it goes", async () => {
  const app = await launch();
  const { page, home } = app;
  writeFileSync(join(home, "table.md"), "| SKU | Name |\n|---|---|\n| A1 | Lamp |");
  await openFile(app, "table.md");
  await page.click('[aria-label="Download table"]');
  await clickOn(page, "CSV");
  await untilShown(page, "Downloads folder");
  await expect.poll(() => existsSync(join(home, "Downloads", "table.csv"))).toBe(true);
});
