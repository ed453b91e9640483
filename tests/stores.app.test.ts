/*
 * Drives real stores through the running application and checks both ends: what the window
 * reports, and what the local services hold afterwards. The first test follows a store's cookies
 * through quit, relaunch and clearing, the second a company switch with two stores open, the third
 * one store from its opening stages to a revoked permission. The helpers read the services' state
 * and not the window's, so they also work after the application has quit.
 */
import { rmSync } from "node:fs";
import { processFamily } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import type { Korvane } from "./launchKorvane.ts";
import { chooseCompany } from "./navigationInWindow.ts";
import { clickOn } from "./onScreen.ts";
import { shareKorvane } from "./shareKorvane.ts";
import { inShop, signInToShop, whoIsInShop } from "./shopInStore.ts";
import { closeStore, openStore, profileOf, storeEvents, storeTarget } from "./storesInWindow.ts";

const SLOW = { timeout: 30_000 };

const launch = shareKorvane({ signIn: true, env: { KORVANE_STORE_HEARTBEAT_MS: "500" } });

/**
 * The ids of the sessions the service still counts as open. An empty list means that every store
 * was released there, not just closed in the window.
 */
const openSessions = ({ services }: Korvane) => Object.keys(services.state().runtimeSessions);
/**
 * Undefined when the store, its environment or its cookies are missing, so a missing entry can't
 * pass for the empty list that clearing leaves.
 */
const storedCookies = ({ services }: Korvane) => services.state().stores.s1?.envs.e1?.cookies?.cookies;

test("a store's sign-in is back at the next launch, also after a quit, until its data is cleared", async () => {
  const app = await launch();
  await openStore(app.page, "s1");
  const who = await signInToShop(app);
  expect(who).toContain("ann@example.com");
  await app.quit();
  expect(openSessions(app)).toEqual([]);
  expect(storedCookies(app)).toContainEqual(expect.objectContaining({ name: "signed-in" }));

  // Only the service can bring it back now.
  rmSync(profileOf(app, "s1"), { recursive: true, maxRetries: 5 });
  const again = await app.launchAgain();
  // The new launch has to restore the sign-in by itself first, as the store is opened under that
  // company.
  await expect.poll(() => again.page.call("authAPI.getAppContext"), SLOW).toMatchObject({ companyId: "c1" });
  await openStore(again.page, "s1");
  expect(await whoIsInShop(again)).toBe(who);
  await closeStore(again.page, "s1");
  await openStore(again.page, "s1");
  expect(await whoIsInShop(again)).toBe(who);

  await again.page.call("browserModeAPI.clearAllProfile", "s1", "e1");
  // Clearing a store that is open must empty the service's copy and also end the processes that
  // use its profile.
  expect([storedCookies(app), processFamily(profileOf(app, "s1"))]).toEqual([[], []]);
});

test("a company switch first closes every store, under the company it belongs to", async () => {
  const app = await launch();
  const { page, services } = app;
  // Fails one cookie request of s2, whatever its environment; s1 is not affected.
  services.addFault({ path: "/browser/v1/browser-management/shops/s2/envs/*/cookies", status: 500, times: 1 });
  // Starts the record of this event before the stores open, so that the failure can't come
  // unheard.
  await page.heard("browserModeAPI.onCookieFetchFailed");
  // Not awaited yet: s2 doesn't finish opening until the decision below is given, and awaiting
  // here would block the test.
  const launches = Promise.all([openStore(page, "s1"), openStore(page, "s2")]);
  await expect.poll(() => page.heard("browserModeAPI.onCookieFetchFailed"), SLOW).toEqual(["s2"]);
  await page.call("browserModeAPI.cookieDecision", "s2", "continue");
  await launches;

  // From here on the recorded calls belong to the switch and not to the two launches.
  services.clearCalls();
  await chooseCompany(page, "Beta Trading");
  await clickOn(page, "Continue switching");
  await expect.poll(() => page.call("authAPI.getAppContext"), SLOW).toMatchObject({ companyId: "c2" });
  expect(await page.call("browserModeAPI.getSnapshot")).toEqual({ runtimes: [], pluginRuns: [] });
  const releases = services.calls({ service: "browser-management" }).filter(({ method }) => method === "DELETE");
  // Two stores give two releases, both under c1, although the application is in c2 by the time
  // this is read.
  expect(releases.map(({ company }) => company)).toEqual(["c1", "c1"]);
  await expect.poll(() => ["s1", "s2"].flatMap((storeId) => processFamily(profileOf(app, storeId)))).toEqual([]);
  // s2 went on without its cookies, so closing it must leave the service's entry at null and not
  // store what the browser had instead.
  expect([openSessions(app), services.state().stores.s2?.envs.e7?.cookies]).toEqual([[], null]);
});

