import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import {
  EXTENSION_ERROR_REPORT_IDENTITY_KEY,
  KORVANE_BROWSER_EXTENSION_ID,
  KORVANE_BROWSER_EXTENSION_KEY,
} from "@korvane/protocol";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { evaluateInSession } from "./connection/evaluateInSession.ts";
import type { NativeCdpBrowser } from "./NativeCdpBrowser.ts";
import { CdpFrameTree, childFramesOf, frameFullUrl, trackIsolatedContexts } from "./targets/frames.ts";
import { withPageSession, withWorkerSession } from "./targets/sessions.ts";
import { isBrowserExtensionWorker, listTargets } from "./targets/targetInfo.ts";
import { type HeadlessBrowser, launchHeadlessBrowser, openLoadedPage } from "./testing/headlessBrowser.fixture.ts";
import { type LocalSites, serveLocalSites } from "./testing/localSites.fixture.ts";

const EXTENSION_ORIGIN = `chrome-extension://${KORVANE_BROWSER_EXTENSION_ID}`;
const EXTENSION_FILES = {
  "manifest.json": JSON.stringify({
    manifest_version: 3,
    name: "Test",
    version: "1",
    key: KORVANE_BROWSER_EXTENSION_KEY,
    permissions: ["storage"],
    background: { service_worker: "background.js" },
    content_scripts: [{ matches: ["https://*/*"], js: ["content.js"], run_at: "document_start" }],
  }),
  "background.js": `chrome.runtime.onMessage.addListener(() => {});
    self.__korvanePluginAutofillBootstrap__ = async (bootstrap) => { self.bootstrap = bootstrap; return true; };`,
  "content.js": "var inContentWorld = true;",
  "blocked.html": "Blocked",
  "sidepanel.html": "Side panel",
};

let extensionFolder: string;
let sites: LocalSites;
let chromium: HeadlessBrowser;
let browser: NativeCdpBrowser;

beforeAll(async () => {
  extensionFolder = mkdtempSync(join(tmpdir(), "korvane-extension-"));
  for (const [name, text] of Object.entries(EXTENSION_FILES)) writeFileSync(join(extensionFolder, name), text);
  sites = await serveLocalSites();
  chromium = await launchHeadlessBrowser([...sites.flags, `--load-extension=${extensionFolder}`]);
  browser = chromium.browser;
  await browser.observeManagedExtensions([KORVANE_BROWSER_EXTENSION_ID], { timeoutMs: 60_000 });
});

afterAll(async () => {
  await chromium?.stop();
  sites?.close();
  rmSync(extensionFolder, { recursive: true });
});

const findWorker = async () => (await listTargets(browser.connection)).find(isBrowserExtensionWorker);

async function inWorker(expression: string): Promise<unknown> {
  const { connection } = browser;
  const workerId = String((await findWorker())?.targetId);
  return withWorkerSession(connection, workerId, (sessionId) =>
    evaluateInSession(connection, sessionId, { expression }),
  );
}

async function restartWorker(): Promise<void> {
  const pageId = await openLoadedPage(browser, `${EXTENSION_ORIGIN}/blocked.html`);
  await browser.connection.send("Target.closeTarget", { targetId: (await findWorker())?.targetId });
  await expect.poll(findWorker).toBeUndefined();
  await browser.evaluate(pageId, "chrome.runtime.sendMessage('wake up').catch(() => {})");
  await browser.closePage(pageId);
}

/** Fails when the calls never stop, as they wouldn't if our own sessions counted as changes. */
async function expectToSettle(callback: { mock: { calls: unknown[] } }): Promise<void> {
  await vi.waitFor(async () => {
    const before = callback.mock.calls.length;
    await sleep(500);
    expect(callback.mock.calls).toHaveLength(before);
  }, 15_000);
}

test("a loaded extension is told from one that shows no sign of life", async () => {
  const [ours, missing] = [KORVANE_BROWSER_EXTENSION_ID, "a".repeat(32)];
  expect(await browser.observeManagedExtensions([missing, ours, ours], { timeoutMs: 1500 })).toEqual([
    { extensionId: missing, status: "load_unverified" },
    { extensionId: ours, status: "loaded", evidence: "service_worker" },
  ]);
});

test("our extension's pages are listed, except its side panel", async () => {
  const blockedId = await openLoadedPage(browser, `${EXTENSION_ORIGIN}/blocked.html`);
  const panelId = await openLoadedPage(browser, `${EXTENSION_ORIGIN}/sidepanel.html`);
  const listed = (await browser.listPages()).map(({ pageId }) => pageId);
  expect(listed).toContain(blockedId);
  expect(listed).not.toContain(panelId);
  await Promise.all([browser.closePage(blockedId), browser.closePage(panelId)]);
});

