/*
 * Checks the bridge from end to end in a running app, once for each kind of screen. Each test
 * borrows an app and drives both ends of it: `page.evaluate` runs code in the page, `inMain` runs
 * code in the main process, and `page.call` calls an exposed function by its path. What happens in
 * the page's event handlers is gathered in `window.seen` and read back later, often by polling, as
 * messages take their time between the processes.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { PNG } from "pngjs";
import { describe, expect, test } from "vitest";
import type { Api } from "./bridge.fixture.ts";
import { SCREENS, serve, useCheckApp } from "./useCheckApp.fixture.ts";

/**
 * Declared for the type checker only: these exist in the page, where the functions given to
 * `evaluate` run. Such a function can't use variables of the test, so they are passed as
 * arguments, like `foreign` below.
 */
declare const api: Api;
declare const window: Window & { atFirst: number[]; seen: unknown[] };

describe.each(SCREENS)("the bridge, %s", (screen) => {
  // As in a container or a service: no locale is set, or none that is installed, and file names are UTF-8 all the same.
  const LANG = screen === "headless" ? "" : "xx_XX.UTF-8";
  const { borrow } = useCheckApp(screen, { LANG, LC_CTYPE: "", LC_ALL: "" });

  test("a page's first script finds every exposed object, also after a reload; its frames find none", async () => {
    const foreign = await serve((_request, response) => {
      response.setHeader("content-type", "text/html");
      response.end("<script>parent.postMessage([typeof api, typeof shellPiece], '*')</script>");
    });
    const { page } = await borrow();
    expect(await page.evaluate(() => window.atFirst)).toEqual([5, 42]);
    await page.reload();
    expect(await page.evaluate(() => window.atFirst)).toEqual([5, 42]);
    expect(await page.call("api.platform")).toBe("linux");

    const found = await page.evaluate(async (foreignAddress: string) => {
      const embed = (src: string) =>
        document.body.appendChild(Object.assign(document.createElement("iframe"), { src }));
      // This frame has the page's own origin, so the page can look into its window directly. The
      // foreign one can't be looked into and has to tell by message what it finds.
      const own = embed("/empty.html");
      await new Promise((resolve) => own.addEventListener("load", resolve));
      embed(foreignAddress);
      // Added in the same task as the frame, so the frame's message can't come before the
      // listener.
      const told = await new Promise((resolve) => addEventListener("message", ({ data }) => resolve(data)));
      return { own: "api" in Object(own.contentWindow), told, binding: "shellPiece" in window };
    }, foreign);
    expect(found).toEqual({ own: false, told: ["undefined", "undefined"], binding: false });
  });

  test("results, callbacks, copies and errors cross it; unsubscribing ends a subscription", async () => {
    const app = await borrow();
    const { page } = app;
    expect(await page.evaluate(() => api.mapWith({ values: [1, 2], map: (value) => value * 10 }))).toEqual([10, 20]);
    // Plain JSON would spoil nearly all of these: a date would become a string, an undefined entry
    // would vanish, a map would turn into an empty record. The lone half of a surrogate pair is
    // valid in a JavaScript string but has no UTF-8 form.
    const rich = {
      at: new Date(5),
      bytes: new Uint8Array([1, 2]),
      none: undefined,
      map: new Map([["a", 1n]]),
      half: "\ud800",
    };
    expect(await page.call("api.request", "echo", rich)).toStrictEqual(rich);
    // Each alone, so that none is carried safely only because of another.
    for (const value of [...Object.values(rich), Number.NaN, [undefined], { none: undefined }]) {
      // The strict comparison matters for the last three: JSON would make null of NaN, `[null]` of
      // `[undefined]`, and an empty record of the last one.
      expect(await page.call("api.request", "echo", value)).toStrictEqual(value);
    }
    await expect(page.call("api.refuse")).rejects.toMatchObject({ message: "Not now", code: "BUSY" });
    await expect(page.call("api.request", "fail")).rejects.toMatchObject({
      message: "No such store",
      code: "NOT_FOUND",
    });
    await expect(page.call("api.request", "nothing")).rejects.toThrow("No handler registered for 'nothing'");
    // An element is neither marked nor copied by the wire, so no answer comes back and the
    // caller's end throws. A function does pass the wire, as a mark, so the refusal in the next
    // check comes from behind it.
    await expect(page.evaluate(() => api.request("echo", document.body))).rejects.toThrow("could not be copied");
    await expect(page.evaluate(() => api.request("echo", () => {}))).rejects.toThrow("function");

    await page.heard("api.onNews");
    await page.evaluate(() => {
      window.seen = [];
      const stop = api.onNews((news) => {
        window.seen.push(news);
        stop();
      });
    });
    await app.inMain((main) => ["a", "b"].map((news) => main.window().send("news", news)));
    await expect.poll(() => page.heard("api.onNews")).toEqual(["a", "b"]);
    // The listener behind `heard` got "b" as well, so that message did reach the page, and it is
    // missing here because `stop` was called during "a".
    expect(await page.evaluate(() => window.seen)).toEqual(["a"]);
  });

  test("10,000 messages and one of 20 MB pass a helper's port in order; either end's going closes the other", async () => {
    const app = await borrow();
    await app.page.waitFor("h1");
    await app.inMain((main) => void main.connectHelper());
    const outcome = await app.page.evaluate(async () => {
      const got: unknown[] = [];
      const last = Promise.withResolvers<string>();
      // The burst consists of numbers and the text that follows is the only string. `got` is read
      // once the text is there, so a number that it had overtaken would be missing from the
      // 10,000.
      const onMessage = (message: unknown) => (typeof message === "string" ? last.resolve(message) : got.push(message));
      const post = await api.openPort(onMessage, () => {});
      post({ burst: 10_000, thenCharacters: 5_000_000 });
      // Each clef takes two UTF-16 units and four bytes of UTF-8, which makes 20 MB. The leading
      // "x" puts the pairs at odd offsets (1, 3, 5), so a cut after an even number of units, such
      // as 65,536, would split one.
      const isWhole = (await last.promise) === `x${"𝄞".repeat(5_000_000)}`;
      return { count: got.length, inOrder: got.every((value, index) => value === index), isWhole };
    });
    expect(outcome).toEqual({ count: 10_000, inOrder: true, isWhole: true });

    // The page's end goes first here. A new connection is then made for the other direction, in
    // which the helper exits and the page's close callback sends the note.
    await app.page.reload();
    await expect.poll(app.events).toContain("helper port closed");

    await app.inMain((main) => void main.connectHelper());
    await app.page.evaluate(async () => void (await api.openPort(console.log, () => api.send("note", "port closed"))));
    await app.test.exitHelper("echo", 3);
    await expect.poll(app.events).toEqual(expect.arrayContaining(["note port closed", "child-gone helper crashed"]));
  });

  test("dropped files and folders give their paths within the event, a pasted picture gives none", async () => {
    const app = await borrow();
    const { page } = app;
    // The quotes and the Chinese characters are there because the path is written into an
    // expression that is evaluated in the page, where an unescaped quote would end the string
    // early.
    const [file, folder, picture] = ['报表 "1".txt', "folder", "dot.png"].map((name) => join(app.home, name)) as [
      string,
      string,
      string,
    ];
    writeFileSync(file, "1");
    mkdirSync(folder);
    writeFileSync(picture, PNG.sync.write(new PNG({ width: 3, height: 2 })));
    await page.evaluate(() => {
      window.seen = [];
      document.body.innerHTML = "<h1>Drop here</h1><input type=file><textarea></textarea>";
      // Asks within the event handler and stores the results at once, so each path has to be
      // returned synchronously.
      const note = (files: FileList | null | undefined) => window.seen.push([...(files ?? [])].map(api.getFilePath));
      const [zone, input] = [document.querySelector("h1"), document.querySelector("input")];
      zone?.addEventListener("drop", (event) => note(event.dataTransfer?.files));
      input?.addEventListener("change", () => note(input.files));
      addEventListener("paste", (event) => note(event.clipboardData?.files));
    });
    await page.drop("h1", [file, folder]);
    await page.drop("input", [file]);
    // The text file can't be decoded as a picture, which gives false and leaves the clipboard
    // alone. The second call fills it for the paste below.
    expect(await app.inMain(({ shell }, path) => shell.desktop.copyImage(path), file)).toBe(false);
    expect(await app.inMain(({ shell }, path) => shell.desktop.copyImage(path), picture)).toBe(true);
    await page.click("textarea");
    await page.press("Control+v");
    // The picture came from a file on disk, but the clipboard carries only its pixels, so the
    // pasted file has no path.
    await expect.poll(() => page.evaluate(() => window.seen)).toEqual([[file, folder], [file], [""]]);
  });

  test("a frame's script can't pose as the bridge to learn a file's path", async () => {
    const app = await borrow();
    const file = join(app.home, "secret.txt");
    writeFileSync(file, "1");
    await app.page.evaluate(() => {
      window.seen = [];
      addEventListener("message", ({ data }) => window.seen.push(data));
      // This function stops at a breakpoint just as the bridge's does. A path is filled in only
      // for a function with the random name made for this page, so this stop simply goes on and
      // `path` stays "".
      const srcdoc = `<script>
        function pauseForFilePath(file) { let path = ""; debugger; return path; }
        ondragover = (event) => event.preventDefault();
        ondrop = (event) => {
          event.preventDefault();
          parent.postMessage(pauseForFilePath(event.dataTransfer.files[0]), "*");
        };
      </script>`;
      const frame = document.body.appendChild(Object.assign(document.createElement("iframe"), { srcdoc }));
      return new Promise<void>((resolve) => frame.addEventListener("load", () => resolve()));
    });
    await app.page.drop("iframe", [file]);
    await expect.poll(() => app.page.evaluate(() => window.seen)).toEqual([""]);
  });

  test("in a burst, the code that awaits an answer runs before the message behind that answer", async () => {
    const app = await borrow();
    await app.inMain((main) => {
      main.shell.channels.handle("snapshot", () => {
        main.window().send("news", "before");
        // The promise step and then `nextTick` delay this message until the handler has returned
        // its answer, so that it follows closely behind.
        void Promise.resolve().then(() => process.nextTick(() => main.window().send("news", "after")));
        return "answer";
      });
    });
    await app.page.evaluate(async () => {
      window.seen = [];
      api.onNews((news) => window.seen.push(news));
      // The push happens in a later microtask than the answer's arrival. If both lines were
      // handled in one go, "after" would be noted first.
      window.seen.push(await api.request("snapshot"));
    });
    await expect.poll(() => app.page.evaluate(() => window.seen)).toEqual(["before", "answer", "after"]);
  });

  test("a message waits while the page asks for a path", async () => {
    const { page } = await borrow();
    const order = await page.evaluate(async () => {
      const steps: string[] = [];
      const answered = api.request("echo", "answer").then((answer) => steps.push(answer));
      // A file made by the page has no path, yet each call still stops at the breakpoint. Five
      // rounds give the answer time to arrive while the handler is running.
      for (let round = 0; round < 5; round++) api.getFilePath(new File([], "made here"));
      steps.push("handler done");
      await answered;
      return steps;
    });
    expect(order).toEqual(["handler done", "answer"]);
  });
});
