import { PRICE_TRACKER_BOX_URL } from "@korvane/protocol";
import { expect, test, vi } from "vitest";
import { holdPageSessions } from "../src/main/browser-mode/runtime/devtools/targets/sessions.ts";
import { CdpTargetInfo, listTargets } from "../src/main/browser-mode/runtime/devtools/targets/targetInfo.ts";
import { resolveStoreProfileDir } from "../src/main/browser-mode/runtime/profile/browserFolders.ts";
import {
  type BrowserPage,
  connectToProfile,
  findPage,
  pageOf,
  STEERABLE_BROWSERS,
  untilAnswered,
  untilBesidePanel,
} from "./extensionInBrowser.ts";
import type { Korvane } from "./launchKorvane.ts";
import { shareKorvane } from "./shareKorvane.ts";
import { closeStore, openStore } from "./storesInWindow.ts";

const SHOP = "https://sellercentral.amazon.com";
const SLOW = { timeout: 30_000 };

const launch = shareKorvane({ signIn: true, env: STEERABLE_BROWSERS });

async function openShop({ page, paths }: Korvane) {
  await openStore(page, "s1");
  const browser = await connectToProfile(resolveStoreProfileDir(paths.userDataDir, { companyId: "c1", storeId: "s1" }));
  const tab = await findPage(browser, "/security-check");
  // A detach of the test's own would cost the page its passkeys too.
  holdPageSessions(browser.connection, tab.pageId);
  await untilBesidePanel(tab);
  return { browser, tab };
}

const fieldsOf = (tab: BrowserPage) => () =>
  tab.evaluate(() => [...document.querySelectorAll("input")].map(({ value }) => value));
const submit = (tab: BrowserPage) => tab.evaluate(() => void setTimeout(() => document.forms[0]?.requestSubmit()));

test("a new passkey is kept, and signs in after the next launch, also after a fill in its tab", async () => {
  const app = await launch();
  const first = await openShop(app);
  await first.browser.navigate(first.tab.pageId, `${SHOP}/passkey`);
  await first.tab.press("Create a passkey");
  await expect.poll(first.tab.text, SLOW).toContain("Created ");
  const [kept] = app.services.state().stores.s1?.envs.e1?.passkeys ?? [];
  await closeStore(app.page, "s1");

  const { browser, tab } = await openShop(app);
  await browser.navigate(tab.pageId, `${SHOP}/ap/signin`);
  await expect.poll(fieldsOf(tab), SLOW).toEqual(["ann@example.com", "local"]);
  await browser.navigate(tab.pageId, `${SHOP}/passkey`);
  await tab.press("Use a passkey");
  await expect.poll(tab.text, SLOW).toContain(`Used ${kept?.passkey.credentialId}`);

  // Another account's sign-in asks for passkeys that the store doesn't have.
  await tab.evaluate(() => {
    const allowCredentials = [{ type: "public-key" as const, id: new Uint8Array(16) }];
    const publicKey = { challenge: new Uint8Array(16), allowCredentials, timeout: 3000 };
    return navigator.credentials.get({ publicKey }).catch(() => {});
  });
  expect(app.services.state().stores.s1?.envs.e1?.passkeys).toMatchObject([{ status: "managed" }]);
  await closeStore(app.page, "s1");
});

test("account, password and code appear by themselves, and the same form on another host stays empty", async () => {
  const app = await launch();
  app.services.patchState({ stores: { s1: { allowedDomains: ["amazon.com", "amazon.ca"] } } });
  const { browser, tab } = await openShop(app);
  await browser.createPage("https://sellercentral.amazon.ca/ap/signin");
  const elsewhere = await findPage(browser, "amazon.ca");
  await expect.poll(fieldsOf(elsewhere), SLOW).toHaveLength(2);

  await browser.activatePage(tab.pageId);
  await browser.navigate(tab.pageId, `${SHOP}/ap/signin`);
  await expect.poll(fieldsOf(tab), SLOW).toEqual(["ann@example.com", "local"]);
  await submit(tab);
  await expect.poll(fieldsOf(tab), SLOW).toEqual(["123456"]);
  await submit(tab);
  await expect.poll(tab.text, SLOW).toContain("Signed in as ann@example.com");
  expect(await fieldsOf(elsewhere)()).toEqual(["", ""]);
  await closeStore(app.page, "s1");
});

