import { KORVANE_BROWSER_EXTENSION_ORIGIN } from "@korvane/protocol";
import { killAll, processFamily } from "@korvane/shell/testing";
import { expect, onTestFinished, test, vi } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { ProxyManager } from "../src/main/browser-mode/network/proxy/ProxyManager.ts";
import { createTrafficRouting } from "../src/main/browser-mode/network/routing/createTrafficRouting.ts";
import { PROJECT, startTestServer } from "../src/main/browser-mode/network/server/browserServer.fixture.ts";
import { TrafficLog } from "../src/main/browser-mode/network/traffic-log/TrafficLog.ts";
import { createExtensionErrorReportIdentitySync } from "../src/main/browser-mode/runtime/devtools/extension/createExtensionErrorReportIdentitySync.ts";
import { createTestKernelManager } from "../src/main/browser-mode/runtime/kernel/kernelManager.fixture.ts";
import { BrowserLauncher } from "../src/main/browser-mode/runtime/launcher/BrowserLauncher.ts";
import { accessibilityFaults } from "./accessibilityFaults.ts";
import { findPage, findSidePanel, pageOf } from "./extensionInBrowser.ts";

/** Ann's first store in the real kernel, behind its proxy. The test stands in for whoever registers the handlers. */
async function openStore(locale: string) {
  const { server, parts, services, management, shellWeb, logBrowserMode, port } = await startTestServer();
  const kernelStore = { url: `${services.url}/browser-kernel`, configured: true };
  const { kernelManager, options, home } = await createTestKernelManager({ kernelStore });
  const extraCaPath = String(services.env.KORVANE_EXTRA_CA);
  const proxies = new ProxyManager({ trafficLog: new TrafficLog(), logBrowserMode, portBase: 0, extraCaPath });
  onTestFinished(async () => {
    await killAll(() => processFamily(home));
    proxies.stopAll();
  });
  await kernelManager.setupEnv();
  const launcher = new BrowserLauncher({
    ...options,
    kernelManager,
    shellWeb,
    appDir: PROJECT,
    getBrowserServerPort: () => port,
    identitySync: createExtensionErrorReportIdentitySync(),
    log: createRecordingLogger(),
  });

  const heard = { tabs: vi.fn(), activePage: vi.fn(), download: vi.fn(), usage: vi.fn(), close: vi.fn() };
  server.register({
    nativeTabsSnapshot: heard.tabs,
    activePage: heard.activePage,
    downloadEvent: heard.download,
    usageSummary: heard.usage,
    closeStore: heard.close,
  });
  server.setChatConfig({ chatServerPort: 1, chatToken: "t" });
  server.setUiLocale(locale);
  const { popEndpoint, token, fingerprint, envId, storeInfo, allowedDomains } =
    await management.prepareStoreRuntimeLaunch("s1");
  server.registerEnvId("s1", envId);
  server.registerNavigationPolicy("s1", allowedDomains);
  server.registerRuntimePageContext("s1", {
    env: { id: envId, name: "Acme US", platform: "amazon", site: "us", maskedAccount: "an***@example.com" },
    openAccount: { targetUrl: storeInfo.loginUrl ?? undefined, hasCredential: true },
  });
  const routing = createTrafficRouting(parts);
  const localProxyPort = await proxies.start("s1", { ...popEndpoint, token }, () => routing.getSnapshot(null));
  await launcher.launchStore(
    { lifecycleId: "l1", storeId: "s1", companyId: "c1", localProxyPort, fingerprint },
    () => {},
  );
  const browser = await launcher.getCdpBrowser({ kind: "store", storeId: "s1" });
  if (!browser) throw new Error("The store has no browser");
  server.register({ pages: async () => (await browser.listPages()).map((page) => ({ ...page, favicon: null })) });
  const [page, panel] = await Promise.all([findPage(browser, "/security-check"), findSidePanel(browser)]);
  return { server, services, port, browser, page, panel, heard };
}

test("a store passes its security check, and its extension reports tabs, downloads and time", async () => {
  const { server, services, port, browser, page, panel, heard } = await openStore("en");
  await expect.poll(page.text).toMatch(/has passed.*Acme US.*203\.0\.113\.7\s+OK/s);
  expect(await accessibilityFaults(page)).toEqual([]);
  expect(services.state().stores.s1?.envs.e1?.fingerprintBaseline).toMatchObject({ language: "en-GB" });

  const proxyDetails = { storeName: "Acme US", platform: "amazon", ip: "203.0.113.7", location: "us" };
  const state = { variant: "store", browserServerPort: port, title: "Acme US", subtitle: "", proxyDetails } as const;
  server.pushState("s1", { ...state, mode: "busy" });
  await expect.poll(panel.text).toMatch(/^Acme US\s+amazon · us · 203\.0\.113\.7\s+The agent is working/);

  await page.press("Open store");
  const secondId = await browser.createPage("https://sellercentral.amazon.com/orders");
  const reportedTabs = () => heard.tabs.mock.lastCall?.[0];
  const signIn = { pageId: page.pageId, url: "https://sellercentral.amazon.com/ap/signin", index: 0, active: false };
  await expect.poll(reportedTabs).toMatchObject({ storeId: "s1", tabs: [signIn, { pageId: secondId, active: true }] });
  // Until its page has loaded, a tab's title is its address.
  await panel.press("Sign in to sellercentral.amazon.com");
  await expect.poll(() => heard.activePage.mock.lastCall).toEqual([{ storeId: "s1", pageId: page.pageId }]);
  await expect.poll(() => heard.usage.mock.calls.flat()).toContainEqual(expect.objectContaining({ pageId: secondId }));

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
  const { server, services, browser, page, panel, heard } = await openStore("zh-CN");
  await expect.poll(page.text).toContain("检测通过");
  services.patchState({ stores: { s1: { envs: { e1: { fingerprintBaseline: { timeZone: "Asia/Tokyo" } } } } } });
  services.addFault({ path: "*/self-check/start", drop: "before", times: 1 });
  await page.evaluate(() => location.reload());
  await expect.poll(page.text).toContain("暂时无法完成检测");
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
  const passwords = await findPage(browser, `${KORVANE_BROWSER_EXTENSION_ORIGIN}/blocked.html`);
  await expect.poll(passwords.text).toContain("密码管理已停用");

  server.stop();
  await panel.press("在 Korvane 中新建对话");
  await expect.poll(panel.text).toContain("Korvane 没有响应");
});
