import { spawn } from "node:child_process";
import { createSocket } from "node:dgram";
import { once } from "node:events";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";
import { readJsonFile } from "@korvane/files";
import {
  EXTENSION_ERROR_REPORT_IDENTITY_KEY,
  KORVANE_BROWSER_EXTENSION_KEY,
  KORVANE_BROWSER_EXTENSION_ORIGIN,
  PAGE_ID_ATTRIBUTE,
} from "@korvane/protocol";
import { startDisplay } from "@korvane/shell/testing";
import { expect, onTestFinished, test, vi } from "vitest";
import type { NativeCdpBrowser } from "../devtools/NativeCdpBrowser.ts";
import { listTargets } from "../devtools/targets/targetInfo.ts";
import { resolveStoreProfileDir } from "../profile/browserFolders.ts";
import type { NativeStoreLaunchOptions } from "./attemptStoreLaunch.ts";
import { prepareTestLauncher } from "./testLauncher.fixture.ts";

const SHOP = "http://seller.shop.test";

async function setUp({ onScreen = false } = {}) {
  const display = onScreen ? await startDisplay() : undefined;
  onTestFinished(() => display?.stop());
  const made = await prepareTestLauncher();
  if (display) {
    // As on most desktops, which have both. Left to itself, a browser takes Wayland, and wouldn't start on this one.
    writeFileSync(join(made.home, "wayland-0"), "");
    const wayland = { XDG_RUNTIME_DIR: made.home, WAYLAND_DISPLAY: "wayland-0", XDG_SESSION_TYPE: "wayland" };
    Object.assign(made.options.env, wayland, { DISPLAY: display.name });
  }
  const launcher = made.createLauncher();

  async function openStore(storeId: string, changes?: Partial<NativeStoreLaunchOptions>) {
    const [onClosed, onSnapshot] = [vi.fn(), vi.fn()];
    const outcome = await launcher.launchStore(made.storeLaunch(storeId, changes), onClosed, onSnapshot);
    const pid = Number(
      made
        .entries("store browser spawned")
        .map(({ details }) => Object(details).processPid)
        .at(-1),
    );
    const target = { kind: "store", storeId } as const;
    const browser = async () => (await launcher.getCdpBrowser(target)) as NativeCdpBrowser;
    const pages = async () => (await browser()).listPages();
    const [first] = await pages();
    // Who opens it, such as the agent, goes on from there.
    expect(first?.url).toContain("/security-check");
    const pageId = String(first?.pageId);
    const evaluate = async (expression: string) => (await browser()).evaluate(pageId, expression);
    /** Waits until one of its pages reads so. */
    async function shows(content: string): Promise<void> {
      const texts = async () =>
        Promise.all((await pages()).map(async (page) => (await browser()).getText(page.pageId, 200)));
      await expect.poll(texts).toContain(content);
    }
    async function visit(url: string, content?: string): Promise<void> {
      await (await browser()).navigate(pageId, url);
      if (content) await shows(content);
    }
    return { outcome, onClosed, onSnapshot, pid, target, browser, pages, pageId, evaluate, shows, visit };
  }
  const profileFile = (storeId: string, name: string) =>
    join(resolveStoreProfileDir(made.options.userDataDir, { companyId: "c1", storeId }), name);
  return { ...made, display, launcher, openStore, profileFile };
}

