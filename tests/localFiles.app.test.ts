/*
 * Drives the built application from outside and checks how it shows, reads and guards files on the
 * user's disk. The viewer tests write a file into the application's home, open it through a deep
 * link and poll the page until its text, scroll position or notice is as expected. Other tests
 * call the preview API directly, or load a file's address into a player or a frame. The helpers
 * read and move the viewer's list from inside the page. One test adds a local server that records
 * whatever reaches it, and the last kills the main process to see what survives.
 */
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { appendFileSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { type AddressInfo, createServer } from "node:net";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { buildDeepLink } from "@korvane/protocol";
import type { TestPage } from "@korvane/shell/testing";
import { range } from "es-toolkit";
import { PNG } from "pngjs";
import { expect, onTestFinished, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { sendFromComposer } from "./composerInWindow.ts";
import type { Korvane } from "./launchKorvane.ts";
import { clickOn, screenText, untilShown } from "./onScreen.ts";
import { loadableAddressOf, messageFromFrame } from "./previewFrames.ts";
import { untilReady } from "./processWatching.ts";
import { shareKorvane } from "./shareKorvane.ts";

const VIEWER = "[data-slot=file-viewer]";
const LIST = `${VIEWER} [data-preview-scroll]`;

const share = shareKorvane({ signIn: true, state: { secureStorage: true } });

/**
 * Waits for the navigation before resizing, so the page is up by then. The width of 1500 leaves
 * narrow() something to take away when it goes to 1180.
 */
async function launchWide(locale: string): Promise<Korvane> {
  const app = await share({ locale });
  await app.page.pointOf("[data-nav-item=inbox]");
  await app.page.resize(1500, 900);
  return app;
}

/**
 * Returns once the path is on the screen, which says nothing yet about the content. Callers
 * therefore wait for what they expect inside the file.
 */
async function openFile({ test, page }: Korvane, path: string): Promise<void> {
  await test.emit("open-url", buildDeepLink("korvane", "file-preview", { path }));
  await untilShown(page, path);
}

function scroll(page: TestPage, selector: string, top: number): Promise<void> {
  const turnWheel = (box: string, to: number) => {
    // A scrollTo from a script fires no wheel event, so one is dispatched first: a wheel listener
    // on the box or above it runs before the position changes.
    document.querySelector(box)?.dispatchEvent(new WheelEvent("wheel", { bubbles: true }));
    document.querySelector(box)?.scrollTo({ top: to });
  };
  return page.evaluate(turnWheel, selector, top);
}

/** The text of the first row that reaches below the list's padding. */
function topRow(page: TestPage): Promise<string> {
  const read = (list: string) => {
    const box = document.querySelector(list);
    // An empty string lets polling callers try again until the list is there.
    if (!box) return "";
    const edge = box.getBoundingClientRect().top + Number.parseFloat(getComputedStyle(box).paddingTop);
    const rows = [...(box.firstElementChild?.children ?? [])];
    // The pixel of tolerance absorbs fractional positions. With the edge at 100, a row from 80 to
    // 101 counts as scrolled away, and the next, from 101 to 121, is the top row. If that one
    // began at 110 instead, there would be a gap at the edge and the result would be empty.
    const row = rows.find((it) => it.getBoundingClientRect().bottom > edge + 1);
    return row && row.getBoundingClientRect().top <= edge + 1 ? row.textContent : "";
  };
  return page.evaluate(read, LIST);
}

const listWidth = (page: TestPage) => page.evaluate((list) => document.querySelector(list)?.clientWidth, LIST);

/**
 * Waits until the list itself has another width, so that what the caller reads next belongs to the
 * new layout. It needs an open list: without one both widths are undefined and the poll runs out.
 */
async function narrow(page: TestPage): Promise<void> {
  const before = await listWidth(page);
  await page.resize(1180, 900);
  await expect.poll(() => listWidth(page)).not.toBe(before);
}

test("a long log keeps its line, a neighbour opens from the breadcrumb, and a file that is gone says so", async () => {
  const app = await launchWide("en-US");
  const { page, home } = app;
  const [log, notes] = [join(home, "out/orders.log"), join(home, "out/notes.yml")];
  mkdirSync(join(home, "out"));
  writeFileSync(
    log,
    range(33_000)
      .map((line) => `line ${line}: the order was packed, labelled, weighed and handed to the carrier at the gate\n`)
      .join(""),
  );
  writeFileSync(notes, "store: Acme\n");

  await openFile(app, log);
  await untilShown(page, "Truncated preview");
  await expect.poll(() => topRow(page)).toMatch(/^line 0:/);
  await scroll(page, LIST, 200_010);
  await expect.poll(() => topRow(page)).toMatch(/^line \d{4}:/);
  // The number of the line on top, such as 4321, is what the steps after the detour and the resize
  // look for again.
  const [line] = (await topRow(page)).split(":");
  // However long the log is, only a small window of its rows may be in the document.
  expect(await page.evaluate((list) => document.querySelectorAll(`${list} [data-index]`).length, LIST)).toBeLessThan(
    60,
  );

  await page.click("[data-slot=file-header] button[title=out]");
  await page.pointOf('[data-slot=popover-content] [title="notes.yml"]');
  expect(await accessibilityFaults(page)).toEqual([]);
  await clickOn(page, "notes.yml");
  await untilShown(page, "store: Acme");
  // Opened a second time and unchanged, the log must come back at the line where it was left.
  await openFile(app, log);
  await expect.poll(() => topRow(page)).toContain(`${line}:`);
  await narrow(page);
  // The lines no longer fit a row.
  await expect.poll(() => topRow(page)).toMatch(new RegExp(`^${line}:[^\\n]*$`));

  // The answer to the save dialog is laid down before the click that brings the dialog up.
  await app.test.answer("save", join(home, "copy.log"));
  await clickOn(page, "Open");
  await clickOn(page, "Save as...");
  await untilShown(page, "File saved");
  // The log has 2,958,890 bytes: 33,000 lines of 85 characters plus the digits of their numbers. A
  // copy of the truncated preview alone would fall short of this limit.
  expect(readFileSync(join(home, "copy.log")).length).toBeGreaterThan(2_800_000);

  rmSync(notes);
  await clickOn(page, "notes.yml");
  await untilShown(page, "File not found");
  appendFileSync(log, "one more\n");
  await openFile(app, log);
  await expect.poll(() => topRow(page)).toMatch(/^line 0:/);
});

test("a Chinese report shows its pictures, its contents links scroll, and a web link asks first", async () => {
  const app = await launchWide("zh-CN");
  const { page, home } = app;
  const report = join(home, "周报.md");
  // The space and the Chinese characters test how the picture's path is resolved. In the Markdown
  // below, the angle brackets are what allows a space in the address.
  mkdirSync(join(home, "图 片"));
  writeFileSync(
    join(home, "图 片/销量.svg"),
    '<svg xmlns="http://www.w3.org/2000/svg" width="240" height="40"><rect width="240" height="40" fill="teal"/></svg>',
  );
  const filler = (count: number) =>
    range(count).map((it) => `第 ${it} 段。${"本周销量稳步上升，库存充足。".repeat(9)}`);
  // Only row 0 has the cell that spans 200 rows; in the rows after it the order is the single
  // cell.
  const rows = range(300).map((row) => `<tr>${row ? "" : '<td rowspan="200">华东</td>'}<td>订单 ${row}</td></tr>`);
  // The contents link leaves out the "、" of its heading, so it works only if the heading's anchor
  // is formed without that mark. The 300 paragraphs between them put the heading far outside the
  // first screen.
  const blocks = [
    "# 销售周报",
    "- [库存情况](#二库存情况)\n  - 华东 `SKU-1`\n- [店铺](https://shop.example/a)",
    "![销量](<图 片/销量.svg>)",
    "> **注意：**数据截至周五。",
    "| 商品 | 销量 |\n| --- | --: |\n| 台灯 | 120 |",
    "```sql\nSELECT *\nFROM orders\n```",
    ...filler(300),
    "## 二、库存情况",
    `<table>${rows.join("")}</table>`,
    ...filler(30),
  ];
  writeFileSync(report, blocks.join("\n\n"));
  writeFileSync(join(home, "other.txt"), "other");

  await openFile(app, report);
  // The natural width is 240 only once the picture has really loaded. It is 0 for a broken one and
  // undefined while there is no image.
  const pictureWidth = (viewer: string) => document.querySelector<HTMLImageElement>(`${viewer} img`)?.naturalWidth;
  await expect.poll(() => page.evaluate(pictureWidth, VIEWER)).toBe(240);
  expect(await accessibilityFaults(page, VIEWER)).toEqual([]);

  // Records without an address add nothing to the list.
  const opened = async () => (await app.test.recorded()).flatMap(({ data }) => data.url ?? []);
  await clickOn(page, "店铺");
  await untilShown(page, "https://shop.example/a");
  expect(await opened()).not.toContain("https://shop.example/a");
  // The confirming button is found by its structure, not its text: last among its siblings, with
  // an icon and without a label of its own.
  await page.click("[role=dialog] button:last-child:has(svg):not([aria-label])");
  await expect.poll(opened).toContain("https://shop.example/a");

  await clickOn(page, "库存情况");
  await untilShown(page, "订单 0");
  await expect.poll(() => topRow(page)).toBe("二、库存情况");
  // The table scrolls in a box of its own. At 7,200 pixels down, row 0 is far above, yet the
  // region it declares spans rows 0 to 199 and so must still be readable beside order 152.
  await scroll(page, `${VIEWER} div:has(> [role=table])`, 150 * 48);
  await untilShown(page, "订单 152");
  expect(await screenText(page)).toContain("华东");

  // Switches between two widths and finally clears the inline one. An error of a few pixels at a
  // change of width would add up over the rounds and push the heading from the top.
  await page.evaluate(async (list) => {
    const box = document.querySelector<HTMLElement>(list);
    for (const width of ["705px", "667px", "705px", "667px", ""]) {
      box?.style.setProperty("width", width);
      // The list comes to rest: its next width finds it no longer scrolling.
      await new Promise((resolve) => setTimeout(resolve, 400));
    }
  }, LIST);
  // No polling here: the last pause has passed, so the position must already be right.
  expect(await topRow(page)).toBe("二、库存情况");

  await narrow(page);
  await expect.poll(() => topRow(page)).toBe("二、库存情况");
  await openFile(app, join(home, "other.txt"));
  // Coming back restores both positions, that of the document and that of the table inside it.
  await openFile(app, report);
  await expect.poll(() => topRow(page)).toBe("二、库存情况");
  await untilShown(page, "订单 152");
});

test("a link to the end of what has been read of a long document so far still gets its heading to the top", async () => {
  const app = await launchWide("en-US");
  const { page, home } = app;
  const paragraphs = (count: number) => range(count).map((it) => `Paragraph ${it}. ${"Sales rose. ".repeat(20)}`);
  const report = join(home, "long.md");
  const blocks = ["[See the stock](#stock)", ...paragraphs(20), "## Stock", ...paragraphs(60)];
  writeFileSync(report, blocks.join("\n\n"));
  // Null asks for the blocks after the first.
  await page.evaluate(() => {
    const { postMessage } = Worker.prototype;
    // Holds back the page's null messages to its workers until a "go-on" event, which freezes the
    // document after its first part. Other messages pass at once. The patch has to be in place
    // before the file is opened.
    Worker.prototype.postMessage = function (message: unknown) {
      const send = () => postMessage.call(this, message);
      if (message === null) addEventListener("go-on", send, { once: true });
      else send();
    };
  });

  await openFile(app, report);
  await clickOn(page, "See the stock");
  await untilShown(page, "Paragraph 3.");
  // The heading is already there but can't reach the top, because too little text follows it to
  // scroll that far.
  await page.waitFor(`${LIST} h2`);
  expect(await topRow(page)).not.toBe("Stock");
  await page.evaluate(async () => {
    // By then the list has come to rest.
    await new Promise((resolve) => setTimeout(resolve, 500));
    // Keeps firing, because a later null message waits for an event of its own; a single event
    // would release only those already held.
    setInterval(() => dispatchEvent(new Event("go-on")));
  });
  // Nobody clicks again: the first click must still take effect once more text has arrived below
  // the heading.
  await expect.poll(() => topRow(page)).toBe("Stock");
});

test("large tables and logs are read in parts", async () => {
  const app = await share();
  const [table, log] = [join(app.home, "orders.csv"), join(app.home, "run.log")];
  writeFileSync(table, `order,sku\n${Array.from({ length: 1_000_000 }, (_, order) => `${order},007\n`).join("")}`);
  writeFileSync(log, "a line\n".repeat(450_000));

  // The first page, one from the middle and the last. Page 10,000 starts at order 999,900 and is
  // still full. The sku has to stay the text "007", not become the number 7.
  for (const page of [1, 5000, 10_000]) {
    const { rows, totalRows } = await app.page.call("filePreviewAPI.readCsvPage", table, { page });
    expect([totalRows, rows.length, rows[0]]).toEqual([1_000_000, 100, { order: (page - 1) * 100, sku: "007" }]);
  }
  const { content, truncated } = await app.page.call("filePreviewAPI.readText", log);
  // The log has 450,000 times 7, so 3,150,000 characters, of which the first 1,048,576 come back.
  expect([content.length, truncated]).toEqual([1_048_576, true]);
});

test("a video seeks and has a thumbnail", async () => {
  const app = await share();
  const video = join(app.home, "商品 video.webm");
  // Needs ffmpeg on the machine and throws without it. The clip lasts 8 seconds, so second 6 lies
  // well inside it.
  execFileSync("ffmpeg", ["-v", "error", "-f", "lavfi", "-i", "testsrc=duration=8:size=160x90:rate=5", video]);
  await untilReady(app);

  const seen = await app.page.evaluate(
    async (src: string) => {
      // A time set before anything has loaded becomes the start position, and the player seeks
      // there as soon as it knows the video's length.
      const player = Object.assign(document.createElement("video"), { src, currentTime: 6 });
      // The parameters bear the names of the handlers, so the shorthand makes "seeked" resolve the
      // promise and "error" reject it.
      await new Promise((onseeked, onerror) => Object.assign(player, { onseeked, onerror }));
      // The parameter is joined with "&", so the address must already carry a query.
      const thumbnail = Object.assign(new Image(), { src: `${src}&thumbnail=video` });
      await thumbnail.decode();
      return { at: player.currentTime, hasThumbnail: thumbnail.naturalWidth > 0 };
    },
    await loadableAddressOf(app, video),
  );
  expect(seen).toEqual({ at: 6, hasThumbnail: true });
});

test("a previewed report shows its pictures, and can't read the file beside it", async () => {
  const app = await share();
  const picture = join(app.home, "chart 1.png");
  const notes = join(app.home, "notes.txt");
  const report = join(app.home, "report.html");
  writeFileSync(picture, PNG.sync.write(new PNG({ width: 7, height: 5 })));
  writeFileSync(notes, "private");
  // The same picture is named in three ways: relative, as an absolute path and as a file URL. Both
  // attempts on the notes are async functions, so that even an exception on touching the other
  // frame's document becomes a rejection and is told as "refused".
  writeFileSync(
    report,
    `<img src="chart 1.png"><img src="${picture}"><img src="${pathToFileURL(picture)}"><iframe src="notes.txt"></iframe>
     <script>onload = async () => {
       const attempts = [async () => (await fetch("notes.txt")).text(), async () => frames[0].document.body.innerText];
       const read = await Promise.all(attempts.map((attempt) => attempt().catch(() => "refused")));
       parent.postMessage({ widths: [...document.images].map((image) => image.naturalWidth), read }, "*");
     };</script>`,
  );

  const told = await messageFromFrame(app, await loadableAddressOf(app, report), "allow-scripts");
  // A picture that failed to load would report 0 instead of 7.
  expect(told).toEqual({ widths: [7, 7, 7], read: ["refused", "refused"] });
  const byThePage = async (address: string) => (await fetch(address)).text();
  // The counterpart: the application's own page can read the notes at their address, so the
  // refusals above aren't due to a missing file.
  expect(await app.page.evaluate(byThePage, await loadableAddressOf(app, notes))).toBe("private");
});

/** Presses into the previewed page, as often as it takes: a frame that has just moved, as for a notice, gets no clicks. */
async function pressUntilShown(page: TestPage, text: string): Promise<void> {
  const press = async () => {
    // Looks before it clicks, so that no further press follows once the text is there.
    if (!(await screenText(page)).includes(text)) await page.click(`${VIEWER} iframe`);
    return screenText(page);
  };
  await expect.poll(press, { interval: 1_000 }).toContain(text);
}

test("a previewed page reaches nobody until its reader lets it, and keeps that; its links ask first", async () => {
  const app = await launchWide("en-US");
  const { page, home } = app;
  const heard: unknown[] = [];
  const stranger = createServer((socket) => {
    // Noted before any data arrives, because a preconnect opens a connection without sending a
    // request.
    heard.push("a connection");
    // Without a listener, a connection that breaks off would throw in the test's process.
    socket.on("error", () => {});
    socket.on("data", (data) => {
      // From "GET /chart.js HTTP/1.1" this keeps "/chart.js".
      heard.push(String(data).split(" ")[1]);
      socket.end("HTTP/1.1 404\r\n\r\n");
    });
  });
  await once(stranger.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void stranger.close());
  const { port } = stranger.address() as AddressInfo;
  // Before that, a frame of another process takes no clicks.
  const tellWhenDrawn = (name: string) => `<script>
    requestAnimationFrame(() => requestAnimationFrame(() => parent.postMessage("${name}", "*")));
  </script>`;
  // Three ways out are tried: a preconnect, a TURN server over TCP and a module import. The link
  // covers the whole page, so a click anywhere in the frame hits it.
  const report = join(home, "sales.html");
  writeFileSync(
    report,
    `<link rel="preconnect" href="http://127.0.0.1:${port}">
     <a href="https://shop.example/?all=sales" style="position: fixed; inset: 0">Sales</a>
     <script>
       const call = new RTCPeerConnection({
         iceServers: [{ urls: "turn:127.0.0.1:${port}?transport=tcp", username: "all sales", credential: "-" }],
       });
       call.createDataChannel("sales");
       call.setLocalDescription();
     </script>
     ${tellWhenDrawn("sales")}
     <script type="module">import "http://127.0.0.1:${port}/chart.js";</script>`,
  );
  writeFileSync(
    join(home, "shops.html"),
    `<button style="position: fixed; inset: 0">Show the map</button>
     <script>
       const map = Object.assign(document.createElement("iframe"), { src: "https://maps.example/" });
       document.querySelector("button").onclick = () => document.body.append(map);
     </script>
     ${tellWhenDrawn("shops")}`,
  );

  // Turns the frames' messages into an attribute that waitFor can select. The latest message
  // replaces the one before, which is why the pages send different names.
  await page.evaluate(() =>
    addEventListener("message", ({ data }) => Object.assign(document.body.dataset, { drawn: data })),
  );
  await openFile(app, report);
  await untilShown(page, "Load it");
  await page.waitFor("[data-drawn=sales]");
  await pressUntilShown(page, "https://shop.example/?all=sales");
  await page.press("Escape");
  // Not even a bare connection may have been made, neither on loading nor by the click on the
  // link.
  expect(heard).toEqual([]);

  await clickOn(page, "Load it");
  await expect.poll(() => heard).toContain("/chart.js");
  // Emptied in place, since the server's handlers go on writing to this same array.
  heard.length = 0;
  await openFile(app, join(home, "shops.html"));
  await page.waitFor("[data-drawn=shops]");
  // This page wants the network only after its button is pressed. The consent given to the sales
  // report doesn't cover it.
  await pressUntilShown(page, "Load it");
  expect(await screenText(page)).not.toContain("maps.example");
  // The consent is remembered for the unchanged report: it loads its script without asking again.
  await openFile(app, report);
  await expect.poll(() => heard).toContain("/chart.js");
  expect(await screenText(page)).not.toContain("Load it");
  // With new content under the same path the consent no longer holds: the notice returns and the
  // new script isn't fetched.
  writeFileSync(report, `<script src="http://127.0.0.1:${port}/orders.js"></script>`);
  await sendFromComposer(page, "hello");
  await untilShown(page, "Load it");
  expect(heard).not.toContain("/orders.js");

  // Here the script sits in a nested frame with a data address, which must raise the notice just
  // the same.
  const map = `<script src="http://127.0.0.1:${port}/map.js"></script>`;
  writeFileSync(
    join(home, "notebook.html"),
    `<iframe src="data:text/html;base64,${btoa(map)}"></iframe>
     <button style="position: fixed; inset: 0" onclick="location = 'https://shop.example/order/7'">Order 7</button>
     ${tellWhenDrawn("notebook")}`,
  );
  await openFile(app, join(home, "notebook.html"));
  await untilShown(page, "Load it");
  await page.waitFor("[data-drawn=notebook]");
  await pressUntilShown(page, "https://shop.example/order/7");
  await page.press("Escape");

  const mail = "mailto:ann@shop.example?subject=Order%207";
  writeFileSync(
    join(home, "contact.html"),
    `<a href="${mail}" style="position: fixed; inset: 0">Write to us</a>${tellWhenDrawn("contact")}`,
  );
  await openFile(app, join(home, "contact.html"));
  await page.waitFor("[data-drawn=contact]");
  await pressUntilShown(page, mail);
});

test("a draft that was saved before a kill is there after the restart", async () => {
  const app = await share();
  const key = { scope: { accountId: "a1", companyId: "c1" }, draftKey: "new" };
  const draft = { version: 2, text: "Raise the bids for 保温杯" };
  await app.page.call("chatComposerDraftAPI.save", { ...key, draft });
  // SIGKILL can't be caught, so nothing can be written on the way out. What the next launch finds
  // was stored by the time save() returned.
  process.kill(await app.mainPid(), "SIGKILL");
  // The old process must be gone before another one starts in the same home.
  await app.exited;

  const next = await app.launchAgain();
  expect(await next.page.call("chatComposerDraftAPI.load", key)).toEqual(draft);
});
