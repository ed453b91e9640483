import { execFileSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { PNG } from "pngjs";
import { expect, test } from "vitest";
import { loadableAddressOf, messageFromFrame } from "./previewFrames.ts";
import { untilReady } from "./processWatching.ts";
import { shareKorvane } from "./shareKorvane.ts";

const launch = shareKorvane({ state: { secureStorage: true } });

test("large tables and logs are read in parts", async () => {
  const app = await launch();
  const [table, log] = [join(app.home, "orders.csv"), join(app.home, "run.log")];
  writeFileSync(table, `order,sku\n${Array.from({ length: 1_000_000 }, (_, order) => `${order},007\n`).join("")}`);
  writeFileSync(log, "a line\n".repeat(450_000));

  for (const page of [1, 5000, 10_000]) {
    const { rows, totalRows } = await app.page.call("filePreviewAPI.readCsvPage", table, { page });
    expect([totalRows, rows.length, rows[0]]).toEqual([1_000_000, 100, { order: (page - 1) * 100, sku: "007" }]);
  }
  const { content, truncated } = await app.page.call("filePreviewAPI.readText", log);
  expect([content.length, truncated]).toEqual([1_048_576, true]);
});

test("a video seeks and has a thumbnail", async () => {
  const app = await launch();
  const video = join(app.home, "商品 video.webm");
  execFileSync("ffmpeg", ["-v", "error", "-f", "lavfi", "-i", "testsrc=duration=8:size=160x90:rate=5", video]);
  await untilReady(app);

  const seen = await app.page.evaluate(
    async (src: string) => {
      const player = Object.assign(document.createElement("video"), { src, currentTime: 6 });
      await new Promise((onseeked, onerror) => Object.assign(player, { onseeked, onerror }));
      const thumbnail = Object.assign(new Image(), { src: `${src}&thumbnail=video` });
      await thumbnail.decode();
      return { at: player.currentTime, hasThumbnail: thumbnail.naturalWidth > 0 };
    },
    await loadableAddressOf(app, video),
  );
  expect(seen).toEqual({ at: 6, hasThumbnail: true });
});

test("a previewed report shows its pictures, and can't read the file beside it", async () => {
  const app = await launch();
  const picture = join(app.home, "chart 1.png");
  const notes = join(app.home, "notes.txt");
  const report = join(app.home, "report.html");
  writeFileSync(picture, PNG.sync.write(new PNG({ width: 7, height: 5 })));
  writeFileSync(notes, "private");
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
  expect(told).toEqual({ widths: [7, 7, 7], read: ["refused", "refused"] });
  const byThePage = async (address: string) => (await fetch(address)).text();
  expect(await app.page.evaluate(byThePage, await loadableAddressOf(app, notes))).toBe("private");
});

test("a draft that was saved before a kill is there after the restart", async () => {
  const app = await launch();
  await app.signIn();
  const key = { scope: { accountId: "a1", companyId: "c1" }, draftKey: "new" };
  const draft = { version: 2, text: "Raise the bids for 保温杯" };
  await app.page.call("chatComposerDraftAPI.save", { ...key, draft });
  process.kill(await app.mainPid(), "SIGKILL");
  await app.exited;

  const next = await app.launchAgain();
  expect(await next.page.call("chatComposerDraftAPI.load", key)).toEqual(draft);
});
