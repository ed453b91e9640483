/*
 * Drives a browser's store page and side panel against a local server, and checks both what they
 * show and what the extension reports back. Each test gets page, panel, server and the mocks in
 * heard from openStoreOnServer, then works through one long session whose steps build on each
 * other: the tabs opened early are the ones that later reports name. Texts and reports arrive some
 * time after their cause, so they are polled for.
 */
import { KORVANE_BROWSER_EXTENSION_ORIGIN } from "@korvane/protocol";
import { expect, test } from "vitest";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { findPage, pageOf } from "./extensionInBrowser.ts";
import { openStoreOnServer } from "./storeOnServer.ts";

test("a store passes its security check, and its extension reports tabs, downloads and time", async () => {
  const { server, services, port, browser, page, panel, heard } = await openStoreOnServer("en");
  // With the s flag, .* also crosses the line breaks between the verdict, the store's name and its
  // address.
  await expect.poll(page.text).toMatch(/has passed.*Acme US.*203\.0\.113\.7\s+OK/s);
  expect(await accessibilityFaults(page)).toEqual([]);
  expect(services.state().stores.s1?.envs.e1?.fingerprintBaseline).toMatchObject({ language: "en-GB" });

  const proxyDetails = { storeName: "Acme US", platform: "amazon", ip: "203.0.113.7", location: "us" };
  const state = { variant: "store", browserServerPort: port, title: "Acme US", subtitle: "", proxyDetails } as const;
  server.pushState("s1", { ...state, mode: "busy" });
  await expect.poll(panel.text).toMatch(/^Acme US\s+amazon · us · 203\.0\.113\.7\s+The agent is working/);

  // As many windows as a browser keeps connections to one address, each with its panel.
  const panelUrl = `${KORVANE_BROWSER_EXTENSION_ORIGIN}/sidepanel.html`;
  for (let window = 0; window < 6; window++) {
    const { targetId } = await browser.connection.send("Target.createTarget", { url: panelUrl, hidden: true });
    await expect.poll(pageOf(browser, String(targetId)).text).toContain("The agent is working");
  }

  await page.press("Open the store");
  const secondId = await browser.createPage("https://sellercentral.amazon.com/orders");
  const reportedTabs = () => heard.tabs.mock.lastCall?.[0];
  // The second tab opens in front, so the sign-in page keeps index 0 but is no longer the active
  // one.
  const signIn = { pageId: page.pageId, url: "https://sellercentral.amazon.com/ap/signin", index: 0, active: false };
  await expect.poll(reportedTabs).toMatchObject({ storeId: "s1", tabs: [signIn, { pageId: secondId, active: true }] });
  // Until its page has loaded, a tab's title is its address.
  await panel.press("Sign in to sellercentral.amazon.com");
  await expect.poll(() => heard.activePage.mock.lastCall).toEqual([{ storeId: "s1", pageId: page.pageId }]);
  // Flattening joins the arguments of all calls, so the second page's time may come in any of the
  // reports.
  await expect.poll(() => heard.usage.mock.calls.flat()).toContainEqual(expect.objectContaining({ pageId: secondId }));

  // Someone is about to press a row as its page takes another title.
  await panel.evaluate(() => document.querySelector<HTMLElement>("li button")?.focus());
  await page.evaluate(() => document.querySelector("title")?.replaceChildren("1 new message"));
  await expect.poll(panel.text).toContain("1 new message");
  // The focus stays only if the row's button is kept and its text changed. A button drawn anew
  // would leave the focus on the body.
  expect(await panel.evaluate(() => document.activeElement?.matches("li button"))).toBe(true);

  const url = "https://sellercentral.amazon.com/download/orders.csv";
  await page.evaluate((address) => location.assign(address), url);
  const filename = expect.stringMatching(/Korvane.*orders\.csv$/);
  await expect
    .poll(() => heard.download.mock.lastCall)
    .toMatchObject([{ storeId: "s1", url, filename, state: "complete" }]);

  const scope = { companyId: "c1", storeId: "s1", launchId: "l1", authGeneration: 0 };
  const grant = { scope, bearerToken: "t".repeat(43), expiresAt: Date.now(), browserServerPort: port };
  expect(await browser.bootstrapPluginAutofill(grant)).toBe(true);
});

test("a check that fails says so, and so do the pages that stand in for others, in Chinese", async () => {
  const { server, services, browser, page, panel, heard } = await openStoreOnServer("zh-CN");
  await expect.poll(page.text).toContain("检测通过");
  services.patchState({ stores: { s1: { envs: { e1: { fingerprintBaseline: { timeZone: "Asia/Tokyo" } } } } } });
  // The fault strikes one request: the check after the reload can't be completed and offers a
  // retry, which gets through and meets the time zone patched in above. Both must be in place
  // before the reload.
  services.addFault({ path: "*/self-check/start", drop: "before", times: 1 });
  await page.evaluate(() => location.reload());
  await expect.poll(page.text).toMatch(/暂时无法完成检测.*打开店铺\s+重新检测/s);
  await page.press("重新检测");
  await expect.poll(page.text).toMatch(/检测发现异常.*浏览器指纹\s+异常\s+重新检测/s);
  await page.press("关闭浏览器");
  await expect.poll(() => heard.close.mock.calls).toEqual([["s1"]]);

  await page.evaluate(() => location.assign("https://blocked.example/?<b>"));
  await expect.poll(page.text).toMatch(/页面已被拦截.*https:\/\/blocked\.example\/\?/s);

  server.registerManagedPluginRunProvider("s1", () => ({
    results: [
      { displayName: "Price tracker", version: "2.1", status: "loaded" },
      { displayName: "Reviews", status: "timed_out", code: "BROWSER_PLUGIN_PREPARE_TIMEOUT" },
    ],
  }));
  const plugins = pageOf(browser, await browser.createPage("chrome://extensions"));
  await expect.poll(plugins.text).toMatch(/Price tracker\s+2\.1\s+运行中.*PREPARE_TIMEOUT\s+不可用/s);
  await browser.createPage("chrome://password-manager");
  // The extension puts its own page in place of the one opened here, so it is looked up by that
  // page's address.
  const passwords = await findPage(browser, `${KORVANE_BROWSER_EXTENSION_ORIGIN}/blocked.html`);
  await expect.poll(passwords.text).toContain("密码管理已停用");

  // This comes last, as stopping the server leaves the panel with nobody to answer its button.
  server.stop();
  await panel.press("在 Korvane 中新建对话");
  await expect.poll(panel.text).toContain("Korvane 没有响应");
});