test("two stores beside the plain browser keep their own sign-ins through a crash, a clear and a close", async () => {
  const { launcher, openStore, display, profileFile, processes } = await setUp({ onScreen: true });
  await launcher.launchDirect({ lifecycleId: "direct" }, vi.fn());
  const crashed = await openStore("s1");
  await crashed.visit(`${SHOP}/sign-in`);
  // No page changes after this, so only the regular snapshots can see the cookie.
  await crashed.shows(`${SHOP}/sign-in knows nobody`);
  await crashed.evaluate(`document.cookie = "late=1"`);
  const other = await openStore("s2");
  await other.visit(`${SHOP}/orders`, `${SHOP}/orders knows nobody`);
  await expect.poll(() => crashed.onSnapshot.mock.lastCall?.[0]).toHaveLength(2);
  process.kill(crashed.pid, "SIGKILL");
  await expect.poll(() => crashed.onClosed.mock.calls).toEqual([[undefined]]);

  const broken = { name: "bad", value: "a;b", domain: "shop.test" };
  const foreign = { name: "foreign", value: "1", domain: "else.test" };
  const addressed = { name: "addressed", value: "1", url: "http://seller.shop.test/" };
  const kept = [broken, foreign, addressed, ...(launcher.takeCookiesBeforeClose("s1") ?? [])];
  const store = await openStore("s1", { chooseCookies: () => kept });
  const restored = (await (await store.browser()).getCookies()).map(({ name }) => name);
  expect(restored.sort()).toEqual(["addressed", "late", "session"]);
  expect(readJsonFile(profileFile("s1", "Default/Preferences"))).toMatchObject({ credentials_enable_service: false });

  const activeWindow = (...command: string[]) => display?.run("xdotool", "getactivewindow", ...command);
  await launcher.focusStore("s2");
  await expect.poll(() => activeWindow("getwindowpid")).toBe(String(other.pid));
  activeWindow("windowminimize", "--sync");
  await expect.poll(() => activeWindow("getwindowpid")).not.toBe(String(other.pid));
  await launcher.focusStore("s2");
  await expect.poll(() => activeWindow("getwindowpid")).toBe(String(other.pid));

  await other.visit(`${SHOP}/sign-in`);
  await store.visit(`${SHOP}/orders`);
  await store.evaluate(`document.cookie = "lasting=1; max-age=9999"; localStorage.token = "t"`);
  writeFileSync(profileFile("s1", "Default/Bookmarks.bak"), "mine");
  await launcher.clearProfile("s1", "c1");
  expect([store.onClosed.mock.calls.length, launcher.takeCookiesBeforeClose("s1")]).toEqual([1, undefined]);
  expect(readFileSync(profileFile("s1", "Default/Bookmarks.bak"), "utf8")).toBe("mine");
  const cleared = await openStore("s1");
  await cleared.visit(`${SHOP}/orders`, `${SHOP}/orders knows nobody`);
  expect(await cleared.evaluate("localStorage.length")).toBe(0);
  await other.visit(`${SHOP}/orders`, `${SHOP}/orders knows session=secret`);

  await other.evaluate(`document.cookie = "last=1"`);
  // A page doesn't wait until its browser has noted the cookie.
  await expect.poll(async () => (await other.browser()).getCookies()).toHaveLength(2);
  await launcher.closeAllStores();
  expect(launcher.takeCookiesBeforeClose("s2")).toHaveLength(2);
  expect(launcher.getHealthWatchdogProcesses()).toMatchObject([{ role: "browser-direct" }]);
  await launcher.closeDirect();
  await expect.poll(processes).toEqual([]);
}, 180_000);

test("who closes a store's last tab or its window stays signed in there, also while we close it ourselves", async () => {
  const { launcher, openStore, display } = await setUp({ onScreen: true });
  const closeWindow = () => display?.run("wmctrl", "-c", "Chromium");
  const ofBrowser = ["search", "--onlyvisible", "--name", "Chromium"];
  for (const close of [
    () => display?.run("xdotool", ...ofBrowser, "windowactivate", "--sync", "key", "ctrl+w"),
    closeWindow,
    async () => {
      closeWindow();
      await sleep(5);
      await launcher.closeStore("s1");
    },
  ]) {
    const store = await openStore("s1");
    await store.visit(`${SHOP}/sign-in`);
    await store.evaluate(`document.cookie = "lasting=1; max-age=9999"`);
    await expect.poll(() => store.onSnapshot.mock.lastCall?.[0]).toHaveLength(2);
    await close();
    await expect.poll(() => store.onClosed.mock.calls).toHaveLength(1);
    expect(launcher.takeCookiesBeforeClose("s1")).toHaveLength(2);
  }
}, 90_000);

