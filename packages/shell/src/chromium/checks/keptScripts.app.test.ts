/*
 * Checks where a window's scripts come from and who gets them. The tests load one script,
 * `SCRIPT`, and read the greeting that it sets: by changing the file on disk, the policy or the
 * server behind the loopback port, they can tell from the greeting which source has answered.
 * `entranceOf` gives the address of that port, which the tests ask directly, close or occupy. The
 * last test tries the same script from a foreign frame and a previewed document.
 */
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { PageFiles } from "../requests/PageFiles.ts";
import type { CheckApp } from "./checkApp.fixture.ts";
import { serve, useCheckApp } from "./useCheckApp.fixture.ts";

const SCRIPT = "/assets/greeting-1a2b3c.js";
const { launch, borrow } = useCheckApp();

/**
 * `Object()` takes the type away, so that `listen` can be called without being part of the
 * declared one.
 */
const entranceOf = (app: CheckApp): Promise<{ url: string }> =>
  app.inMain(({ shell }) => Object(shell.previews).listen());

/** Runs in the page. Gives what the script has set, or what went wrong. */
function runScript(src: string): Promise<unknown> {
  // The browser runs a module only once per address in a document. Another element with the same
  // `src` loads without running it again, so a second try needs another query.
  const script = Object.assign(document.createElement("script"), { type: "module", src });
  return new Promise((resolve) => {
    script.addEventListener("load", () => resolve(Object(window).greeting));
    script.addEventListener("error", () => resolve("refused"));
    document.body.append(script);
  });
}

test("the browser keeps a window's scripts from start to start, until the content policy or the port is another", async () => {
  const home = mkdtempSync(join(tmpdir(), "shell-kept-"));
  // The retries are for a folder that is still busy or not yet empty when the removal begins.
  onTestFinished(() => rmSync(home, { recursive: true, maxRetries: 5 }));
  // One full run on the shared home. It ends with `quit`, so what the next run finds can only come
  // from the disk.
  const start = async () => {
    const app = await launch({ home });
    await app.page.waitFor("h1");
    const greeting = await app.page.evaluate(runScript, SCRIPT);
    const folder = await app.inMain(({ shell }) => shell.app.path("app"));
    const { url } = await entranceOf(app);
    await app.quit();
    return { greeting, folder, url };
  };
  const first = await start();
  expect(first.greeting).toBe("hello");
  // The build would give other content another name. Here it shows who is asked.
  const file = join(first.folder, "pages", SCRIPT);
  // Each start runs from the same folder, so both files are put back when the test ends, also if
  // it fails halfway.
  const original = readFileSync(file, "utf8");
  const policyFile = join(first.folder, "policy");
  const policy = readFileSync(policyFile, "utf8");
  onTestFinished(() => {
    writeFileSync(policyFile, policy);
    writeFileSync(file, original);
  });
  const change = (greeting: string) => writeFileSync(file, original.replace("hello", greeting));

  change("changed");
  // The file says "changed" by now, but the result still has "hello": the browser used its copy
  // and didn't ask. The port is the same too, as `url` is part of the comparison.
  expect(await start()).toEqual(first);

  // One more directive makes it another policy. The greeting is now the file's, while folder and
  // port stay as they were.
  writeFileSync(policyFile, `${policy}; img-src 'none'`);
  expect(await start()).toEqual({ ...first, greeting: "changed" });

  change("on another port");
  // Holding the first port forces the next start to take another one. The policy stays as it was,
  // so only the port can account for the fresh greeting.
  const stranger = createServer().listen(Number(new URL(first.url).port), "127.0.0.1");
  await once(stranger, "listening");
  const elsewhere = await start();
  stranger.close();
  expect(elsewhere.greeting).toBe("on another port");
  expect(elsewhere.url).not.toBe(first.url);
  // The stranger has gone, yet the application stays with its newer port instead of going back to
  // the first.
  expect((await start()).url).toBe(elsewhere.url);
});

