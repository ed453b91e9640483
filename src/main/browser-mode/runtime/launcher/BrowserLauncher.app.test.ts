import { randomUUID } from "node:crypto";
import { chmodSync, mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DIRECT_RUNTIME_KEY, KORVANE_BROWSER_EXTENSION_ID, KORVANE_BROWSER_EXTENSION_KEY } from "@korvane/protocol";
import { startDisplay } from "@korvane/shell/testing";
import { expect, onTestFinished, test, vi } from "vitest";
import { KERNEL_BINARY_PATH_VARIABLE } from "../kernel/kernelEnvironment.ts";
import type { BrowserLauncherOptions } from "./BrowserLauncher.ts";
import { prepareTestLauncher } from "./testLauncher.fixture.ts";

const DIRECT = { kind: "direct" } as const;

async function setUp(changes: Partial<BrowserLauncherOptions> = {}) {
  const made = await prepareTestLauncher();

  function startRun() {
    const launcher = made.createLauncher({ getBrowserServerPort: () => undefined, ...changes });
    const onClosed = vi.fn();
    const launch = () => launcher.launchDirect({ lifecycleId: randomUUID(), companyName: "Acme" }, onClosed);
    async function connect() {
      const browser = await launcher.getCdpBrowser(DIRECT);
      if (!browser) throw new Error("No browser runs");
      return browser;
    }
    async function open() {
      await launch();
      const browser = await connect();
      const welcome = { url: `${made.shellWeb.url}/welcome?storeId=__direct__`, title: "Standard browser · Korvane" };
      await expect.poll(() => browser.listPages()).toMatchObject([welcome]);
      const [page] = await browser.listPages();
      return { browser, pageId: String(page?.pageId), pid: Number(launcher.getHealthWatchdogProcesses()[0]?.pid) };
    }
    return { launcher, onClosed, launch, connect, open };
  }
  return { ...made, ...startRun(), startRun };
}

test("launches asked for together start one browser, and closes leave no process", async () => {
  const crashGuard = { assign: vi.fn(), close: vi.fn() };
  const made = await setUp({ createCrashGuard: () => crashGuard });
  const { launcher, launch, open, onClosed, processes, kernelManager, entries } = made;
  const [{ pid }] = await Promise.all([open(), launch()]);
  expect(launcher.getHealthWatchdogProcesses()).toEqual([{ pid, role: "browser-direct" }]);
  expect([entries("browser spawned").length, crashGuard.assign.mock.calls]).toEqual([1, [[pid]]]);
  await expect(kernelManager.clearKernel()).rejects.toThrow("KERNEL_IN_USE");

  await Promise.all([launcher.closeDirect(), launcher.closeDirect()]);
  expect([onClosed.mock.calls, crashGuard.close.mock.calls]).toEqual([[[undefined]], [[]]]);
  await expect.poll(() => entries("CDP close command result")).toHaveLength(1);
  expect([await launcher.getCdpBrowser(DIRECT), launcher.getDownloadDir(DIRECT_RUNTIME_KEY)]).toEqual([null, null]);
  await expect.poll(processes).toEqual([]);

  await launch();
  await launcher.closeDirect();
  await expect.poll(processes).toEqual([]);
  await kernelManager.clearKernel();
});

test("a killed browser is noticed, a frozen one is ended, and none outlives the application", async () => {
  const { launcher, open, onClosed, processes, entries } = await setUp();
  process.kill((await open()).pid, "SIGKILL");
  await expect.poll(() => onClosed.mock.calls).toEqual([[undefined]]);

  process.kill(-(await open()).pid, "SIGSTOP");
  await launcher.closeDirect();
  expect(entries("native close completed")).toMatchObject([
    { details: { forcedTermination: true, signal: "SIGKILL" } },
  ]);

  await open();
  launcher.forceCloseAll();
  await expect.poll(processes).toEqual([]);
});

test("a browser that is let go quits, and one that stays is ended", async () => {
  const { open, launch, onClosed, processes, options, entries } = await setUp();
  (await open()).browser.close();
  await expect.poll(() => onClosed.mock.calls).toEqual([[undefined]]);
  expect(entries("native process exited")).toMatchObject([{ details: { exitCode: 0 } }]);

  const deaf = join(String(options.env.HOME), "deaf");
  writeFileSync(deaf, "#!/bin/sh\nexec 3<&- 4>&-\nexec sleep 60\n", { mode: 0o700 });
  options.env.KORVANE_TEST_CHROMIUM = deaf;
  await launch();
  await expect.poll(() => onClosed.mock.calls).toHaveLength(2);
  await expect.poll(processes).toEqual([]);
});

test("the last page's end is noticed, also after a sleep", async () => {
  const { launcher, open, connect, onClosed, processes } = await setUp();
  const { pageId } = await open();
  launcher.suspendNativeRuntimeMonitors();
  await launcher.reconnectNativeRuntimeMonitors();

  await (await connect()).closePage(pageId);
  await expect.poll(() => onClosed.mock.calls).toEqual([["last_window_closed"]]);
  await expect.poll(processes).toEqual([]);
});

