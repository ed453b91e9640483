import { rmSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import { type Korvane, launchKorvane } from "./launchKorvane.ts";
import { inShop, signInToShop, visitShop, whoIsInShop } from "./shopInStore.ts";
import { closeStore, openStore, profileOf } from "./storesInWindow.ts";

const COOKIES = "/browser/v1/browser-management/shops/s1/envs/e1/cookies";
const SLOW = { timeout: 30_000 };
const [KEEP_THEIRS, KEEP_MINE] = [0, 1];

async function openDuringOutage({ page, services }: Korvane): Promise<void> {
  const questions = async () => (await page.heard("browserModeAPI.onCookieFetchFailed")).length;
  const before = await questions();
  const endOutage = services.addFault({ path: COOKIES, status: 503 });
  const opening = openStore(page, "s1");
  await expect.poll(questions, SLOW).toBeGreaterThan(before);
  await page.call("browserModeAPI.cookieDecision", "s1", "continue");
  await opening;
  endOutage();
}

/** The profile has no sign-in either. */
async function openWithoutCookies(app: Korvane): Promise<void> {
  rmSync(profileOf(app, "s1"), { recursive: true, force: true, maxRetries: 5 });
  await openDuringOutage(app);
  expect(await whoIsInShop(app)).toBe("Signed out");
}

test("two computers end with the newest sign-in through refused cookies, an outage, a look without cookies and a kill", async () => {
  const ann = await launchKorvane({ signIn: true });
  const { services } = ann;
  const refused = { name: "__Host-x", value: "1", domain: "sellercentral.amazon.com", httpOnly: true };
  const addressed = { name: "addressed", value: "1", url: "https://sellercentral.amazon.com/" };
  const cookies = { cookies: [refused, addressed], updatedAt: new Date().toISOString() };
  // A killed application's session counts until the service has missed its heartbeats.
  services.patchState({ stores: { s1: { envs: { e1: { concurrencyLimit: 99, cookies } } } } });
  const ben = await ann.launchOnOtherComputer();

  async function signIn(app: Korvane, who: string): Promise<void> {
    await openStore(app.page, "s1");
    await signInToShop(app, who);
    await closeStore(app.page, "s1");
  }
  async function untilKept(who: string): Promise<void> {
    const kept = () =>
      services
        .state()
        .stores.s1?.envs.e1?.cookies?.cookies.map((cookie) => `${Object(cookie).name}=${Object(cookie).value}`);
    await expect.poll(kept, SLOW).toEqual(expect.arrayContaining([`signed-in=${who}`, "__Host-x=1", "addressed=1"]));
  }

  await signIn(ben, "first");
  await untilKept("first");
  await openStore(ann.page, "s1");
  await closeStore(ann.page, "s1");

  await openDuringOutage(ann);
  expect(await whoIsInShop(ann)).toBe("Signed in as first");
  await signIn(ben, "second");
  await untilKept("second");
  await inShop(ann, "#who", `document.cookie = "visit=1; max-age=999"`);
  await closeStore(ann.page, "s1");
  await untilKept("second");

  await openWithoutCookies(ann);
  await visitShop(ann, "/ap/signin");
  const givesUpAtCode = `document.querySelector("#account").value = "visitor", setTimeout(() => document.querySelector("#submit").click())`;
  await inShop(ann, "#password", `found.value = "local", ${givesUpAtCode}`);
  await inShop(ann, "#code", "true");
  await ann.test.answer("message", KEEP_THEIRS);
  await closeStore(ann.page, "s1");

  await openWithoutCookies(ben);
  await signInToShop(ben, "third");
  await ben.test.answer("message", KEEP_MINE);
  await closeStore(ben.page, "s1");
  await untilKept("third");

  await openStore(ann.page, "s1");
  expect(await whoIsInShop(ann)).toBe("Signed in as third");
  await signInToShop(ann, "newest");
  // Until the next regular snapshot.
  await sleep(2500);
  process.kill(await ann.mainPid(), "SIGKILL");
  const annAgain = await ann.launchAgain();
  await untilKept("newest");
  for (const app of [ben, annAgain]) {
    await openStore(app.page, "s1");
    expect(await whoIsInShop(app)).toBe("Signed in as newest");
    await closeStore(app.page, "s1");
  }
}, 400_000);
