/*
 * Checks what a page may load, open, receive and save, once for each entry of `SCREENS`. The tests
 * drive a real window through `page` and look at the outcome from outside it: the main process's
 * events, the addresses that were opened, the download folder, or small servers of their own that
 * play foreign sites. Results that arrive in their own time are polled, and the pages often
 * collect them as text in an `output` element, so that their order can be checked too.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, readdirSync, readFileSync, truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { toFilePreviewPathUrl, toFilePreviewQueryUrl } from "@korvane/protocol";
import { PNG } from "pngjs";
import { describe, expect, test } from "vitest";
import { bundlePageScript } from "../../../build/pageScripts.mjs";
import type { CheckApp } from "./checkApp.fixture.ts";
import { SCREENS, serve, useCheckApp } from "./useCheckApp.fixture.ts";

/**
 * The page can't use a preview's plain address. The main process turns it into one that the page
 * can load.
 */
const loadable = (app: CheckApp, address: string) =>
  app.inMain(({ shell }, it) => shell.previews.loadable(it), address);

describe.each(SCREENS)("what pages may load, %s", (screen) => {
  const { launch, borrow } = useCheckApp(screen);

  test("a worker reads a 200 MB preview without holding up the main process", { retry: 2 }, async () => {
    const app = await borrow();
    const file = join(app.home, "big.bin");
    writeFileSync(file, "");
    // Extends the empty file to 209,715,200 bytes without writing them, so the test needs neither
    // the time nor the disk space.
    truncateSync(file, 200 * 2 ** 20);
    const address = await loadable(app, toFilePreviewQueryUrl(file));
    await app.page.waitFor("h1");
    // Forgets the stalls of the start, so only the reading counts. It gives back the number
    // because the step's answer is encoded, and `main` as a whole is no value to send.
    await app.inMain((main) => Object.assign(main, { longestStallMs: 0 }).longestStallMs);
    const length = await app.page.evaluate((url: string) => {
      const worker = new Worker("/assets/worker-1a2b3c.js");
      // The worker fetches the address, adds up the lengths of the chunks and posts the sum, so
      // the whole file has to pass through.
      worker.postMessage(url);
      return new Promise((resolve) => worker.addEventListener("message", ({ data }) => resolve(data)));
    }, address);
    expect(length).toBe(200 * 2 ** 20);
    expect(await app.inMain((main) => main.longestStallMs)).toBeLessThan(250);
  });

  test("a video seeks, and sandboxed HTML shows the picture beside it but can't read it", async () => {
    const app = await borrow();
    const [video, html] = [join(app.home, "clip.webm"), join(app.home, "报告 1.html")];
    execFileSync("ffmpeg", [
      "-v",
      "error",
      "-f",
      "lavfi",
      "-i",
      "testsrc=duration=20:size=64x48:rate=5",
      "-c:v",
      "libvpx",
      video,
    ]);
    // A picture of 3 by 2 pixels, so a `naturalWidth` of 3 proves that it was really decoded.
    writeFileSync(join(app.home, "dot.png"), PNG.sync.write(new PNG({ width: 3, height: 2 })));
    // Runs as the picture's `onload`, where `this` is the image. It sits in an attribute with
    // double quotes and so may contain only single ones.
    const tell =
      "fetch('dot.png').then(() => 'read', () => 'refused').then((it) => parent.postMessage([this.naturalWidth, it], '*'))";
    writeFileSync(html, `<img src="dot.png" onload="${tell}">`);

    const seekedTo = await app.page.evaluate(
      async (src: string) => {
        // A time set before the video has loaded is where it starts. "seeked" fires when it has
        // got there, 15 seconds into the 20.
        const player = Object.assign(document.createElement("video"), { src, currentTime: 15 });
        await new Promise((resolve) => player.addEventListener("seeked", resolve));
        return player.currentTime;
      },
      await loadable(app, toFilePreviewQueryUrl(video)),
    );
    expect(seekedTo).toBe(15);

    const told = await app.page.evaluate(
      (src: string) => {
        // `sandbox` without `allow-same-origin` gives the document an origin of its own. So it may
        // show the picture next to it, but its fetch of the same file is refused.
        document.body.append(Object.assign(document.createElement("iframe"), { sandbox: "allow-scripts", src }));
        return new Promise((resolve) => addEventListener("message", ({ data }) => resolve(data)));
      },
      await loadable(app, toFilePreviewPathUrl(html)),
    );
    expect(told).toEqual([3, "refused"]);
  });

  test("a page finds its settings and its previews' origin; the loopback port refuses anybody else", async () => {
    const app = await borrow();
    const settings = await app.page.evaluate(() => [
      document.compatMode,
      document.getElementById("settings")?.textContent,
    ]);
    // "CSS1Compat" is standards mode, so the settings haven't been put before the doctype. The
    // motto must come out whole despite the closing tag in it.
    expect([settings[0], JSON.parse(String(settings[1]))]).toEqual(["CSS1Compat", { motto: "</script><b>" }]);

    const address = toFilePreviewQueryUrl("/etc/hostname");
    // `evaluate` sends a function as its text. The replaced `toString` puts the bundled script
    // there, so the page works out the address with its own code, and both sides have to agree.
    const pageSide = await bundlePageScript(join(import.meta.dirname, "loadable.fixture.ts"));
    expect(
      await app.page.evaluate(
        Object.assign(() => "", { toString: () => pageSide }),
        address,
      ),
    ).toBe(await loadable(app, address));

    const { url } = await app.inMain(({ shell }) => Object(shell.previews).listen());
    expect((await fetch(`${url}/?path=/etc/hostname`)).status).toBe(403);
  });

  test("the window never leaves its page; links and pop-ups open outside", async () => {
    const foreign = await serve((_request, response) => {
      response.setHeader("content-type", "text/html");
      // The body fills the frame, so a click anywhere in it opens the pop-up.
      response.end(`<body style="margin: 0; height: 100vh" onclick="window.open('https://example.com/pop-up')">`);
    });
    const app = await borrow();
    const { page } = app;
    await page.evaluate(async (src: string) => {
      document.body.innerHTML = `<a id=blank target=_blank href="https://example.com/blank">1</a>
        <a id=plain href="https://example.com/plain">2</a> <a id=handled href="https://example.com/handled">3</a>
        <p onclick="event.stopPropagation()"><a id=stopped href="https://example.com/stopped">4</a></p>
        <a id=own href="app://workspace/inbox">5</a>
        <iframe src="${src}"></iframe>`;
      // "handled" stands for a link that the page deals with itself, and it must not open outside.
      // The click on "stopped" never gets as far as this listener, yet its link must still open.
      addEventListener("click", (event) => Object(event.target).id === "handled" && event.preventDefault());
      addEventListener("auxclick", (event) => {
        // The timeout reads `defaultPrevented` after every listener has had its turn, whatever
        // their order. The data key appears as the attribute `data-window-refused`, which the test
        // waits for.
        setTimeout(() => Object.assign(document.body.dataset, { windowRefused: event.defaultPrevented }));
      });
      await new Promise((resolve) => document.querySelector("iframe")?.addEventListener("load", resolve));
      window.open("https://example.com/script");
      window.open("file:///etc/passwd");
      // The first of three ways to leave the page. The two steps below try a blank page and a
      // blob.
      location.href = "https://example.com/leave";
    }, foreign);
    await page.evaluate(() => location.assign("about:blank"));
    await page.evaluate(() => location.assign(URL.createObjectURL(new Blob(["elsewhere"]))));
    for (const selector of ["#blank", "#plain", "#handled", "#stopped", "iframe"]) await page.click(selector);

    await page.click("#own", "middle");
    await page.waitFor("[data-window-refused=true]");

    const opened = async () => (await app.test.recorded()).map(({ data }) => new URL(data.url).pathname);
    // The whole list is compared, so it also tells what did not open: the file address,
    // "/handled", "/leave" and the `app:` link.
    await expect.poll(opened).toEqual(["/script", "/blank", "/plain", "/stopped", "/pop-up"]);
    expect(await page.evaluate(() => location.href)).toBe("https://app.invalid/index.html");
    expect(await page.call("api.request", "echo", "still here")).toBe("still here");
    await page.close();
    const events = ["finished-loading", "ready-to-show", "close", "closed"];
    // A single "finished-loading" shows that none of the attempts to leave has loaded another page
    // in the window.
    await expect.poll(app.events).toEqual(events.map((event) => `${app.windowId} ${event}`));
  });

  test("Ctrl+W in a frame, however deep, is the page's to use, and else closes the window; F5 reloads the frame", async () => {
    const foreign = await serve(({ url, headers }, response) => {
      const otherSite = `http://${headers.host?.replace("127.0.0.1", "localhost")}/inner`;
      // A key event made by a script in the frame. It must not reach the page as a real Ctrl+W
      // does, or "far" would be noted once too often.
      const forgery = `dispatchEvent(new KeyboardEvent("keydown", { key: "w", ctrlKey: true }))`;
      response.setHeader("content-type", "text/html");
      if (url === "/outer") response.end(`<body style="margin: 0"><iframe src="${otherSite}"></iframe>`);
      else response.end(`<script>${forgery}; onclick = () => top.postMessage("clicked", "*")</script>`);
    });
    const app = await borrow();
    const { page } = app;
    await page.evaluate(async (src: string) => {
      const note = (what: string) => document.querySelector("output")?.append(`${what};`);
      document.body.innerHTML = `<output style="display: block; height: 50px"></output>
        <iframe id=far src="${src}/outer"></iframe> <iframe id=near src="/painted.html"></iframe>`;
      addEventListener("message", ({ data }) => note(data));
      addEventListener("keydown", (event) => {
        // While the output is there, the page claims Ctrl+W. Once it has been removed, the
        // listener leaves the key alone and the window closes.
        if (event.key !== "w" || !document.querySelector("output")) return;
        event.preventDefault();
        // The page sees the key with the frame's element as its target, also when the focus is in
        // a frame within that frame.
        note(Object(event.target).id);
      });
      const frames = [...document.querySelectorAll("iframe")];
      await Promise.all(frames.map((frame) => new Promise((resolve) => frame.addEventListener("load", resolve))));
    }, foreign);
    const noted = () => page.evaluate(() => document.querySelector("output")?.textContent);
    // A frame of another process takes no clicks until it has been drawn.
    await expect.poll(() => page.click("#far").then(noted)).toContain("clicked");
    await page.press("Control+w");
    await expect.poll(noted).toContain("far");
    await page.click("#near");
    await page.press("Control+w");
    // The poll above may have clicked several times, but each press of Ctrl+W is noted exactly
    // once.
    await expect.poll(noted).toMatch(/^(clicked;)+far;near;$/);
    await page.evaluate(() => {
      // Had F5 reloaded the whole window, the output and its earlier notes would be gone.
      const near = document.querySelector<HTMLIFrameElement>("#near");
      near?.addEventListener("load", () => document.querySelector("output")?.append("reloaded;"));
    });
    await page.press("F5");
    await expect.poll(noted).toMatch(/near;reloaded;$/);
    // Both presses went to the page, and the window hasn't even been asked to close.
    expect(await app.events()).not.toContain(`${app.windowId} close`);

    await page.evaluate(() => document.querySelector("output")?.remove());
    await page.press("Control+w");
    await expect.poll(app.events).toContain(`${app.windowId} closed`);
  });

  test("an embedded page takes no keys and saves no file before somebody presses in it, which its frame then tells", async () => {
    const foreign = await serve((_request, response) => {
      response.setHeader("content-type", "text/html");
      // The frame tries everything without being touched: it takes the focus at once and again
      // every 20 ms, and saves a file from itself and from a removed frame. "tried" comes after
      // 300 ms, when these attempts have been made.
      response.end(`<body><input autofocus><script>
        const link = { href: URL.createObjectURL(new Blob(["1"])), download: "report.csv" };
        const save = (page) => Object.assign(page.createElement("a"), link).click();
        save(document);
        // From a frame that has gone by the time that anybody asks.
        const frame = document.body.appendChild(document.createElement("iframe"));
        save(frame.contentDocument);
        frame.remove();
        setInterval(() => document.querySelector("input").focus(), 20);
        onclick = () => { save(document); top.postMessage("clicked", "*"); };
        setTimeout(() => top.postMessage("tried", "*"), 300);
      </script>`);
    });
    const app = await launch();
    const { page } = app;
    const folder = await app.inMain(({ shell }) => shell.app.path("downloads"));
    await page.evaluate((src: string) => {
      document.body.innerHTML = `<input><output></output><iframe src="${src}"></iframe>`;
      const note = (what: string) => document.querySelector("output")?.append(`${what};`);
      addEventListener("message", ({ data }) => note(data));
      addEventListener("press-inside", ({ target }) => note(Object(target).tagName));
      document.querySelector("input")?.focus();
    }, foreign);
    const noted = () => page.evaluate(() => document.querySelector("output")?.textContent);
    // The download folder may not exist before the first download. The prefix also finds a
    // numbered copy such as "report (1).csv".
    const reports = () => (existsSync(folder) ? readdirSync(folder).filter((name) => name.startsWith("report")) : []);
    // Nothing but "tried;" may be there, so no press has been told that nobody made.
    await expect.poll(noted).toBe("tried;");
    await page.press("x");
    // The x landed in the page's own input, although the frame has been calling for the focus all
    // along.
    expect(await page.evaluate(() => document.querySelector("input")?.value)).toBe("x");
    expect(reports()).toEqual([]);
    // For every click the page hears of the press first, with the frame as its target, and then
    // gets the frame's own message.
    await expect.poll(() => page.click("iframe").then(noted)).toMatch(/^tried;(IFRAME;clicked;)+$/);
    await expect.poll(reports).toContain("report.csv");
  });

  test("an API origin is readable, with its headers and failures; another origin is not", async () => {
    const methods: unknown[] = [];
    // Notes every request that arrives, whatever its method. "/broken" cuts the connection, "/odd"
    // answers 499, and the rest gets 200 with the authorization header as its text.
    const answer: Parameters<typeof serve>[0] = (request, response) => {
      methods.push(request.method);
      if (request.url === "/broken") request.destroy();
      else
        response.writeHead(request.url === "/odd" ? 499 : 200, { "x-trace": "7" }).end(request.headers.authorization);
    };
    const [apiOrigin, otherOrigin] = [await serve(answer), await serve(answer)];
    const { page } = await launch({ env: { API_ORIGIN: apiOrigin } });
    const ask = (url: string) =>
      page.evaluate(async (address: string) => {
        const response = await fetch(address, {
          method: "PUT",
          credentials: "include",
          headers: { authorization: "key" },
        });
        return [response.status, response.headers.get("x-trace"), await response.text()];
      }, url);
    expect(await ask(`${apiOrigin}/stores`)).toEqual([200, "7", "key"]);
    expect(await ask(`${apiOrigin}/odd`)).toEqual([499, "7", "key"]);
    // A browser asks with OPTIONS before it sends such a PUT to another origin. None of these
    // questions has reached the server.
    expect(methods).toEqual(["PUT", "PUT"]);
    await expect(ask(`${apiOrigin}/broken`)).rejects.toThrow("Failed to fetch");
    await expect(ask(`${otherOrigin}/stores`)).rejects.toThrow("Failed to fetch");
  });

  test("downloads overwrite nothing", async () => {
    const app = await borrow();
    const folder = await app.inMain(({ shell }) => shell.app.path("downloads"));
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, "orders.csv"), "old");
    await app.page.evaluate(() => {
      const href = URL.createObjectURL(new Blob(["new"]));
      // Two downloads of the same name, right after each other, next to a file that has this name
      // already.
      for (const _time of [1, 2]) Object.assign(document.createElement("a"), { href, download: "orders.csv" }).click();
    });
    const contents = () =>
      Object.fromEntries(readdirSync(folder).map((name) => [name, readFileSync(join(folder, name), "utf8")]));
    // The old file keeps its name and content, and the new ones are numbered 1 and 2.
    await expect.poll(contents).toEqual({ "orders.csv": "old", "orders (1).csv": "new", "orders (2).csv": "new" });
    await app.page.close();
    // After the downloads the window still closes as usual.
    await expect.poll(app.events).toContain(`${app.windowId} close`);
  });
});