test("on a screen, the browser opens one window, and the user's closing it is noticed", async () => {
  const display = await startDisplay();
  onTestFinished(() => display.stop());
  const { options, open, onClosed, processes } = await setUp();
  options.env.DISPLAY = display.name;
  await open();
  await expect.poll(() => display.run("wmctrl", "-l")).toMatch(/^.*Standard browser.*$/);

  display.run("wmctrl", "-c", "Standard browser");
  await expect.poll(() => onClosed.mock.calls).toEqual([["last_window_closed"]]);
  await expect.poll(processes).toEqual([]);
});

test("a browser left by an earlier run is ended at the next launch", async () => {
  const { open, startRun, processes } = await setUp();
  const left = await open();
  const next = await startRun().open();
  expect(processes()).toContain(next.pid);
  expect(processes()).not.toContain(left.pid);
});

test("a download that the agent causes lands in the company's folder and in its session's list", async () => {
  const { launcher, open, options } = await setUp();
  const { browser, pageId } = await open();
  const target = { ...DIRECT, sessionId: "s1", pageId };
  launcher.activateSession(target);
  launcher.markDownloadFromAgentAction(target, "browser_evaluate", {});
  const link = { href: "data:text/csv,sku", download: "orders.csv" };
  await browser.evaluate(pageId, `Object.assign(document.createElement("a"), ${JSON.stringify(link)}).click()`);

  const downloadDir = join(options.userDataDir, "browser-mode/downloads/Acme/普通浏览器");
  const savePath = join(downloadDir, "orders.csv");
  await expect.poll(() => launcher.getDownloads(DIRECT_RUNTIME_KEY)).toMatchObject([{ state: "completed", savePath }]);
  expect([launcher.getDownloadDir(DIRECT_RUNTIME_KEY), readFileSync(savePath, "utf8")]).toEqual([downloadDir, "sku"]);
});

test("a dialog that was open before anybody asked is known", async () => {
  const { browser, pageId } = await (await setUp()).open();
  await browser.evaluate(pageId, `void setTimeout(() => alert("Sold out"))`);
  const openDialog = async () => (await browser.dialogs.watch(pageId)).open;
  await expect.poll(openDialog).toEqual({ type: "alert", message: "Sold out" });
});

test("our extension is loaded when the resources have it", async () => {
  const { open, options } = await setUp();
  const extensionDir = join(options.resourcesPath, "chrome-mv3");
  const manifest = { manifest_version: 3, name: "Test", version: "1", key: KORVANE_BROWSER_EXTENSION_KEY };
  mkdirSync(extensionDir, { recursive: true });
  writeFileSync(join(extensionDir, "manifest.json"), JSON.stringify(manifest));
  const { browser, pageId } = await open();
  await browser.navigate(pageId, `chrome-extension://${KORVANE_BROWSER_EXTENSION_ID}/manifest.json`);
  await expect.poll(() => browser.getText(pageId, 100)).toContain("manifest_version");
});

test("the browser gets the user's variables but none of our secrets, and a profile that others can't enter", async () => {
  const { launch, onClosed, options } = await setUp();
  const probe = join(options.env.HOME ?? "", "probe");
  writeFileSync(probe, '#!/bin/sh\nenv > "$0.env"\n', { mode: 0o700 });
  const ours = { KORVANE_DEV_LOGIN_SESSION: "hidden", DUNMERE_API_KEY: "hidden", SHELL_CONTROL: "hidden" };
  const usersOwn = { https_proxy: "http://proxy.test", LC_ALL: "xx_XX.UTF-8" };
  Object.assign(options.env, ours, usersOwn, { KORVANE_TEST_CHROMIUM: probe });
  await launch();
  await expect.poll(() => onClosed.mock.calls).toHaveLength(1);

  // A locale that isn't installed would end the page where a file with a Chinese name is picked.
  const given = readFileSync(`${probe}.env`, "utf8").match(/^.*(hidden|proxy|LC_ALL|LANGUAGE).*$/gm);
  expect(given?.sort()).toEqual(["LANGUAGE=xx_XX.UTF-8", "LC_ALL=C.UTF-8", "https_proxy=http://proxy.test"]);
  expect(statSync(join(options.userDataDir, "browser-mode/direct-profile")).mode & 0o777).toBe(0o700);
});

test("nobody waits for a kernel that ends at once, and one that can't start fails the launch", async () => {
  const { launch, connect, onClosed, options, entries } = await setUp();
  options.env.KORVANE_TEST_CHROMIUM = "false";
  await launch();
  await expect(connect()).rejects.toThrow("native browser CDP unavailable: the browser has exited");
  await expect.poll(() => onClosed.mock.calls).toEqual([[undefined]]);

  chmodSync(String(options.env[KERNEL_BINARY_PATH_VARIABLE]), 0o600);
  await expect(launch()).rejects.toThrow("failed to spawn native direct browser process (no pid)");
  expect(entries("retrying native browser launch")).toHaveLength(1);
});