test("who types in one store loses no letter while the agent presses in another, also in front, and opens a third", async () => {
  const { openStore, display } = await setUp({ onScreen: true });
  const [worked, person] = [await openStore("s1"), await openStore("s2")];
  for (const store of [worked, person]) await store.visit(`${SHOP}/orders`, `${SHOP}/orders knows nobody`);
  const browser = await worked.browser();
  const behind = await browser.createPage(`${SHOP}/behind`, { background: true });
  await worked.shows(`${SHOP}/behind knows nobody`);
  const pages = [behind, worked.pageId];
  const button = `document.body.innerHTML = '<button onclick="did++">Refund</button>', window.did = 0`;
  for (const pageId of pages) {
    await browser.evaluate(pageId, button);
    await browser.awakePages.wake(pageId, pageId === worked.pageId);
  }
  await person.evaluate(`document.body.innerHTML = '<textarea style="position: fixed; inset: 0"></textarea>'`);
  const ofPerson = String(
    display?.run("xdotool", "search", "--all", "--onlyvisible", "--pid", `${person.pid}`, "--name", "Chromium"),
  );
  const field = ["mousemove", "--window", ofPerson, "300", "500"];
  const caretAfterClick = () => {
    display?.run("xdotool", "windowactivate", "--sync", ofPerson, ...field, "click", "1");
    return person.evaluate("document.activeElement.tagName");
  };
  // A window that has just opened doesn't pass on the first clicks yet.
  await expect.poll(caretAfterClick).toBe("TEXTAREA");
  const inFront = () => [
    display?.run("xdotool", "getactivewindow"),
    display?.run("xprop", "-root", "_NET_CLIENT_LIST_STACKING").split(", ").at(-1),
  ];
  const before = inFront();

  const sentence = "each letter arrives, and every pause is long enough for a window to come up";
  const env = { ...process.env, DISPLAY: display?.name };
  const type = () => once(spawn("xdotool", ["type", "--delay", "80", sentence], { env }), "exit");
  const typed = type();
  for (let click = 0; click < 10; click++) {
    for (const pageId of pages) await browser.clickByCoordinates(pageId, 30, 20);
    await sleep(200);
  }
  await browser.createPage("about:blank", { background: true });
  await typed;
  expect(await Promise.all(pages.map((pageId) => browser.evaluate(pageId, "did")))).toEqual([10, 10]);
  const written = () => person.evaluate(`document.querySelector("textarea").value`);
  await expect.poll(written).toBe(sentence);
  expect(inFront()).toEqual(before);

  await Promise.all([type(), openStore("s3", { isBehind: true })]);
  await expect.poll(written).toBe(sentence + sentence);
  expect(inFront()).toEqual(before);
}, 120_000);

test("a page's calls for a direct connection don't leave past the store's proxy, nor reach this computer", async () => {
  const { openStore } = await setUp();
  const stun = createSocket("udp4");
  onTestFinished(() => void stun.close());
  const onRequest = vi.fn();
  stun.on("message", onRequest);
  await once(stun.bind(0, "127.0.0.1"), "listening");
  const otherProgram = createServer((_request, response) => void response.end(onRequest("http")));
  onTestFinished(() => void otherProgram.close());
  await once(otherProgram.listen(0, "127.0.0.1"), "listening");

  const store = await openStore("s1");
  await store.visit(`${SHOP}/call`);
  await store.evaluate(`(async () => {
    window.call = new RTCPeerConnection({ iceServers: [{ urls: "stun:127.0.0.1:${stun.address().port}" }] });
    call.createDataChannel("data");
    await call.setLocalDescription(await call.createOffer());
    fetch("http://127.0.0.1:${Object(otherProgram.address()).port}", { mode: "no-cors" }).catch(() => {});
    // The first request leaves at once, and nobody answers it.
    await new Promise((resolve) => setTimeout(resolve, 2000));
  })()`);
  expect([await store.evaluate("call.iceGatheringState"), onRequest.mock.calls]).toEqual(["complete", []]);
});

