import { rmSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import { processFamily } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import type { Korvane } from "./launchKorvane.ts";
import { findProcess } from "./processWatching.ts";
import { shareKorvane } from "./shareKorvane.ts";
import { inShop, signInToShop, visitShop, whoIsInShop } from "./shopInStore.ts";
import { closeStore, openStore, profileOf } from "./storesInWindow.ts";

const COOKIES = "/browser/v1/browser-management/shops/s1/envs/e1/cookies";
const SLOW = { timeout: 30_000 };

const launch = shareKorvane({ signIn: true });

// Each opens the store twice, which a busy machine takes long for.
const PATIENT = 180_000;

const browserProcesses = (app: Korvane, storeId: string) => processFamily(profileOf(app, storeId));

async function openStores({ page, services }: Korvane, ...storeIds: string[]): Promise<void> {
  // A killed application's session counts until the service has missed its heartbeats.
  const roomy = { concurrencyLimit: 9 };
  services.patchState({ stores: { s1: { envs: { e1: roomy } }, s2: { envs: { e7: roomy } } } });
  await Promise.all(storeIds.map((storeId) => openStore(page, storeId)));
}

const untilNextSnapshot = () => sleep(2500);

function stopBrowser(app: Korvane, storeId: string): void {
  const processIds = () => browserProcesses(app, storeId);
  process.kill(Number(findProcess({ ...app, processIds }, "--proxy-server=")), "SIGSTOP");
}

async function launchSignedIn(killed: Korvane): Promise<Korvane> {
  const app = await killed.launchAgain();
  await expect.poll(() => ["s1", "s2"].flatMap((storeId) => browserProcesses(app, storeId)), SLOW).toEqual([]);
  await expect.poll(() => app.page.call("authAPI.getAppContext"), SLOW).toMatchObject({ companyId: "c1" });
  return app;
}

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
    await closeStore(app.page, "s1");
  },
  PATIENT,
);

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
    await closeStore(page, "s1");
  },
  PATIENT,
);

test(
  "a killed application leaves a browser that hangs until its watchdog ends it, and its store stays signed in",
  async () => {
    const app = await launch();
    await openStores(app, "s1");
    const who = await signInToShop(app, "watched@example.com");
    await untilNextSnapshot();
    stopBrowser(app, "s1");
    process.kill(await app.mainPid(), "SIGKILL");
    await expect.poll(() => browserProcesses(app, "s1"), SLOW).toEqual([]);

    const again = await launchSignedIn(app);
    await openStore(again.page, "s1");
    expect(await whoIsInShop(again)).toBe(who);
    await closeStore(again.page, "s1");
  },
  PATIENT,
);

test(
  "without its watchdog it leaves one that quits and one that hangs until the next start ends it, both signed in",
  async () => {
    const app = await launch();
    await openStores(app, "s1", "s2");
    const signIns = [signInToShop(app, "quits@example.com"), signInToShop(app, "hangs@example.com", "s2")];
    const who = await Promise.all(signIns);
    await untilNextSnapshot();
    const watchdog = Number(findProcess(app, "--korvane-watchdog"));
    process.kill(watchdog, "SIGSTOP");
    stopBrowser(app, "s2");
    process.kill(await app.mainPid(), "SIGKILL");
    process.kill(watchdog, "SIGKILL");
    await expect.poll(() => browserProcesses(app, "s1"), SLOW).toEqual([]);
    expect(browserProcesses(app, "s2")).not.toEqual([]);

    const again = await launchSignedIn(app);
    await Promise.all(["s1", "s2"].map((storeId) => openStore(again.page, storeId)));
    expect(await Promise.all([whoIsInShop(again), whoIsInShop(again, "s2")])).toEqual(who);
    await Promise.all(["s1", "s2"].map((storeId) => closeStore(again.page, storeId)));
  },
  PATIENT,
);