test("a window gets its own scripts also where the loopback port can't be reached, or a stranger has taken it", async () => {
  const app = await launch();
  await app.page.waitFor("h1");
  const { url } = await entranceOf(app);
  // With the entrance closed nothing listens on the port, and the script has to reach the window
  // another way.
  await app.inMain(({ shell }) => Object(shell.previews).close());
  expect(await app.page.evaluate(runScript, SCRIPT)).toBe("hello");
  let asked = 0;
  const stranger = createServer((_request, response) => {
    asked++;
    response.setHeader("content-type", "text/javascript").end("window.greeting = 'poisoned'");
  }).listen(Number(new URL(url).port), "127.0.0.1");
  onTestFinished(() => stranger.close().closeAllConnections());
  await once(stranger, "listening");
  // The query makes this a new address, so neither the page's module nor a kept copy can answer
  // it.
  expect(await app.page.evaluate(runScript, `${SCRIPT}?again`)).toBe("hello");
  // The stranger was asked once and did answer, so "hello" shows that its script was dropped and
  // not merely never requested.
  expect(asked).toBe(1);
});

test("the browser never shows a preview that it has kept", async () => {
  const app = await launch();
  await app.page.waitFor("h1");
  const address = await app.inMain(({ shell }) => {
    let answers = 0;
    const headers = { "cache-control": "max-age=31536000, immutable" };
    // The headers would let a browser keep the answer for a year. The counter shows whether it
    // did: a kept answer would read "1" twice.
    shell.previews.handle(async () => new Response(String(++answers), { headers }));
    return shell.previews.loadable("file-preview://local/report.txt");
  });
  const read = () => app.page.evaluate(async (src: string) => (await fetch(src)).text(), address);
  expect([await read(), await read()]).toEqual(["1", "2"]);
});

test("nobody but our own windows gets a script: no store's page, no foreign frame, no previewed document", async () => {
  const app = await borrow();
  await app.page.waitFor("h1");
  expect(await app.page.evaluate(runScript, SCRIPT)).toBe("hello");
  const { url } = await entranceOf(app);
  // A store's page runs in a browser of its own, which has no key.
  expect((await fetch(url + SCRIPT)).status).toBe(403);
  expect((await fetch(url + SCRIPT, { headers: { origin: "https://app.invalid", "x-shell-key": "" } })).status).toBe(
    403,
  );

  // As the window's own request had it, which the browser has kept by now.
  const folder = await app.inMain(({ shell }) => shell.app.path("app"));
  const contentPolicy = readFileSync(join(folder, "policy"), "utf8");
  const { policyDigest } = new PageFiles({ pagesDir: folder, contentPolicy, pageData: {} }, "");
  // The first address is the one the window itself uses, the second goes straight to the loopback
  // port with the policy's digest as its query.
  const addresses = [`https://app.invalid${SCRIPT}`, `${url}${SCRIPT}?${policyDigest}`];
  // Two addresses in three ways each make six answers, and the fetch adds a seventh. A "no-cors"
  // fetch succeeds on any answer at all, even an unreadable one, so "refused" means that none came
  // through.
  const frame = `<script>
    const ask = (src, referrerPolicy, type) => new Promise((resolve) => {
      const script = Object.assign(document.createElement("script"), { src, referrerPolicy, type });
      script.onload = () => resolve("loaded " + src);
      script.onerror = () => resolve("refused");
      document.head.append(script);
    });
    const asked = ${JSON.stringify(addresses)}.flatMap((src) => [
      ask(src, "", ""), ask(src, "no-referrer", ""), ask(src, "", "module"),
    ]);
    asked.push(fetch("${addresses[0]}", { mode: "no-cors" }).then(() => "read", () => "refused"));
    Promise.all(asked).then((answers) => parent.postMessage(answers, "*"));
  </script>`;
  const foreign = await serve((_request, response) => {
    response.setHeader("content-type", "text/html");
    response.end(frame);
  });
  const report = join(app.home, "report.html");
  writeFileSync(report, frame);
  const preview = await app.inMain(({ shell }, path) => shell.previews.loadable(`file-preview://local${path}`), report);
  for (const src of [foreign, preview]) {
    const answers = await app.page.evaluate((address: string) => {
      document.body.append(Object.assign(document.createElement("iframe"), { src: address }));
      // `once` matters because the page stays for both frames: a listener left from the first
      // would still be there for the second.
      return new Promise((resolve) => addEventListener("message", ({ data }) => resolve(data), { once: true }));
    }, src);
    expect(answers).toEqual(Array(7).fill("refused"));
  }
});