test("a refused host shows the blocked page: typed, from a link to a new tab, fetched ahead, and after a wake-up", async () => {
  const made = await setUp({ onScreen: true });
  const { launcher, openStore, proxied, refusedHosts, shellWeb, launcherOptions, options } = made;
  // Only a site that counts as secure has pages fetched ahead.
  const trusting = join(String(options.env.HOME), "trusting");
  const origins = "http://form.test,http://old.form.test";
  const script = `#!/bin/sh\nexec chromium --unsafely-treat-insecure-origin-as-secure=${origins} "$@"\n`;
  writeFileSync(trusting, script, { mode: 0o700 });
  options.env.KORVANE_TEST_CHROMIUM = trusting;
  const store = await openStore("s1", { loginUrl: undefined });
  const port = launcherOptions.getBrowserServerPort();
  await expect
    .poll(store.pages)
    .toMatchObject([{ url: `${shellWeb.url}/security-check?storeId=s1&browserServerPort=${port}` }]);
  const [observePage, observeConnection] = [vi.fn(), vi.fn()];
  await launcher.registerNativePageObserver(store.target, observePage);
  launcher.registerConnectionObserver(store.target, observeConnection);
  const call = (path: string, init = {}) =>
    store.evaluate(`fetch("${path}", ${JSON.stringify(init)}).then((r) => r.text())`);
  expect(await call("/api/browser-runtime/context")).toBe("GET /api/browser-runtime/context?storeId=s1 ");

  const browser = await store.browser();
  const working = await browser.createPage();
  await browser.navigate(working, "http://form.test/");
  await store.shows("http://form.test/ knows nobody");
  const link = { href: "http://refused.test/link", target: "_blank" };
  await browser.evaluate(working, `Object.assign(document.createElement("a"), ${JSON.stringify(link)}).click()`);
  await store.shows("Blocked: http://refused.test/link");
  const blocked = (await store.pages()).find(({ url }) => url.includes("/block?"));
  // As its button does, since a page can't close a tab that was opened for it.
  await browser.evaluate(String(blocked?.pageId), `location.assign("?close")`);
  await expect.poll(async () => JSON.stringify(await store.pages())).not.toContain("/block?");
  expect(observePage).toHaveBeenCalledWith({ pageId: working, url: "http://form.test/" });

  refusedHosts.add("old.form.test");
  const ahead = "http://old.form.test/";
  const rules = { type: "speculationrules", text: JSON.stringify({ prefetch: [{ urls: [ahead] }] }) };
  await browser.evaluate(
    working,
    `document.body.append(Object.assign(document.createElement("script"), ${JSON.stringify(rules)}))`,
  );
  await expect.poll(() => proxied).toContain(ahead);
  await browser.evaluate(working, `location.assign("${ahead}")`);
  await store.shows(`Blocked: ${ahead}`);
  await browser.evaluate(working, "history.back()");
  await store.shows("http://form.test/ knows nobody");

  launcher.suspendNativeRuntimeMonitors();
  await browser.createPage("http://refused.test/asleep");
  await store.shows("Blocked: http://refused.test/asleep");
  // As when the cloud is still out of reach: what was open before must not be taken away.
  refusedHosts.add("form.test");
  await launcher.reconnectNativeRuntimeMonitors();
  const start = "/v1/browser-envs/s1/self-check/start";
  const emptyJson = { method: "POST", headers: { "Content-Type": "application/json" } };
  await expect.poll(() => call(start, emptyJson)).toBe(`POST ${start} {}`);
  await store.visit("http://refused.test/typed", "Blocked: http://refused.test/typed");
  await store.shows("http://form.test/ knows nobody");
  expect(proxied.filter((url) => url.includes("refused.test"))).toEqual([]);
  expect(observeConnection).toHaveBeenCalledTimes(2);

  await launcher.closeStore("s1");
  expect([store.onSnapshot.mock.calls, launcher.takeCookiesBeforeClose("s1")]).toEqual([[], undefined]);
});