test("who signs in with a phone, on a site that doesn't load anew, keeps that sign-in", async () => {
  const app = await launch();
  const { browser, tab } = await openShop(app);
  await browser.navigate(tab.pageId, `${SHOP}/orders`);
  await expect.poll(tab.text, SLOW).toContain("/orders");
  await tab.evaluate(() => {
    history.replaceState(null, "", "/ap/code");
    document.body.innerHTML = `Scan this with your phone, or type its code <input id="code" type="password">`;
  });
  await expect.poll(fieldsOf(tab), SLOW).toEqual(["123456"]);
  await tab.evaluate(async () => {
    await fetch("/ap/signin", { method: "POST", body: `{ "account": "ben", "password": "-" }` });
    await fetch("/ap/code", { method: "POST", body: `{ "code": "123456" }` });
    history.replaceState(null, "", "/");
    // The form fades out.
    setTimeout(() => (document.body.textContent = "Signed in as ben"), 500);
  });
  await expect.poll(tab.text, SLOW).toContain("Signed in as ben");

  const theirs = { name: "signed-in", value: "cat", domain: "sellercentral.amazon.com", path: "/" };
  const cookies = { cookies: [theirs], updatedAt: new Date().toISOString() };
  app.services.patchState({ stores: { s1: { envs: { e1: { cookies } } } } });
  await closeStore(app.page, "s1");
  const kept = () => app.services.state().stores.s1?.envs.e1?.cookies?.cookies;
  await expect.poll(kept, SLOW).toContainEqual(expect.objectContaining({ name: "signed-in", value: "ben" }));
});

const OFFER = "#__kv_plugin_login__";

function middleOf(selector: string) {
  const box = document.querySelector(selector)?.getBoundingClientRect();
  return box && { x: box.x + box.width / 2, y: box.y + box.height / 2 };
}

test("a plugin's login is filled at a click, on its page and in the box, and never into a field that can't be seen", async () => {
  const allowedDomains = ["amazon.com", "demo-plugin.example"];
  const app = await launch();
  app.services.patchState({ stores: { s1: { hasDemoPlugin: true, allowedDomains } } });
  const { browser, tab } = await openShop(app);

  async function click(frame: BrowserPage, selector: string) {
    const point = await frame.evaluate(middleOf, selector);
    if (point) await browser.clickByCoordinates(frame.pageId, point.x, point.y);
  }
  /** A busy machine may use up a request's time; a person would click again too. */
  async function showOffer(frame: BrowserPage, field: string) {
    await vi.waitFor(async () => {
      await frame.evaluate(() => document.querySelector<HTMLElement>(":focus")?.blur());
      await click(frame, field);
      await vi.waitUntil(() => frame.evaluate(middleOf, OFFER), { timeout: 6000 });
    }, SLOW);
  }
  async function fill(frame: BrowserPage, field: string, expected: string[]) {
    await vi.waitFor(async () => {
      await showOffer(frame, field);
      await click(frame, OFFER);
      await expect.poll(fieldsOf(frame), { timeout: 8000 }).toEqual(expected);
    }, SLOW);
  }

  await browser.navigate(tab.pageId, "https://demo-plugin.example/login");
  await untilAnswered(() => tab.evaluate(middleOf, "#password"));
  for (const hiding of ["opacity:0", "height:0;overflow:clip", "position:fixed;left:-9999px"]) {
    const styleForm = (style: string) => tab.evaluate((text) => document.forms[0]?.setAttribute("style", text), style);
    await showOffer(tab, "#password");
    const offered = await tab.evaluate(middleOf, OFFER);
    await styleForm(hiding);
    await click(tab, OFFER);
    // The button's new text is wider.
    await expect.poll(async () => (await tab.evaluate(middleOf, OFFER))?.x, SLOW).toBeGreaterThan(offered?.x ?? 0);
    expect(await fieldsOf(tab)(), hiding).toEqual(["", ""]);
    await styleForm("");
  }
  const twin = pageOf(browser, await browser.createPage("https://demo-plugin.example/login"));
  await untilAnswered(() => twin.evaluate(middleOf, "#password"));
  await click(twin, "#password");
  await browser.activatePage(tab.pageId);
  await fill(tab, "#account", ["acme-demo", ""]);
  await fill(tab, "#password", ["acme-demo", "local-demo"]);
  expect(await fieldsOf(twin)()).toEqual(["", ""]);

  await browser.navigate(tab.pageId, "https://www.amazon.com/product");
  const { targetId } = await untilAnswered(async () => {
    const targets = CdpTargetInfo.array().parse(await listTargets(browser.connection));
    return targets.find(({ url }) => url === PRICE_TRACKER_BOX_URL);
  });
  const box = pageOf(browser, targetId);
  await untilAnswered(() => box.evaluate(middleOf, "#password"));
  // The box lies in the page's corner, so its points are the page's.
  await fill({ ...box, pageId: tab.pageId }, "#password", ["", "local-demo"]);
});
