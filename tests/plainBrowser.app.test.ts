/*
 * Tests the browser that belongs to no store, from the side panel, from a web page and through the
 * agent. A run with the input "browse" opens it; the tests then connect to its profile, and a
 * small local shop serves pages whose timing and failures are known. What reached the application
 * is read from the events heard in its window and from the recorded dialogs. As launches are
 * shared, a test begins by closing the browser and waiting until its processes are gone.
 */
import { once } from "node:events";
import { readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { answerIn, chatRequest, liveThread } from "@korvane/agent-core/testing";
import type { ChatRequestMessage } from "@korvane/protocol";
import { killAll, processFamily } from "@korvane/shell/testing";
import { expect, onTestFinished, test } from "vitest";
import { withPageSession } from "../src/main/browser-mode/runtime/devtools/targets/sessions.ts";
import { resolveDirectProfileDir } from "../src/main/browser-mode/runtime/profile/browserFolders.ts";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { connect, envelopes, lastWordOf } from "./chatInWindow.ts";
import { MESSAGE_FIELD } from "./composerInWindow.ts";
import { connectToProfile, findPage, findSidePanel, STEERABLE_BROWSERS } from "./extensionInBrowser.ts";
import type { Korvane } from "./launchKorvane.ts";
import { openPage } from "./navigationInWindow.ts";
import { reportedCodes } from "./processWatching.ts";
import { shareKorvane } from "./shareKorvane.ts";

const launch = shareKorvane({ signIn: true, env: { ...STEERABLE_BROWSERS, KORVANE_AGENT_SPEED: "0.02" } });

/**
 * Finds the processes by the profile folder, so other browsers on the machine don't count.
 */
const browserProcesses = ({ paths }: Korvane) => processFamily(resolveDirectProfileDir(paths.userDataDir));

/** The application in this language, with the plain browser closed. */
async function launchIn(locale: string): Promise<Korvane> {
  const app = await launch({ locale });
  await app.page.call("browserModeAPI.closeRuntime", { kind: "direct" });
  // The call may return before the processes have ended, and a new launch on the same profile must
  // not meet them.
  await expect.poll(() => browserProcesses(app)).toEqual([]);
  return connect(app);
}

/** With the browser on its welcome page. */
async function openPlainBrowser(locale: string) {
  const app = await launchIn(locale);
  // Returned to the tests as well, so that they can open the browser again after a close. The run
  // has ended before the connection is made.
  async function browse() {
    await run(app, "browse");
    const browser = await connectToProfile(resolveDirectProfileDir(app.paths.userDataDir));
    return { browser, panel: await findSidePanel(browser) };
  }
  const heard = async (event: string) => app.page.heard(`desktopAPI.${event}`);
  // Starts the listening before anything is pressed, so that an empty list later means that
  // nothing came.
  await Promise.all(["onDeepLink", "onFilePreviewOpen"].map(heard));
  const dialogs = async () => (await app.test.recorded()).filter(({ kind }) => kind === "dialog");
  return { ...(await browse()), browse, app, heard, dialogs };
}

/** "/silent" never answers, and "/gone" isn't found. Any other page sends its text a while after its head. */
async function serveShop() {
  const asked: (string | undefined)[] = [];
  const server = createServer(({ url }, response) => {
    asked.push(url);
    // The address is noted first, so a test can see that the request arrived though no answer ever
    // leaves.
    if (url === "/silent") return;
    response
      .writeHead(url === "/gone" ? 404 : 200, { "content-type": "text/html" })
      .write(`<title>Tea shop</title>${" ".repeat(2000)}`);
    // The title is there 300 ms before the heading, so whoever reads the page too early finds no
    // text in it.
    setTimeout(() => response.end(`<h1>Green tea is back at ${url}</h1>`), 300);
  });
  // Port 0 lets the system choose a free one, which can be read only once the server is listening.
  await once(server.listen(0, "127.0.0.1"), "listening");
  // close waits for open connections, and a request to "/silent" would keep it waiting for good,
  // so these are cut as well.
  onTestFinished(() => void server.close().closeAllConnections());
  return { host: `127.0.0.1:${(server.address() as AddressInfo).port}`, asked };
}

async function endOf(app: Korvane, { requestId }: ChatRequestMessage) {
  // Waits for the end of the run; only then are its envelopes complete.
  const last = await lastWordOf(app, requestId);
  // The window hears all runs, also those going on at the same time, so the others are sorted out
  // by request.
  const heard = (await envelopes(app)).filter((envelope) => envelope.requestId === requestId);
  const outputs = heard.flatMap(({ event }) => (event.type === "TOOL_CALL_RESULT" ? JSON.parse(event.content) : []));
  return { last, outputs, answer: answerIn(liveThread(heard), last.turnId) };
}

async function run(app: Korvane, input: string) {
  const request = chatRequest(input);
  await app.page.call("agentAPI.chat.request", request);
  return endOf(app, request);
}

/** Runs in the web page. */
async function attack(server: string) {
  const bodies = { "/open-in-korvane": '{"newSession":true}', "/close-store": '{"storeId":"__direct__"}' };
  for (const [path, body] of Object.entries(bodies))
    await fetch(server + path, { method: "POST", body, mode: "no-cors" });
  // With no-cors the fetch succeeds without a readable answer, so a refusal doesn't throw here and
  // the next attempt still runs.
  await fetch(`${server}/pick-file?by=script`, { mode: "no-cors" });
  // The promise's resolve function serves as onerror, so this goes on as soon as the picture has
  // failed to load.
  await new Promise((onerror) => Object.assign(new Image(), { onerror, src: `${server}/pick-file?by=picture` }));
  // A form of plain text sends "name=value", which can be made to read as JSON.
  document.body.innerHTML = `<iframe name="out"></iframe>
    <form method="post" enctype="text/plain" target="out" action="${server}/open-in-korvane">
      <input name='{"newSession":true,"rest":"' value='"}'>
    </form>`;
  // The name and value of the field join to {"newSession":true,"rest":"="}, which is valid JSON.
  // The listener is added before the form is sent, or a quick load could be missed.
  await new Promise((resolve) => {
    document.querySelector("iframe")?.addEventListener("load", resolve);
    document.forms[0]?.submit();
  });
  // Without no-cors the browser withholds the answer and the fetch rejects. String turns the error
  // into the text that the test compares.
  return fetch(`${server}/pages?storeId=__direct__`).then((answer) => answer.text(), String);
}

/** Runs in the side panel. */
async function serverPort(): Promise<number> {
  const stored = await Reflect.get(globalThis, "chrome").storage.session.get("korvane.runtime");
  return stored["korvane.runtime"].browserServerPort;
}

test("the side panel hands chats, files and pages to the application, and a web page can do none of it", async () => {
  const { app, browser, panel, heard, dialogs } = await openPlainBrowser("en-US");
  await expect.poll(panel.text).toMatch(/^Standard browser.*Pages.*Standard browser · Korvane/s);
  const shop = await serveShop();
  const server = `http://127.0.0.1:${await panel.evaluate(serverPort)}`;

  const webPageId = await browser.createPage(`http://${shop.host}/`);
  const webPage = await findPage(browser, "http://127.0.0.1");
  await expect.poll(webPage.text).toContain("Green tea is back");
  const statuses: number[] = [];
  await withPageSession(browser.connection, webPageId, async (sessionId) => {
    // Told by the network itself, also of the answers that the page may not read.
    browser.connection.onEvent("Network.responseReceivedExtraInfo", ({ statusCode }) =>
      statuses.push(Number(statusCode)),
    );
    // Events of the network are sent only once this is enabled, so it has to come before the
    // requests.
    await browser.connection.send("Network.enable", {}, sessionId);
    expect(await webPage.evaluate(attack, server)).toBe("TypeError: Failed to fetch");
    // Two posts, two calls of pick-file, the form and the list of pages make six requests, and all
    // six must be refused.
    await expect.poll(() => statuses.filter((status) => status !== 200)).toEqual(Array(6).fill(403));
  });
  // The statuses show the refusals; this shows that nothing was carried out either.
  expect([await heard("onDeepLink"), await dialogs()]).toEqual([[], []]);

  // Leads away from the chat, so that the focus in the message field below must come from the
  // button in the panel.
  await openPage(app.page, "browser");
  await panel.press("New chat in Korvane");
  await expect.poll(() => heard("onDeepLink")).toEqual(["korvane://new-session"]);
  const isWritingThere = (field: string) => document.activeElement?.matches(field);
  await expect.poll(() => app.page.evaluate(isWritingThere, MESSAGE_FIELD)).toBe(true);

  const report = join(app.home, "report.csv");
  writeFileSync(report, "sku\n");
  // Queues the answer for the next open dialog, so no real one has to be used.
  await app.test.answer("open", [report]);
  await panel.press("Choose file");
  await expect.poll(panel.text).toContain(`report.csv\n${report}`);
  await panel.press("Open in Korvane");
  await expect.poll(() => heard("onFilePreviewOpen")).toEqual([report]);

  // The pasted file exists only in memory, so the application must write it to a folder before it
  // can show a path.
  await panel.evaluate(() => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(["pasted"], "note.txt"));
    document.dispatchEvent(new ClipboardEvent("paste", { clipboardData }));
  });
  await expect.poll(panel.text).toMatch(/korvane-browser-attachments\/clip-\d+-note\.txt/);
  await panel.press("Open text");
  // The list goes on from the report opened above, so the page's text is the second entry.
  await expect.poll(() => heard("onFilePreviewOpen")).toHaveLength(2);
  // Either text will do, as the welcome page and the shop's page are both open.
  expect(readFileSync((await heard("onFilePreviewOpen"))[1], "utf8")).toMatch(/belongs to no store|Green tea is back/);
  expect(await accessibilityFaults(panel)).toEqual([]);

  // No answer was queued for this dialog, so it fails.
  await panel.press("Choose folder");
  await expect.poll(panel.text).toContain("Korvane couldn't do that.");
});

