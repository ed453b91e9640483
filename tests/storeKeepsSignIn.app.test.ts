import { rmSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import { processFamily } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { findProcess } from "./processWatching.ts";
import { shareKorvane } from "./shareKorvane.ts";
import { inShop, signInToShop, visitShop, whoIsInShop } from "./shopInStore.ts";
import { closeStore, openStore, profileOf } from "./storesInWindow.ts";

const COOKIES = "/browser/v1/browser-management/shops/s1/envs/e1/cookies";
const SLOW = { timeout: 30_000 };

const launch = shareKorvane({ signIn: true });

// Each leaves the store open, which saves the next one a launch of its browser. Even so, a busy machine takes long.
const PATIENT = 180_000;

test(
  "a visitor's cookies, from a launch without the store's own, don't take their place",
  async () => {
    const app = await launch();
    const { page, services } = app;
    const signedIn = { name: "signed-in", value: "ann", domain: "sellercentral.amazon.com", path: "/", httpOnly: true };
    const cookies = { cookies: [signedIn], updatedAt: new Date().toISOString() };
    services.patchState({ stores: { s1: { envs: { e1: { cookies } } } } });
    rmSync(profileOf(app, "s1"), { recursive: true, force: true, maxRetries: 5 });
    services.addFault({ path: COOKIES, method: "GET", status: 503, times: 1 });
    await page.heard("browserModeAPI.onCookieFetchFailed");
    const opening = openStore(page, "s1");
    await expect.poll(() => page.heard("browserModeAPI.onCookieFetchFailed"), SLOW).toEqual(["s1"]);
    await page.call("browserModeAPI.cookieDecision", "s1", "continue");
    await opening;
    await visitShop(app, "/ap/signin");
    await inShop(app, "#account", `document.cookie = "visitor=1; max-age=999"`);
    await closeStore(page, "s1");

    await openStore(page, "s1");
    expect(await whoIsInShop(app)).toBe("Signed in as ann");
  },
  PATIENT,
);

test(
  "a store stays signed in through an upload that fails",
  async () => {
    const app = await launch();
    await openStore(app.page, "s1");
    const who = await signInToShop(app);
    app.services.addFault({ path: COOKIES, method: "PUT", status: 503, times: 1 });
    await closeStore(app.page, "s1");
    await openStore(app.page, "s1");
    expect(await whoIsInShop(app)).toBe(who);
  },
  PATIENT,
);

test.each(["quits", "hangs until its watchdog ends it", "hangs until the next start ends it"])(
  "a killed application leaves a browser that %s, and its store stays signed in",
  async (fate) => {
    const app = await launch();
    // A killed application's session counts until the service has missed its heartbeats.
    app.services.patchState({ stores: { s1: { envs: { e1: { concurrencyLimit: 9 } } } } });
    await openStore(app.page, "s1");
    const who = await signInToShop(app, `${fate.length}@example.com`);
    // Until the next regular snapshot.
    await sleep(2500);
    const browsers = () => processFamily(profileOf(app, "s1"));
    const watchdog = Number(findProcess(app, "--korvane-watchdog"));
    const isWatchdogLost = !fate.includes("watchdog");
    if (isWatchdogLost) process.kill(watchdog, "SIGSTOP");
    if (fate !== "quits") process.kill(Number(findProcess(app, "--proxy-server=")), "SIGSTOP");
    process.kill(await app.mainPid(), "SIGKILL");
    if (isWatchdogLost) process.kill(watchdog, "SIGKILL");
    if (!fate.includes("start")) await expect.poll(browsers, SLOW).toEqual([]);

    const again = await app.launchAgain();
    await expect.poll(browsers, SLOW).toEqual([]);
    await expect.poll(() => again.page.call("authAPI.getAppContext"), SLOW).toMatchObject({ companyId: "c1" });
    await openStore(again.page, "s1");
    expect(await whoIsInShop(again)).toBe(who);
  },
  PATIENT,
);
