/*
 * Follows one shop's cookies between two computers and the service that keeps them. Sign-ins on
 * the other computer are written straight into the service's state, while those here go through
 * the real browser. The steps build on each other: each one starts from the profile, the
 * undelivered files and the service's cookies that the previous one left behind.
 */
import { readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { resolveUndeliveredCookiesDir } from "../src/main/browser-mode/runtime/profile/browserFolders.ts";
import { type Korvane, launchKorvane } from "./launchKorvane.ts";
import { inShop, signInToShop, whoIsInShop } from "./shopInStore.ts";
import { closeStore, openStore, profileOf } from "./storesInWindow.ts";

const COOKIES = "/browser/v1/browser-management/shops/s1/envs/e1/cookies";
const SLOW = { timeout: 30_000 };
const SHOP = "sellercentral.amazon.com";
/**
 * Browsers refuse a cookie with the __Host- prefix if it names a domain, so this one can't be set.
 */
const REFUSED = { name: "__Host-x", value: "1", domain: SHOP, httpOnly: true };
const ADDRESSED = { name: "addressed", value: "1", url: `https://${SHOP}/` };

async function openDuringOutage({ page, services }: Korvane): Promise<void> {
  const questions = async () => (await page.heard("browserModeAPI.onCookieFetchFailed")).length;
  // The events heard add up over the test, so a second outage must be told from the first by a
  // higher count.
  const before = await questions();
  const endOutage = services.addFault({ path: COOKIES, status: 503 });
  // Not awaited yet: the opening goes on only after the question about the failed cookies is
  // answered below.
  const opening = openStore(page, "s1");
  await expect.poll(questions, SLOW).toBeGreaterThan(before);
  await page.call("browserModeAPI.cookieDecision", "s1", "continue");
  await opening;
  endOutage();
}

/** What the service doesn't have yet. */
function undelivered({ paths }: Korvane): string[] {
  const folder = resolveUndeliveredCookiesDir(paths.userDataDir);
  return readdirSync(folder).map((name) => readFileSync(join(folder, name), "utf8"));
}

/** Until all that the browser has now outlives a kill. The first change may still be of an earlier moment. */
async function untilKeptHere(app: Korvane): Promise<void> {
  for (const moment of [1, 2]) {
    const before = undelivered(app);
    await inShop(app, "#who", `(document.cookie = "moment=${moment}; max-age=999")`);
    await expect.poll(() => undelivered(app), SLOW).not.toEqual(before);
  }
}

test("two computers end with the newest sign-in through refused cookies, an outage, a launch without cookies and a kill", async () => {
  const ann = await launchKorvane({ signIn: true });
  const { services } = ann;
  /** The other computer, as the service sees it. */
  function signInElsewhere(who: string): void {
    // Cookies expire in seconds since 1970, while Date.now() counts milliseconds.
    const expires = Date.now() / 1000 + 9999;
    const signedIn = { name: "signed-in", value: who, domain: SHOP, httpOnly: true, expires };
    const cookies = { cookies: [REFUSED, ADDRESSED, signedIn], updatedAt: new Date().toISOString() };
    // A killed application's session counts until the service has missed its heartbeats.
    services.patchState({ stores: { s1: { envs: { e1: { concurrencyLimit: 99, cookies } } } } });
  }
  const kept = () =>
    services
      .state()
      .stores.s1?.envs.e1?.cookies?.cookies.map((cookie) => `${Object(cookie).name}=${Object(cookie).value}`)
      .toSorted();

  signInElsewhere("first");
  await openStore(ann.page, "s1");
  expect(await whoIsInShop(ann)).toBe("Signed in as first");
  await signInToShop(ann, "second");
  signInElsewhere("third");
  await closeStore(ann.page, "s1");
  // The refused cookie is gone because the browser never held it, and the sign-in made here
  // replaced "third", which the service received while the store was open.
  await expect.poll(kept, SLOW).toEqual(["addressed=1", "signed-in=second", "signing-in=second"]);

  await openDuringOutage(ann);
  expect(await whoIsInShop(ann)).toBe("Signed in as second");
  signInElsewhere("fourth");
  // A change that is no sign-in: it must not carry "second" over the newer "fourth", as the list
  // after the next outage confirms.
  await inShop(ann, "#who", `(document.cookie = "visit=1; max-age=999")`);
  await closeStore(ann.page, "s1");
  await expect.poll(() => undelivered(ann), SLOW).toEqual([]);

  // Without the profile, and with the service out, the next opening has no cookies from either
  // side.
  rmSync(profileOf(ann, "s1"), { recursive: true, force: true, maxRetries: 5 });
  await openDuringOutage(ann);
  expect(kept()).toEqual(["__Host-x=1", "addressed=1", "signed-in=fourth"]);
  expect(await whoIsInShop(ann)).toBe("Signed out");
  await signInToShop(ann, "newest");
  await untilKeptHere(ann);
  // SIGKILL leaves the process no time to deliver anything, so only what is already in the folder
  // can reach the service after the next launch.
  process.kill(await ann.mainPid(), "SIGKILL");
  await ann.launchAgain();
  await expect.poll(kept, SLOW).toContain("signed-in=newest");

  const ben = await ann.launchOnOtherComputer();
  await openStore(ben.page, "s1");
  expect(await whoIsInShop(ben)).toBe("Signed in as newest");
}, 300_000);
