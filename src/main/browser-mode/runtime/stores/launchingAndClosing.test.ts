import { describe, expect, test, vi } from "vitest";
import { BrowserManagementError } from "../../network/management/managementErrors.ts";
import { COOKIES, holdAnswer, idle, NEW_COOKIES, type PlayedStores, playStores, S1 } from "./playedStores.fixture.ts";

const BROKEN = new Error("broken");

test("a launch tells how each plugin fared, and its close gives everything back", async () => {
  const { manager, launcher, kernel, management, track, refreshRouting, story, uploads, unsettled } = playStores();
  const display = { storeName: "Old name", site: " us ", companyName: "Acme" };
  await Promise.all([manager.openRuntime({ ...S1, display }), manager.openRuntime(S1)]);
  expect(launcher.launchStore.mock.calls).toMatchObject([
    [{ companyName: "Acme", managedPluginPaths: ["/good", "/silent"] }, {}, {}],
  ]);
  expect(kernel.taken).toEqual(COOKIES);
  expect(track.mock.lastCall?.[1].properties).toMatchObject({ store_name: "Acme US", site: "us", session_id: "r1" });
  expect(manager.getSnapshot().runtimes).toEqual([{ target: S1, status: "running", port: 21_001 }]);
  await manager.closeRuntime(S1);
  await manager.closeRuntime(S1);

  expect([story(), uploads(), unsettled()]).toEqual(["launching running closing closed", [NEW_COOKIES], []]);
  expect(management.logRuntimeAccessEvent.mock.calls.map((call) => call.at(0))).toEqual(["launch", "close"]);
  expect(refreshRouting).toHaveBeenCalledOnce();
  expect(manager.getSnapshot().pluginRuns[0]?.results.map(({ status, code }) => [status, code])).toEqual([
    ["loaded", undefined],
    ["failed", "BROWSER_PLUGIN_VERSION_UNAVAILABLE"],
    ["load_unverified", "BROWSER_PLUGIN_LOAD_UNVERIFIED"],
    ["timed_out", "BROWSER_PLUGIN_PREPARE_TIMEOUT"],
  ]);
});

describe("a launch that is overtaken", () => {
  const withProcess: Record<string, (played: PlayedStores) => () => void> = {
    "the browser's start": ({ launcher }) => holdAnswer(launcher.launchStore),
    "the list of pages": ({ launcher }) => holdAnswer(launcher.registerNativePageObserver),
    "the plugins' load check": ({ browser }) => holdAnswer(browser.observeManagedExtensions),
  };
  const waits: typeof withProcess = {
    "its session": ({ management }) => holdAnswer(management.prepareStoreRuntimeLaunch),
    "its plugins": ({ plugins }) => holdAnswer(plugins.prepareManagedPlugins),
    "its binding": ({ management }) => holdAnswer(management.fetchRuntimeBindingSnapshot),
    "its login rules": ({ signIn }) => holdAnswer(signIn.loadRulePack),
    "its cookies": ({ management }) => holdAnswer(management.fetchStoreCookies),
    "cookies that then fail": ({ management }) => holdAnswer(management.fetchStoreCookies.mockRejectedValue(BROKEN)),
    "the decision about its cookies": ({ management }) => {
      management.fetchStoreCookies.mockRejectedValueOnce(BROKEN);
      return () => {};
    },
    "its proxy": ({ proxyManager }) => holdAnswer(proxyManager.start),
    "the kernel": ({ kernelManager }) => holdAnswer(kernelManager.ensureReady),
    "a kernel that then fails": ({ kernelManager }) => holdAnswer(kernelManager.ensureReady.mockRejectedValue(BROKEN)),
    ...withProcess,
  };
  const leaveFor =
    (companyId?: string) =>
    async ({ manager, signedIn }: PlayedStores) => {
      await Promise.all([manager.closeAll(), vi.advanceTimersByTimeAsync(4000)]);
      signedIn.context = companyId ? { accountId: "a1", companyId } : null;
    };
  const endings: Record<string, (played: PlayedStores) => unknown> = {
    "a close": ({ manager }) => manager.closeRuntime(S1),
    "a logout": leaveFor(),
    "a company switch": leaveFor("c2"),
    "a crash": ({ kernel }) => kernel.exit(),
  };
  const cases = Object.keys(endings).flatMap((ending) =>
    Object.keys(ending === "a crash" ? withProcess : waits).map((wait) => [ending, wait] as const),
  );

  test.each(cases)("by %s while it waits for %s ends quietly and keeps nothing", async (ending, wait) => {
    const played = playStores();
    const answer = waits[wait]?.(played);
    const launch = played.manager.openRuntime(S1);
    await idle();
    expect(played.story()).toBe("launching");
    await endings[ending]?.(played);
    answer?.();
    await launch;
    await idle();
    expect([played.story(), played.events.at(-1), played.unsettled()]).toEqual([
      "launching closed",
      { type: "runtime:closed", target: S1 },
      [],
    ]);
  });

  test.each(Object.keys(waits).filter((wait) => !wait.includes("then")))(
    "while it waits for %s leaves the next launch alone",
    async (wait) => {
      const played = playStores();
      const { manager, story, unsettled } = played;
      const answer = waits[wait]?.(played);
      const overtaken = manager.openRuntime(S1);
      await idle();
      await manager.closeRuntime(S1);
      await Promise.all([manager.openRuntime(S1), vi.advanceTimersByTimeAsync(4000)]);
      const taken = unsettled().filter((thing) => !thing.includes("r1"));
      answer?.();
      await overtaken;
      await idle();
      expect([story(), unsettled()]).toEqual(["launching closed launching running", taken]);
    },
  );
});

