import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { killAll, processFamily } from "@korvane/shell/testing";
import { onTestFinished, vi } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { ProxyManager } from "../src/main/browser-mode/network/proxy/ProxyManager.ts";
import { createTrafficRouting } from "../src/main/browser-mode/network/routing/createTrafficRouting.ts";
import { PROJECT, startTestServer } from "../src/main/browser-mode/network/server/browserServer.fixture.ts";
import { TrafficLog } from "../src/main/browser-mode/network/traffic-log/TrafficLog.ts";
import { createExtensionErrorReportIdentitySync } from "../src/main/browser-mode/runtime/devtools/extension/createExtensionErrorReportIdentitySync.ts";
import { createTestKernelManager } from "../src/main/browser-mode/runtime/kernel/kernelManager.fixture.ts";
import { BrowserLauncher } from "../src/main/browser-mode/runtime/launcher/BrowserLauncher.ts";
import { resolveManagedPluginsDir } from "../src/main/browser-mode/runtime/profile/browserFolders.ts";
import { findPage, findSidePanel } from "./extensionInBrowser.ts";

/**
 * Ann's first store in the real kernel, behind its proxy. The test stands in for whoever registers the handlers. With a
 * manifest the store has another maker's extension, too, whose worker does nothing by itself.
 */
export async function openStoreOnServer(locale: string, foreignManifest?: object) {
  const { server, parts, services, management, shellWeb, logBrowserMode, port } = await startTestServer();
  const kernelStore = { url: `${services.url}/browser-kernel`, configured: true };
  const { kernelManager, options, home } = await createTestKernelManager({ kernelStore });
  const extraCaPath = String(services.env.KORVANE_EXTRA_CA);
  const proxies = new ProxyManager({ trafficLog: new TrafficLog(), logBrowserMode, nextPort: () => 0, extraCaPath });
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
    browserKeys: server.keys,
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
  server.setChatConfig({ chatServerPort: 1, chatToken: "secret-chat-token" });
  server.setUiLocale(locale);
  const { popEndpoint, token, fingerprint, envId, storeInfo, allowedDomains } =
    await management.prepareStoreRuntimeLaunch("s1");
  server.registerEnvId("s1", envId);
  server.registerNavigationPolicy("s1", allowedDomains);
  server.registerRuntimePageContext("s1", {
    env: { id: envId, name: "Acme US", platform: "amazon", site: "us", maskedAccount: "an***@example.com" },
    openAccount: { targetUrl: storeInfo.loginUrl ?? undefined, hasCredential: true },
  });
  const foreignDir = join(resolveManagedPluginsDir(options.userDataDir), "foreign");
  mkdirSync(foreignDir, { recursive: true });
  writeFileSync(join(foreignDir, "manifest.json"), JSON.stringify(foreignManifest ?? {}));
  writeFileSync(join(foreignDir, "worker.js"), "");
  const managedPluginPaths = foreignManifest && [foreignDir];
  const routing = createTrafficRouting(parts);
  const localProxyPort = await proxies.start("s1", { ...popEndpoint, token }, () => routing.getSnapshot(null));
  await launcher.launchStore(
    { lifecycleId: "l1", storeId: "s1", companyId: "c1", localProxyPort, fingerprint, managedPluginPaths },
    () => {},
  );
  const browser = await launcher.getCdpBrowser({ kind: "store", storeId: "s1" });
  if (!browser) throw new Error("The store has no browser");
  server.register({ pages: async () => (await browser.listPages()).map((page) => ({ ...page, favicon: null })) });
  const [page, panel] = await Promise.all([findPage(browser, "/security-check"), findSidePanel(browser)]);
  return { server, services, shellWeb, port, launcher, home, browser, page, panel, heard };
}