test("the welcome page and the side panel speak the application's language, and come back after a close", async () => {
  const { app, browser, panel, browse } = await openPlainBrowser("zh-CN");
  const welcome = await findPage(browser, "/welcome");
  await expect.poll(welcome.text).toMatch(/^普通浏览器\s+此浏览器不属于任何店铺/);
  await expect.poll(panel.text).toMatch(/在 Korvane 中新建对话.*普通浏览器 · Korvane/s);

  // What somebody has written in a page isn't lost unasked. Only a page that has been used may ask.
  const question = await browser.dialogs.watch(welcome.pageId);
  // userGesture makes the script count as use of the page, without which the browser wouldn't ask
  // before closing.
  const runInUse = (expression: string) =>
    withPageSession(browser.connection, welcome.pageId, (session) =>
      browser.connection.send("Runtime.evaluate", { expression, userGesture: true }, session),
    );
  await runInUse('onbeforeunload = () => ""');
  await panel.press("关闭浏览器");
  await expect.poll(() => question.open?.type).toBe("beforeunload");
  // Refusing to leave keeps the browser open, so the panel can be used for the second try.
  await question.dismiss();
  // Takes the question away again, so that the next close goes through unasked.
  await runInUse("onbeforeunload = null");

  // The browser may be gone before it has confirmed the click.
  await panel.press("关闭浏览器").catch(() => {});
  await expect.poll(() => browserProcesses(app)).toEqual([]);
  // The browser is opened once, before the polling starts; only the panel's text is read
  // repeatedly.
  await expect.poll((await browse()).panel.text).toMatch(/^普通浏览器.*普通浏览器 · Korvane/s);
});