test("a store opens in six stages, outlives its access token, and closes when its access is taken away", async () => {
  const app = await launch();
  const { page, services } = app;
  services.patchState({ accessTokenSeconds: 10, stores: { s1: { hasDemoPlugin: true } } });
  // The ten seconds hold for tokens issued from now on, so the current one is replaced at once.
  await page.call("authAPI.ensureFreshSession", { forceRefresh: true });
  // The first call starts the recording. Without it the stages of the launch below would be
  // missed.
  await storeEvents(page, "s1");
  const { stores } = await page.call("browserModeAPI.getStoresList");
  expect(stores[0]).toMatchObject({
    storeId: "s1",
    envId: "e1",
    ip: "203.0.113.7",
    maskedAccount: "an***@example.com",
  });

  await expect(openStore(page, "s5")).rejects.toThrow("2/2");
  expect((await storeEvents(page, "s5")).at(-1)).toMatchObject({ errorCode: "SESSION_LIMIT_EXCEEDED" });

  await openStore(page, "s1");
  // The token was issued before this moment and lasts ten seconds, so it has run out by then.
  const tokenEnd = services.now() + 10_000;
  // Events that carry no stage become empty lists and drop out.
  const stages = async () => (await storeEvents(page, "s1")).flatMap((event) => ("stage" in event ? event.stage : []));
  await expect
    .poll(stages)
    .toEqual([
      "requesting-permission",
      "preparing-browser-plugins",
      "syncing-browser-data",
      "starting-secure-tunnel",
      "checking-browser-kernel",
      "launching-browser",
    ]);
  const running = { runtimes: [{ target: storeTarget("s1"), status: "running", port: expect.any(Number) }] };
  await expect
    .poll(() => page.call("browserModeAPI.getSnapshot"))
    .toMatchObject({
      ...running,
      // On a busy machine the plugin may start later than the launch waits for it.
      pluginRuns: [{ completed: true, results: [{ status: expect.stringMatching(/^(loaded|load_unverified)$/) }] }],
    });
  // The store is open before its first page has an address.
  await expect
    .poll(() => page.call("browserModeAPI.listLivePages", storeTarget("s1")))
    .toContainEqual(expect.objectContaining({ url: expect.stringContaining("/security-check") }));
  // There only once the service has found nothing wrong.
  await inShop(app, "#open:not([hidden])", "found.href");

  const sessions = openSessions(app);
  const lastBeat = () => Object.values(services.state().runtimeSessions)[0]?.seenAt;
  // A beat later than that end shows that the store goes on reporting after the first token has
  // expired.
  await expect.poll(lastBeat, SLOW).toBeGreaterThan(tokenEnd);
  // The ids are those from before the wait, so the same session was kept and not replaced by a new
  // one.
  expect([openSessions(app), await page.call("browserModeAPI.getSnapshot")]).toMatchObject([sessions, running]);

  services.patchState({ stores: { s1: { accessRefused: true } } });
  const closed = { type: "runtime:closed", target: storeTarget("s1"), closeReason: "PERMISSION_REVOKED" };
  // The closing must be the last thing heard of the store, with nothing after it.
  await expect.poll(async () => (await storeEvents(page, "s1")).at(-1), SLOW).toEqual(closed);
  await expect.poll(() => [openSessions(app), processFamily(profileOf(app, "s1"))]).toEqual([[], []]);
});