test("our extension gets its panel without a click in any page, page ids and identity, replaces forbidden pages, and reports downloads", async () => {
  const { launcher, openStore, options, launcherOptions, entries, routes, services } = await setUp({ onScreen: true });
  const server = `http://127.0.0.1:${launcherOptions.getBrowserServerPort()}`;
  const extensionDir = join(options.resourcesPath, "chrome-mv3");
  const files = {
    "manifest.json": JSON.stringify({
      manifest_version: 3,
      name: "Test",
      version: "1",
      key: KORVANE_BROWSER_EXTENSION_KEY,
      permissions: ["debugger", "storage", "downloads", "sidePanel"],
      side_panel: { default_path: "sidepanel.html" },
      host_permissions: ["http://127.0.0.1/*"],
      background: { service_worker: "worker.js" },
      content_scripts: [{ matches: ["http://*/*"], js: ["clicks.js"] }],
    }),
    "clicks.js": `addEventListener("mousedown", () => (document.documentElement.title = "clicked"), true);`,
    "sidepanel.html": "Panel",
    "worker.js": `chrome.downloads.onChanged.addListener(async ({ id }) => {
      const [{ finalUrl: url, filename, state }] = await chrome.downloads.search({ id });
      const body = JSON.stringify({ storeId: "s1", id, url, filename, state });
      await fetch("${server}/download-event", { method: "POST", body });
    });`,
    "blocked.html": "No passwords",
    "plugin-manager.html": "Plugins",
  };
  mkdirSync(extensionDir, { recursive: true });
  for (const [name, content] of Object.entries(files)) writeFileSync(join(extensionDir, name), content);
  await launcherOptions.identitySync.sync({ generation: 4, identity: null });

  // The panel takes the keys, so it doesn't wait for a site: meanwhile somebody may type an address.
  const letSiteCome = services.addFault({ path: "/security-check", delayMs: 60_000 });
  const opening = openStore("s1");
  await expect.poll(() => entries("opened sidepanel")).toHaveLength(1);
  letSiteCome();
  const store = await opening;
  const panel = { type: "page", url: `${KORVANE_BROWSER_EXTENSION_ORIGIN}/sidepanel.html` };
  const targets = async () => listTargets((await store.browser()).connection);
  await expect.poll(targets).toContainEqual(expect.objectContaining(panel));
  expect(await store.evaluate("document.documentElement.title")).toBe("");
  await expect.poll(() => store.evaluate("document.hasFocus()")).toBe(true);
  const browser = await store.browser();
  const behind = await browser.createPage("about:blank", { background: true });
  await browser.awakePages.wake(behind);
  await browser.openSidePanel(behind);
  expect(await store.evaluate("document.visibilityState + document.hasFocus()")).toBe("visibletrue");
  // Nor does it keep them when the page in front shows a message, and so can't tell anything.
  const panelPage = async () => Object((await targets()).find((it) => Object(it).url === panel.url)).targetId;
  await browser.closePage(await panelPage());
  const message = await browser.dialogs.watch(store.pageId);
  await store.evaluate("void setTimeout(alert, 100)");
  await expect.poll(() => message.open).toBeDefined();
  await browser.openSidePanel(behind);
  expect(await browser.evaluate(await panelPage(), "document.hasFocus()")).toBe(false);
  await message.dismiss();
  await browser.closePage(behind);
  await store.visit(`${SHOP}/`);
  await expect
    .poll(() => store.evaluate(`document.documentElement.getAttribute("${PAGE_ID_ATTRIBUTE}")`))
    .toBe(store.pageId);

  for (const [url, content] of Object.entries({
    "chrome://password-manager": "No passwords",
    "chrome://extensions": "Plugins",
  })) {
    // Our own navigation may overtake this one.
    await store.visit(url).catch(() => {});
    await store.shows(content);
  }
  const query = `storeId=s1&browserServerPort=${launcherOptions.getBrowserServerPort()}`;
  expect(await store.pages()).toMatchObject([
    { url: `${KORVANE_BROWSER_EXTENSION_ORIGIN}/plugin-manager.html?${query}` },
  ]);
  await expect
    .poll(() => store.evaluate("chrome.storage.session.get()"))
    .toMatchObject({ [EXTENSION_ERROR_REPORT_IDENTITY_KEY]: { generation: 4 } });

  let finishDownload = () => {};
  routes.set("/orders.csv", (_request, response) => {
    response
      .writeHead(200, { "content-type": "text/csv", "content-disposition": "attachment" })
      .write("sku\n".repeat(999));
    finishDownload = () => response.end();
  });
  routes.set("/download-event", async (request, response) => {
    launcher.handleExtensionDownloadEvent(JSON.parse(await text(request)));
    response.end();
  });
  await (await store.browser()).createPage(`${server}/orders.csv`);
  await expect.poll(() => launcher.getDownloads("s1")).toMatchObject([{ state: "in_progress" }]);
  await launcher.reconnectNativeRuntimeMonitors();
  finishDownload();
  const savePath = join(String(launcher.getDownloadDir("s1")), "orders.csv");
  await expect.poll(() => launcher.getDownloads("s1")).toMatchObject([{ state: "completed", savePath }]);
});