test.each<[string, string, (played: PlayedStores) => unknown]>([
  [
    "PERMISSION_DENIED",
    "no",
    ({ management }) =>
      management.prepareStoreRuntimeLaunch.mockRejectedValue(new BrowserManagementError("PERMISSION_DENIED", "no")),
  ],
  [
    "ENV_CONFIG_FETCH_FAILED",
    "prepareStoreRuntimeLaunch failed: broken",
    ({ management }) => management.prepareStoreRuntimeLaunch.mockRejectedValue(BROKEN),
  ],
  [
    "PROXY_START_FAILED",
    "proxyManager.start failed: broken",
    ({ proxyManager }) => proxyManager.start.mockRejectedValue(BROKEN),
  ],
  [
    "KERNEL_NOT_READY",
    "kernelManager.ensureReady failed: broken",
    ({ kernelManager }) => kernelManager.ensureReady.mockRejectedValue(BROKEN),
  ],
  [
    "BROWSER_LAUNCH_FAILED",
    "contextRuntimeManager.launchStore failed: broken",
    ({ launcher }) =>
      launcher.launchStore.mockImplementation(async (_options, onClosed) => {
        onClosed();
        throw BROKEN;
      }),
  ],
])("a launch that fails with %s says so once and keeps nothing", async (errorCode, message, spoil) => {
  const played = playStores();
  spoil(played);
  await expect(played.manager.openRuntime(S1)).rejects.toMatchObject({ errorCode, message });
  expect(played.events.at(-1)).toEqual({ type: "runtime:closed", target: S1, errorCode, message });
  expect([played.story(), played.uploads(), played.unsettled()]).toEqual(["launching closed", [], []]);
});

test("a browser that won't end fails closeAll, and its store keeps its session until it does", async () => {
  const { manager, launcher, kernel, story, uploads, unsettled } = playStores();
  await manager.openRuntime(S1);
  launcher.closeStore.mockRejectedValueOnce(BROKEN);
  await expect(manager.closeAll()).rejects.toThrow("Could not confirm that all browser profiles stopped");
  expect(manager.getSnapshot()).toMatchObject({ runtimes: [{ status: "closing", port: 21_001 }], pluginRuns: [{}] });
  expect(unsettled().filter((thing) => /session|proxy|grant|autofill/.test(thing))).toEqual(["session r1 of c1"]);
  kernel.exit();
  await idle();
  expect([story(), uploads(), unsettled()]).toEqual(["launching running closing closed", [NEW_COOKIES], []]);
});

