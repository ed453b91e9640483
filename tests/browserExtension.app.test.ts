/*
 * Checks the welcome page and side panel of the plain browser, and what they pass to the
 * application. `openPlainBrowser` lets the agent start the browser, connects to it through its
 * profile folder, and returns the handles that both tests use. Functions given to `evaluate`, such
 * as `attack` and `serverPort`, run inside a browser page, so they can use only their arguments
 * and that page's globals, nothing from this module.
 */
import { once } from "node:events";
import { readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { chatRequest } from "@korvane/agent-core/testing";
import { processFamily } from "@korvane/shell/testing";
import { expect, onTestFinished, test } from "vitest";
import { withPageSession } from "../src/main/browser-mode/runtime/devtools/targets/sessions.ts";
import { resolveDirectProfileDir } from "../src/main/browser-mode/runtime/profile/browserFolders.ts";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { connect, lastWordOf } from "./chatInWindow.ts";
import { connectToProfile, findPage, findSidePanel, STEERABLE_BROWSERS } from "./extensionInBrowser.ts";
import { launchKorvane } from "./launchKorvane.ts";

/** The application, with the plain browser on its welcome page. */
async function openPlainBrowser(locale: string) {
  const app = await launchKorvane({
    signIn: true,
    state: { locale },
    env: { ...STEERABLE_BROWSERS, KORVANE_AGENT_SPEED: "0.02" },
  });
  await connect(app);
  const profileDir = resolveDirectProfileDir(app.paths.userDataDir);
  // Can be called again after the browser was closed, and then gives a new connection and panel.
  // It connects only after the agent's last word, because the agent's run is what starts the
  // browser.
  async function browse() {
    const request = chatRequest("browse");
    await app.page.call("agentAPI.chat.request", request);
    await lastWordOf(app, request.requestId);
    const browser = await connectToProfile(profileDir);
    return { browser, panel: await findSidePanel(browser) };
  }
  const heard = async (event: string) => app.page.heard(`desktopAPI.${event}`);
  await Promise.all(["onDeepLink", "onFilePreviewOpen"].map(heard));
  const dialogs = async () => (await app.test.recorded()).filter(({ kind }) => kind === "dialog");
  // `browser` and `panel` come from the first opening. After a close they are stale, and `browse`
  // has to supply new ones.
  return { ...(await browse()), browse, app, heard, dialogs, processes: () => processFamily(profileDir) };
}

async function serveWebPage(): Promise<string> {
  const server = createServer((_request, response) =>
    response.writeHead(200, { "content-type": "text/html" }).end("<title>Tea shop</title><h1>Green tea is back</h1>"),
  );
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void server.close().closeAllConnections());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
}

/** Runs in the web page. */
async function attack(server: string) {
  const bodies = { "/open-in-korvane": '{"newSession":true}', "/close-store": '{"storeId":"__direct__"}' };
  // With "no-cors" a refused request still resolves, as an answer that can't be read, so the loop
  // goes on to the next path. A string body is sent as plain text, which a browser lets through
  // without asking the server first.
  for (const [path, body] of Object.entries(bodies))
    await fetch(server + path, { method: "POST", body, mode: "no-cors" });
  await fetch(`${server}/pick-file?by=script`, { mode: "no-cors" });
  // The promise's resolve function is named `onerror` so that it can be assigned straight to the
  // picture. It settles only when the picture fails to load, which a refusal brings about.
  await new Promise((onerror) => Object.assign(new Image(), { onerror, src: `${server}/pick-file?by=picture` }));
  // A form of plain text sends "name=value", which can be made to read as JSON.
  document.body.innerHTML = `<iframe name="out"></iframe>
    <form method="post" enctype="text/plain" target="out" action="${server}/open-in-korvane">
      <input name='{"newSession":true,"rest":"' value='"}'>
    </form>`;
  // The field's name and value join to {"newSession":true,"rest":"="}, which is valid JSON. The
  // answer loads into the frame named "out", so this page and its running script stay in place.
  await new Promise((resolve) => {
    document.querySelector("iframe")?.addEventListener("load", resolve);
    document.forms[0]?.submit();
  });
  // This request asks for a readable answer, so the browser rejects it when the server doesn't
  // permit this origin. `String` turns that rejection into text for the test to compare; a
  // readable answer would come back as its body instead.
  return fetch(`${server}/pages?storeId=__direct__`).then((answer) => answer.text(), String);
}