test("a launch that fails is tried once more in silence, and one that is given up or closed isn't", async () => {
  const { launcher, createLauncher, openStore, storeLaunch, options, entries, processes } = await setUp();
  const spawns = () => entries("store browser spawned").length;
  const failsOnce = join(String(options.env.HOME), "fails-once");
  const script = '#!/bin/sh\n[ -e "$0.ran" ] && exec chromium "$@"\ntouch "$0.ran"\nexit 1\n';
  writeFileSync(failsOnce, script, { mode: 0o700 });
  options.env.KORVANE_TEST_CHROMIUM = failsOnce;
  const store = await openStore("s1", { exitIp: " 203.0.113.7 " });
  expect([spawns(), store.onClosed.mock.calls, store.outcome.exitIp]).toEqual([2, [], "203.0.113.7"]);
  await launcher.launchStore(storeLaunch("s1"), vi.fn());
  await expect(launcher.launchStore(storeLaunch("s1", { companyId: "c2" }), vi.fn())).rejects.toThrow(
    "Store browser belongs to a different company",
  );
  await launcher.clearProfile(undefined, "c1");
  expect(store.onClosed).toHaveBeenCalledOnce();

  const onClosed = vi.fn();
  const givenUp = storeLaunch("s2", { isLaunchCurrent: () => spawns() < 3 });
  await expect(launcher.launchStore(givenUp, onClosed)).rejects.toMatchObject({ code: "LAUNCH_OVERTAKEN" });
  const closedAtOnce = createLauncher({
    logBrowserMode(level, message, details) {
      options.logBrowserMode(level, message, details);
      if (message.includes("CDP connection ready")) void closedAtOnce.closeStore("s3");
    },
  });
  await expect(closedAtOnce.launchStore(storeLaunch("s3"), onClosed)).rejects.toMatchObject({
    code: "LAUNCH_OVERTAKEN",
  });
  expect([spawns(), onClosed.mock.calls.length]).toEqual([4, 2]);
  await expect.poll(processes).toEqual([]);
});