test("a question about cookies that nobody answers cancels the launch after its own 30 s", async () => {
  const { manager, management, cookieQuestions, story, unsettled } = playStores();
  management.fetchStoreCookies.mockRejectedValue(BROKEN);
  const cancelled = manager.openRuntime(S1);
  await vi.advanceTimersByTimeAsync(20_000);
  manager.stores.loaded?.cookieDecisions.resolve("s1", "cancel");
  await cancelled;
  const unanswered = manager.openRuntime(S1);
  await vi.advanceTimersByTimeAsync(29_999);
  expect(story()).toBe("launching closed launching");
  await Promise.all([unanswered, vi.advanceTimersByTimeAsync(1)]);
  expect([story(), cookieQuestions, unsettled()]).toEqual(["launching closed launching closed", ["s1", "s1"], []]);
});

test("the next launch and a quit wait for an upload, but not for ever", async () => {
  const { manager, management, story } = playStores();
  await manager.openRuntime(S1);
  const finishUpload = holdAnswer(management.uploadStoreCookies);
  await manager.closeRuntime(S1);
  const next = manager.openRuntime(S1);
  await idle();
  expect(management.prepareStoreRuntimeLaunch).toHaveBeenCalledOnce();
  finishUpload();
  await next;

  holdAnswer(management.uploadStoreCookies);
  const onQuit = vi.fn();
  void manager.closeAll().then(onQuit);
  await vi.advanceTimersByTimeAsync(3999);
  expect([story().endsWith("closed"), onQuit.mock.calls]).toEqual([true, []]);
  await vi.advanceTimersByTimeAsync(1);
  expect([onQuit.mock.calls.length, manager.getSnapshot().pluginRuns]).toEqual([1, []]);
});

test("clearing closes the store without an upload, and refuses launches and other clearings meanwhile", async () => {
  const { manager, launcher, signedIn, uploads, unsettled } = playStores();
  await manager.openRuntime(S1);
  const finishClearing = holdAnswer(launcher.clearProfile);
  const clearing = manager.profiles.clearProfile();
  await idle();
  await expect(manager.openRuntime(S1)).rejects.toThrow("Browser data is being cleared");
  await expect(manager.profiles.clearProfile("__direct__")).rejects.toThrow("already being cleared");
  finishClearing();
  await clearing;
  expect([launcher.clearProfile.mock.calls, uploads(), unsettled()]).toEqual([[[undefined, "c1"]], [], []]);

  await manager.openRuntime(S1);
  await manager.closeRuntime(S1);
  await manager.profiles.clearAllProfile("s1", "e1");
  launcher.clearProfile.mockImplementationOnce(async () => {
    signedIn.context = null;
  });
  await expect(manager.profiles.clearAllProfile("s1", "e1")).rejects.toThrow("Company changed while clearing");
  await expect(manager.profiles.clearProfile()).rejects.toThrow("A current company is required");
  await manager.profiles.clearProfile("__direct__");
  expect(uploads()).toEqual([NEW_COOKIES, []]);
});

test("the extension's worker gets a fresh grant at the launch and after every wake-up, and none during or after a logout", async () => {
  const { manager, launcher, browser, signIn } = playStores();
  await manager.openRuntime(S1);
  expect(signIn.grants.registerInstance.mock.lastCall?.[0].plugins).toMatchObject([
    { pluginId: "good" },
    { pluginId: "silent" },
  ]);
  launcher.registerConnectionObserver.mock.lastCall?.[1](browser);
  const provide = browser.watchPluginAutofillWorker.mock.calls[1]?.[0];
  const first = await provide?.();
  expect(first).toMatchObject({ scope: { storeId: "s1", companyId: "c1" }, browserServerPort: 4000 });

  await vi.advanceTimersByTimeAsync(240_000);
  const renewed = await provide?.();
  expect(renewed?.bearerToken).not.toBe(first?.bearerToken);
  expect(browser.bootstrapPluginAutofill.mock.calls).toEqual([[renewed]]);
  vi.setSystemTime(Date.now() + 3_600_000);
  expect((await provide?.())?.expiresAt).toBeGreaterThan(Date.now());

  const allowLaunches = manager.blockLaunches();
  expect(provide?.()).toBeNull();
  await manager.closeAll();
  allowLaunches();
  await manager.openRuntime(S1);
  expect(provide?.()).toBeNull();
});