test("the agent reads and pictures pages in a browser that it launches, and that goes with the session", async () => {
  const shop = await serveShop();
  const app = await launchIn("en-US");
  const runtimeEvents = async () => (await app.page.heard("browserModeAPI.onEvent")).map(({ type }) => type);
  await runtimeEvents();

  const welcome = await run(app, "browse");
  expect(welcome.outputs.filter(({ ok }) => !ok)).toEqual([]);
  expect(welcome.answer).toContain("This browser belongs to no store");
  // A JPEG file of the JFIF kind has these four letters at bytes 6 to 9, so this shows that a real
  // picture was written.
  expect(readFileSync(welcome.outputs[2].data.screenshotPath).toString("latin1", 6, 10)).toBe("JFIF");
  expect(await runtimeEvents()).toEqual(
    expect.arrayContaining(["runtime:launching", "kernel:ready", "runtime:running"]),
  );

  const silent = chatRequest(`browse ${shop.host}/silent`, { sessionId: welcome.last.sessionId });
  await app.page.call("agentAPI.chat.request", silent);
  // Cancels only after the request has reached the shop, so the run is stopped in the middle of
  // loading.
  await expect.poll(() => shop.asked).toContain("/silent");
  await app.page.call("agentAPI.chat.cancel", {
    type: "chat-cancel",
    requestId: silent.requestId,
    sessionId: silent.sessionId,
  });
  expect((await endOf(app, silent)).last.sessionStatus).toBe("interrupted");
  // Three runs without a session id share one browser at the same time; the answers below must not
  // mix up their pages.
  const atOnce = await Promise.all(["one", "two", "gone"].map((page) => run(app, `browse ${shop.host}/${page}`)));
  // A page that isn't found still counts as a result: the tool succeeds, and the answer tells of
  // the 404.
  expect(atOnce.flatMap(({ outputs }) => outputs).filter(({ ok }) => !ok)).toEqual([]);
  expect(atOnce.map(({ answer }) => answer)).toEqual([
    expect.stringMatching(/opened “Tea shop.*back at \/one/s),
    expect.stringMatching(/opened “Tea shop.*back at \/two/s),
    expect.stringMatching(/error 404.*back at \/gone/s),
  ]);

  // Ends the browser from outside, as a crash would, with no request to close it.
  await killAll(() => browserProcesses(app));
  await expect.poll(runtimeEvents).toContain("runtime:closed");
  expect((await run(app, `browse ${shop.host}`)).answer).toContain("Green tea is back");
  // Exactly one "running" before the close shows that the three runs at once didn't start further
  // browsers, and the one after it that the next run launched a new one.
  expect((await runtimeEvents()).filter((type) => /running|closed/.test(type)).join()).toBe(
    "runtime:running,runtime:closed,runtime:running",
  );
  await expect
    .poll(() => JSON.stringify(app.services.calls({ service: "analytics" })))
    .toMatch(/browser_normal_opened.*browser_ai_action_triggered/);

  await app.page.call("authAPI.logout");
  await expect.poll(() => browserProcesses(app)).toEqual([]);
  await app.signIn();
  await connect(app);
  // Three results that succeeded, as in the first run: signing in again gives back a browser that
  // works.
  expect((await run(app, "browse")).outputs.map(({ ok }) => ok)).toEqual([true, true, true]);
  expect(reportedCodes(app)).toEqual([]);
  await app.quit();
  // Quitting must take the browser along, just as logging out did.
  await expect.poll(() => browserProcesses(app)).toEqual([]);
}, 240_000);
