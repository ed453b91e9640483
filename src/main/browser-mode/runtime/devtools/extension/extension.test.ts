/*
 * Drives a real NativeCdpBrowser over a scripted socket and checks what it sends, when it asks
 * again and what it logs. Time is faked, so a wait passes only when a test advances it, and a
 * promise that needed a timeout would hang its test. Most tests start from browserWithWorker,
 * whose answers describe a browser with a willing worker, and override the one answer they are
 * about.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { NativeCdpBrowser } from "../NativeCdpBrowser.ts";
import {
  connectToScriptedBrowser,
  OUR_WORKER,
  refuse,
  type ScriptedAnswers,
} from "../testing/scriptedBrowser.fixture.ts";
import { createExtensionErrorReportIdentitySync } from "./createExtensionErrorReportIdentitySync.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const BOOTSTRAP = {
  scope: { companyId: "company", storeId: "store", launchId: "launch", authGeneration: 0 },
  bearerToken: "t".repeat(43),
  expiresAt: 1,
  browserServerPort: 1,
};

/**
 * The given answers are spread last, so they replace the defaults of the same method.
 */
async function browserWithWorker(answers: ScriptedAnswers = {}) {
  const { connection, socket } = connectToScriptedBrowser({
    "Target.getTargets": () => ({ targetInfos: [OUR_WORKER] }),
    "Target.getTargetInfo": () => ({ targetInfo: OUR_WORKER }),
    "Runtime.evaluate": () => ({ result: { value: true } }),
    ...answers,
  });
  const logBrowserMode = vi.fn();
  const browser = new NativeCdpBrowser(connection, { shellWebOrigin: "https://shell.test", logBrowserMode });
  const startWorker = () => socket.event("Target.targetCreated", { targetInfo: OUR_WORKER });
  return { browser, socket, logBrowserMode, startWorker };
}

describe("the worker watch", () => {
  test("tries four more times, then waits for the worker's next start", async () => {
    // The worker answers 1 and not true, so each hand-over counts as refused and is tried again.
    const { browser, startWorker } = await browserWithWorker({ "Runtime.evaluate": () => ({ result: { value: 1 } }) });
    const began = Date.now();
    const askedAt: number[] = [];
    browser.watchPluginAutofillWorker(() => {
      // push gives the new length, so the second asking throws. That has to count as one more
      // failed try and not end the watch.
      if (askedAt.push(Date.now() - began) === 2) throw new Error("The grant could not be renewed");
      return BOOTSTRAP;
    });
    await vi.advanceTimersByTimeAsync(10_000);
    startWorker();
    await vi.advanceTimersByTimeAsync(100);
    // The waits between tries are 100, 250, 500 and 1000 ms, which gives 0, 100, 350, 850 and
    // 1850. Then nothing happens until the start at 10,000, after which the waits begin again at
    // 100.
    expect(askedAt).toEqual([0, 100, 350, 850, 1850, 10_000, 10_100]);
  });

  test("serves all the starts during a run with one more run, and doesn't retry without a bootstrap", async () => {
    const { browser, socket, startWorker } = await browserWithWorker();
    // Keeps the first run busy for a second, so that both starts below fall into it.
    const slow = new Promise((resolve) => setTimeout(resolve, 1000, BOOTSTRAP));
    const provide = vi.fn().mockReturnValueOnce(slow).mockReturnValue(null);
    browser.watchPluginAutofillWorker(provide);
    await vi.advanceTimersByTimeAsync(0);
    startWorker();
    startWorker();
    expect(provide).toHaveBeenCalledOnce();
    await vi.advanceTimersByTimeAsync(10_000);
    // One run for the two starts together. It gets null, and a retry would have shown as a third
    // call in the seconds that were left.
    expect(provide).toHaveBeenCalledTimes(2);
    expect(socket.paramsOf("Runtime.evaluate")).toHaveLength(1);
  });

  test("hands nothing over once disposed, but still detaches", async () => {
    const { browser, socket } = await browserWithWorker({
      "Target.getTargetInfo": () => {
        // Disposes between attaching and handing over. The constant is declared further down, but
        // this answer is only asked for once the watch has returned.
        dispose();
        return { targetInfo: OUR_WORKER };
      },
    });
    const dispose = browser.watchPluginAutofillWorker(() => BOOTSTRAP);
    await vi.advanceTimersByTimeAsync(0);
    // No Runtime.evaluate stands between the two, so the token was never sent.
    expect(socket.sent.slice(-2)).toMatchObject([
      { method: "Target.getTargetInfo" },
      { method: "Target.detachFromTarget" },
    ]);
    expect(vi.getTimerCount()).toBe(0);
  });

  test("ends with the browser, and a later one does nothing", async () => {
    const { browser } = await browserWithWorker({ "Runtime.evaluate": refuse("Not ready") });
    const provide = vi.fn(() => BOOTSTRAP);
    browser.watchPluginAutofillWorker(provide);
    await vi.advanceTimersByTimeAsync(0);
    // The refused first try has left a retry waiting, which closing has to cancel.
    browser.close();
    browser.watchPluginAutofillWorker(provide);
    await vi.advanceTimersByTimeAsync(10_000);
    expect(provide).toHaveBeenCalledOnce();
  });
});

