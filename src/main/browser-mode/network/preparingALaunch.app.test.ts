/*
 * Takes a store's launch from its configuration to a plugin loaded in a real headless browser,
 * with test services and the built extraction worker. The steps build on each other: the second
 * launch needs the folder that the first has filled, and the call counts cover both. Refused
 * launches come last, and must leave no session open.
 */
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "../../app/temporaryFolder.fixture.ts";
import { launchHeadlessBrowser } from "../runtime/devtools/testing/headlessBrowser.fixture.ts";
import { startTestManagement } from "./management/management.fixture.ts";
import { ManagedPlugins } from "./plugins/ManagedPlugins.ts";

/**
 * The build has to run before this test, as the worker is taken from its output.
 */
const BUILT_WORKER = join(import.meta.dirname, "../../../../dist/main/managed-plugin-extract-worker.js");

test("a store is prepared with a plugin that a browser loads; a refused one says why and keeps no session", async () => {
  const { management, services, openSessions } = await startTestManagement();
  const userDataPath = temporaryFolder();
  services.patchState({ stores: { s1: { hasDemoPlugin: true } } });

  // Releases its session itself, so that one still open at the end can only come from a refused
  // launch.
  async function prepareAndClose(launchId: string) {
    const config = await management.prepareStoreRuntimeLaunch("s1");
    const states: string[] = [];
    // A new one, as after a restart: the cache is what lies on the disk.
    const plugins = new ManagedPlugins({ workerPath: BUILT_WORKER, extraCaPath: services.env.KORVANE_EXTRA_CA ?? "" });
    const [result] = await plugins.prepareManagedPlugins(config.resolvedPlugins, {
      userDataPath,
      launchId,
      onProgress: (_plugin, state) => states.push(state),
      budgets: { itemTimeoutMs: 60_000, totalTimeoutMs: 60_000 },
    });
    // Thrown here, a refusal shows its whole result, and the type is narrowed for the spread
    // below.
    if (result?.status !== "prepared") throw new Error(`Not prepared: ${JSON.stringify(result)}`);
    await management.releaseRuntimeSession("s1", config.sessionId);
    return { config, states, ...result };
  }

  const first = await prepareAndClose("first");
  expect(first.states).toEqual(["pending", "downloading", "extracting", "ready"]);
  expect(first.config).toMatchObject({
    pluginRuleFiles: [{ pluginId: "demo", enabled: true }],
    pluginAutofill: [{ pluginId: "demo", enabled: true, credentials: { username: "acme-demo" } }],
  });
  // The browser is the final judge: it derives the id itself from the unpacked folder, and must
  // report the one in the record.
  const { browser, stop } = await launchHeadlessBrowser([`--load-extension=${first.path}`]);
  onTestFinished(stop);
  expect(await browser.observeManagedExtensions([first.plugin.extensionId], { timeoutMs: 60_000 })).toMatchObject([
    { status: "loaded" },
  ]);

  // Two hours on, the sign-in has to be renewed once, as the count of refresh calls below shows.
  services.setClock({ advanceMs: 2 * 3_600_000 });
  expect(await prepareAndClose("second")).toMatchObject({
    path: first.path,
    states: ["pending", "cache_hit", "ready"],
  });
  // One download for two launches: the second `ManagedPlugins` shares no memory with the first and
  // found the plugin on the disk.
  expect(services.calls({ path: "/plugins/*" })).toHaveLength(1);
  expect(services.calls({ path: "*/auth/refresh" })).toHaveLength(1);

  await expect(management.prepareStoreRuntimeLaunch("s3")).rejects.toThrow("该账号未绑定设备，无法启动");

  services.addFault({ path: "*/launch-config", status: 500, body: { message: "The configuration is not ready" } });
  await expect(management.prepareStoreRuntimeLaunch("s1")).rejects.toThrow("The configuration is not ready");
  // The two launches that succeeded came before r3. A caller whose launch is rejected gets no
  // session id to release, so `management` has to send this DELETE itself.
  expect(services.calls({ path: "*/runtime-sessions/r3" })).toMatchObject([{ method: "DELETE", status: 204 }]);
  expect(openSessions()).toEqual([]);
});