test("the side panel hands chats, files and pages to the application, and a web page can do none of it", async () => {
  const { app, browser, panel, heard, dialogs } = await openPlainBrowser("en-US");
  await expect.poll(panel.text).toMatch(/^Standard browser.*Pages.*Standard browser · Korvane/s);
  const server = `http://127.0.0.1:${await panel.evaluate(serverPort)}`;

  const webPageId = await browser.createPage(await serveWebPage());
  const webPage = await findPage(browser, "http://127.0.0.1");
  await expect.poll(webPage.text).toContain("Green tea is back");
  const statuses: number[] = [];
  // The listener is added and the network domain enabled before `attack` runs, or the first
  // statuses would be lost.
  await withPageSession(browser.connection, webPageId, async (sessionId) => {
    // Told by the network itself, also of the answers that the page may not read.
    browser.connection.onEvent("Network.responseReceivedExtraInfo", ({ statusCode }) =>
      statuses.push(Number(statusCode)),
    );
    await browser.connection.send("Network.enable", {}, sessionId);
    expect(await webPage.evaluate(attack, server)).toBe("TypeError: Failed to fetch");
    // Six refusals: the two posts, the scripted fetch and the picture for "/pick-file", the form,
    // and the read of "/pages". Polled, because a status may be reported after the page has its
    // result.
    await expect.poll(() => statuses.filter((status) => status !== 200)).toEqual(Array(6).fill(403));
  });
  // Checked before the panel is used, since the panel's own presses cause a deep link and a
  // dialog.
  expect([await heard("onDeepLink"), await dialogs()]).toEqual([[], []]);

  await panel.press("New chat in Korvane");
  await expect.poll(() => heard("onDeepLink")).toEqual(["korvane://new-session"]);

  const report = join(app.home, "report.csv");
  writeFileSync(report, "sku\n");
  // The answer has to be queued before the press that opens the dialog.
  await app.test.answer("open", [report]);
  await panel.press("Choose file");
  await expect.poll(panel.text).toContain(`report.csv\n${report}`);
  await panel.press("Open in Korvane");
  await expect.poll(() => heard("onFilePreviewOpen")).toEqual([report]);

  // A made-up paste event carries a file that has no path on disk, so the panel can show one only
  // after the content has been written to a file.
  await panel.evaluate(() => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(["pasted"], "note.txt"));
    document.dispatchEvent(new ClipboardEvent("paste", { clipboardData }));
  });
  await expect.poll(panel.text).toMatch(/korvane-browser-attachments\/clip-\d+-note\.txt/);
  await panel.press("Hand over");
  await expect.poll(() => heard("onFilePreviewOpen")).toHaveLength(2);
  // Entry 0 is the report opened earlier, so entry 1 is the page just handed over. Either the
  // welcome page or the shop may be the one, and the pattern accepts both.
  expect(readFileSync((await heard("onFilePreviewOpen"))[1], "utf8")).toMatch(/belongs to no store|Green tea is back/);
  expect(await accessibilityFaults(panel)).toEqual([]);

  // No answer was queued for this dialog, so it fails.
  await panel.press("Choose folder");
  await expect.poll(panel.text).toContain("Korvane couldn't do that.");
});

test("the welcome page and the side panel speak the application's language, and come back after a close", async () => {
  const { browser, panel, browse, processes } = await openPlainBrowser("zh-CN");
  const welcome = await findPage(browser, "/welcome");
  await expect.poll(welcome.text).toMatch(/^普通浏览器\s+此浏览器不属于任何店铺/);
  await expect.poll(panel.text).toMatch(/在 Korvane 中新建对话.*普通浏览器 · Korvane/s);

  // The browser may be gone before it has confirmed the click.
  await panel.press("关闭浏览器").catch(() => {});
  // The old processes must be gone before the next `browse`, which looks for a browser in the same
  // profile folder.
  await expect.poll(processes).toEqual([]);
  await expect.poll((await browse()).panel.text).toMatch(/^普通浏览器.*普通浏览器 · Korvane/s);
});

/** Runs in the side panel. */
async function serverPort(): Promise<number> {
  // `Reflect.get` reaches the extension API without a type declaration for `chrome`. The storage
  // answers with an object keyed by the requested name, hence the second lookup.
  const stored = await Reflect.get(globalThis, "chrome").storage.session.get("korvane.runtime");
  return stored["korvane.runtime"].browserServerPort;
}