test("observing extensions ends without waiting when it is aborted, refused or complete", async () => {
  const extensionId = "b".repeat(32);
  const unverified = [{ extensionId, status: "load_unverified" }];
  const { browser, socket } = await browserWithWorker();
  // An id has 32 letters from a to p, so "z" fails the schema before anything is observed.
  await expect(browser.observeManagedExtensions(["z"])).rejects.toMatchObject({ code: "SCHEMA_PARSE_FAILED" });
  expect(await browser.observeManagedExtensions([])).toEqual([]);
  expect(await browser.observeManagedExtensions([extensionId], { signal: AbortSignal.abort() })).toEqual(unverified);

  const launch = new AbortController();
  const aborted = browser.observeManagedExtensions([extensionId], { signal: launch.signal });
  launch.abort();
  expect(await aborted).toEqual(unverified);

  const complete = browser.observeManagedExtensions([extensionId]);
  // The event comes before anything is awaited, so the observation has to be listening by the time
  // its call returns.
  const targetInfo = { type: "background_page", url: `chrome-extension://${extensionId}/background.html` };
  socket.event("Target.targetCreated", { targetInfo });
  expect(await complete).toEqual([{ extensionId, status: "loaded", evidence: "background_page" }]);

  socket.answers["Target.getTargets"] = refuse("Busy");
  expect(await browser.observeManagedExtensions([extensionId])).toEqual(unverified);
  // Every way of ending has to clear the timeout, also those that came long before it.
  expect(vi.getTimerCount()).toBe(0);
});

test("identities go to the attached browsers only; a failed write is logged unless the browser is closed", async () => {
  const failing = await browserWithWorker({ "Runtime.evaluate": refuse("Storage is full") });
  const working = await browserWithWorker();
  const identities = createExtensionErrorReportIdentitySync();
  const update = (generation: number) => identities.sync({ generation, identity: null });
  // Nobody is attached yet: 2 is kept for later and 1 is dropped as older, so both browsers get 2
  // when they attach.
  await update(2);
  await update(1);
  await identities.attachBrowser(failing.browser);
  await identities.attachBrowser(working.browser);
  // It stays attached, so the next sync still tries it, but that failure must not be logged.
  failing.browser.close();
  await update(3);
  identities.detachBrowser(working.browser);
  await update(4);

  const written = working.socket
    .paramsOf("Runtime.evaluate")
    .map(({ expression }) => /"generation":(\d)/.exec(String(expression))?.[1]);
  // Neither 1, which was outdated, nor 4, which came after detaching.
  expect(written).toEqual(["2", "3"]);
  expect(failing.logBrowserMode.mock.calls).toMatchObject([
    ["warn", "[native-cdp] failed to sync extension identity", { error: "Storage is full" }],
  ]);
});

test("a worker that is too busy to answer is told again which browser it runs in", async () => {
  const answer = vi.fn(() => ({ result: { value: true } }));
  // As the executor of a promise, answer is called but never resolves it. So the first three
  // evaluations hang, and the fourth finds three calls and answers.
  const { browser, logBrowserMode } = await browserWithWorker({
    "Runtime.evaluate": () => (answer.mock.calls.length < 3 ? new Promise(answer) : answer()),
  });
  const told = browser.syncExtensionErrorReportIdentity({ generation: 1, identity: null });
  await vi.advanceTimersByTimeAsync(20_000);
  await told;
  expect([answer.mock.calls.length, logBrowserMode.mock.calls]).toEqual([4, []]);
});