test("frames are read with their fragments, and the extension's world is found", async () => {
  const url = sites.serve(
    "https://shop.test/",
    `<iframe src="/inner#box"></iframe><iframe src="https://other.test/"></iframe>`,
  );
  const { connection } = browser;
  await withPageSession(connection, await openLoadedPage(browser, `${url}#top`), async (sessionId) => {
    const { contexts, unsubscribe } = trackIsolatedContexts(connection, sessionId);
    onTestFinished(unsubscribe);
    await connection.send("Runtime.enable", {}, sessionId);
    const tree = CdpFrameTree.parse((await connection.send("Page.getFrameTree", {}, sessionId)).frameTree);
    // The other site's frame is a target of its own.
    expect([tree.frame, ...childFramesOf(tree)].map(frameFullUrl)).toEqual([`${url}#top`, `${url}inner#box`]);
    expect([...contexts.values()]).toMatchObject([{ auxData: { frameId: tree.frame.id } }]);
    const script = { expression: "inContentWorld", uniqueContextId: [...contexts.keys()][0] };
    expect(await connection.send("Runtime.evaluate", script, sessionId)).toMatchObject({ result: { value: true } });
  });
});

test("the worker gets its bootstrap, and gets it again when it restarts", async () => {
  const bootstrap = {
    scope: { companyId: "company", storeId: "store", launchId: "launch", authGeneration: 1 },
    bearerToken: "t".repeat(43),
    expiresAt: 1,
    browserServerPort: 19_876,
  };
  const provide = vi.fn(() => bootstrap);
  const dispose = browser.watchPluginAutofillWorker(provide);
  onTestFinished(dispose);
  await expect.poll(() => inWorker("self.bootstrap")).toEqual(bootstrap);
  await expectToSettle(provide);
  await restartWorker();
  await expect.poll(() => inWorker("self.bootstrap")).toEqual(bootstrap);

  dispose();
  expect(await browser.bootstrapPluginAutofill({ ...bootstrap, bearerToken: "short" })).toBe(false);
  expect(await browser.bootstrapPluginAutofill(null)).toBe(true);
  expect(await inWorker("self.bootstrap")).toBeNull();
});

test("the newest identity reaches the running worker and every new one", async () => {
  const identity = { accountId: "account", companyId: "company", email: "a@shop.test", name: `"Ann"` };
  const stored = () => inWorker("chrome.storage.session.get()");
  await browser.syncExtensionErrorReportIdentity({ generation: 1, identity: null });
  await browser.syncExtensionErrorReportIdentity({ generation: 3, identity });
  await browser.syncExtensionErrorReportIdentity({ generation: 2, identity: null });
  const newest = { [EXTENSION_ERROR_REPORT_IDENTITY_KEY]: { generation: 3, identity } };
  expect(await stored()).toEqual(newest);

  await inWorker("chrome.storage.session.clear()");
  await restartWorker();
  await expect.poll(stored).toEqual(newest);
  expect(chromium.warnings).toEqual([]);
});

test("the monitor follows a browser from its first page to its last window, and the browser quits when asked", async () => {
  const own = await launchHeadlessBrowser(sites.flags);
  onTestFinished(own.stop);
  const callbacks = {
    // As the launcher does: every report is answered with a session on that page.
    onPageAvailable: vi.fn(({ targetId }) => own.browser.setPageIdentity(targetId)),
    onLastPageClosing: vi.fn(),
    onLastBrowserWindowClosed: vi.fn(),
  };
  const shouldSuppressStartupPage = ({ url }: { url: string }) => url.endsWith("/welcome");
  await own.browser.createNativeRuntimeMonitor({ ...callbacks, shouldSuppressStartupPage }).start();
  const pageId = await openLoadedPage(own.browser, "https://shop.test/orders");
  const markedId = () => own.browser.evaluate(pageId, "document.documentElement.dataset.kvPageId");
  await expect.poll(markedId).toBe(pageId);
  await expectToSettle(callbacks.onPageAvailable);
  await own.browser.evaluate(
    pageId,
    "delete document.documentElement.dataset.kvPageId; setTimeout(() => location.reload())",
  );
  await expect.poll(markedId).toBe(pageId);

  const welcomeId = await own.browser.createPage("https://tracker.test/welcome");
  await expect.poll(() => own.browser.listPages()).not.toContainEqual(expect.objectContaining({ pageId: welcomeId }));
  expect(callbacks.onLastPageClosing).not.toHaveBeenCalled();

  for (const page of await own.browser.listPages()) await own.browser.closePage(page.pageId);
  await expect.poll(() => callbacks.onLastBrowserWindowClosed).toHaveBeenCalledOnce();
  expect(callbacks.onLastPageClosing).toHaveBeenCalledOnce();

  await own.browser.requestClose(20_000);
  await own.ended;
  await expect.poll(() => own.browser.isDisconnected()).toBe(true);
});
