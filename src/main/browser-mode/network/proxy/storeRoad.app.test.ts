/*
 * Runs real curl processes through a store's proxy, against local services that play the point of
 * presence, the sites and the routing rules. openStore wires management, routing, traffic log and
 * proxy together, and each test then changes the services' state or clock and looks at what curl
 * prints. The body of a page tells which road it took: "stands in for" comes from behind the point
 * of presence, "reached directly" from the shop server on this machine. Changed rules reach the
 * proxy only after a refresh, so the tests call it themselves.
 */
import { execFile } from "node:child_process";
import { createServer } from "node:http";
import { promisify } from "node:util";
import { expect, onTestFinished, test } from "vitest";
import { startTestManagement } from "../management/management.fixture.ts";
import { createTrafficRouting } from "../routing/createTrafficRouting.ts";
import { TrafficLog } from "../traffic-log/TrafficLog.ts";
import { ProxyManager } from "./ProxyManager.ts";
import { listenUntilTestEnds } from "./proxy.fixture.ts";
import { HostResolver } from "./upstream/HostResolver.ts";

/** Ann's first store with all that its traffic passes. Every DIRECT name leads to this machine. */
async function openStore() {
  const { management, services, coordinator, logBrowserMode } = await startTestManagement();
  const routing = createTrafficRouting({
    settings: { business: { url: services.url, configured: true } },
    getAppContext: coordinator.getAppContext,
    getFreshAccessToken: async () => (await coordinator.ensureFreshSession({ reason: "test" })).accessToken,
    logBrowserMode,
  });
  coordinator.onNotificationContextChanged((context) => routing.setContext(context));
  routing.setContext(coordinator.getNotificationContext());
  const trafficLog = new TrafficLog();
  const proxies = new ProxyManager({
    trafficLog,
    logBrowserMode,
    // Port 0 lets the system choose a free one, so that tests can run side by side.
    nextPort: () => 0,
    extraCaPath: services.env.KORVANE_EXTRA_CA ?? "",
    directResolver: new HostResolver({ lookup: async () => ["127.0.0.1"] }),
    isDirectTarget: () => true,
  });
  onTestFinished(() => {
    proxies.stopAll();
    routing.dispose();
  });

  const launch = await management.prepareStoreRuntimeLaunch("s1");
  // The scope is taken once, before the start, and stays with the store: the company switch below
  // depends on that.
  const scope = routing.getScope("a1", "c1");
  // The proxy gets a function instead of a snapshot, so rules that a later refresh brings can
  // reach it while it runs.
  const port = await proxies.start("s1", { ...launch.popEndpoint, token: launch.token }, () =>
    routing.getSnapshot(scope),
  );
  await routing.refresh("browser-launch");

  /** What it prints, also when it fails. It trusts the sites by their key alone. */
  async function curl(...args: string[]): Promise<string> {
    const trust = ["--insecure", "--pinnedpubkey", `sha256//${services.siteKeyHash()}`];
    // --disable has to come first, or curl would still read the user's own configuration. The
    // empty --noproxy overrides a no_proxy variable that could lead requests past the proxy.
    const options = ["--disable", "--silent", "--noproxy", "", "--proxy", `http://127.0.0.1:${port}`, ...trust];
    // A failed run rejects with an error that carries stdout as well, so a refused tunnel still
    // yields its "502".
    return (await promisify(execFile)("curl", [...options, ...args]).catch((failed) => failed)).stdout;
  }
  const latestEntry = () => trafficLog.snapshot().entries[0];
  return { services, management, coordinator, routing, proxies, trafficLog, launch, curl, latestEntry };
}

async function startShopNextDoor(): Promise<string> {
  const port = await listenUntilTestEnds(createServer((_, response) => response.end("reached directly")));
  return `http://www.shop.example:${port}/orders`;
}

const DIRECT_RULE = { type: "DOMAIN_SUFFIX", value: "shop.example", action: "DIRECT" } as const;

test("a page is read behind the point of presence, and directly once a refresh has brought that rule", async () => {
  const { services, routing, curl, latestEntry } = await openStore();
  expect(await curl("https://seller.example/orders")).toContain("stands in for seller.example/orders");
  // The entry is completed when the tunnel closes, which can be a moment after curl has exited.
  await expect.poll(latestEntry).toMatchObject({ protocol: "CONNECT", route: "PROXY", status: "completed" });

  const shop = await startShopNextDoor();
  services.patchState({ routingRules: { c1: [DIRECT_RULE] } });
  // The service has the rule by now, but the proxy still works with the snapshot from before the
  // refresh.
  expect(await curl(shop)).toContain("stands in for www.shop.example/orders");
  expect(await routing.refresh()).toMatchObject({ version: 2, lastResult: "updated" });
  // The first request is sent to the proxy as plain HTTP. --proxytunnel forces a CONNECT for the
  // same address, so both of the proxy's ways are covered.
  expect([await curl(shop), await curl("--proxytunnel", shop)]).toEqual(["reached directly", "reached directly"]);
  expect(latestEntry()).toMatchObject({
    route: "DIRECT",
    ruleId: "s:shop.example",
    ruleVersion: 2,
    ruleSource: "remote",
  });

  expect(await routing.refresh()).toMatchObject({ version: 2, lastResult: "unchanged" });
  // The launch, the new rule and the unchanged answer make three refreshes, yet the pack may be
  // asked for only twice.
  expect(services.calls({ path: "*/traffic-routing/pack" })).toHaveLength(2);
});

test("an expired token gets 502 until it is renewed, and so does that of a released session", async () => {
  const { services, management, routing, proxies, launch, curl, latestEntry } = await openStore();
  // http_connect is the proxy's answer to CONNECT. The site's own status would be http_code, which
  // doesn't exist when no tunnel opens.
  const statusOfTunnel = () =>
    curl("--output", "/dev/null", "--write-out", "%{http_connect}", "https://seller.example");
  // Two hours, 7,200,000 ms, are enough to outlast the token.
  services.setClock({ advanceMs: 2 * 3_600_000 });
  expect(await statusOfTunnel()).toBe("502");
  expect(latestEntry()).toMatchObject({ status: "failed", statusCode: 502, error: "pop_connect (POP_HTTP_STATUS)" });
  expect(await curl("--write-out", "%{http_code}", "http://seller.example")).toBe("502");
  // The access token has expired with it.
  expect(await routing.refresh()).toMatchObject({ lastResult: "unchanged" });

  const { popEndpoint, token } = await management.fetchLaunchConfig("s1", launch.sessionId, launch.envId);
  // curl keeps using the port from the start, so the 200 below shows that the running proxy has
  // taken the new token.
  proxies.update("s1", { ...popEndpoint, token });
  expect(await statusOfTunnel()).toBe("200");
  await management.releaseRuntimeSession("s1", launch.sessionId);
  expect(await statusOfTunnel()).toBe("502");
});

test("a store left open over a company switch logs nothing and follows no rule, even back in its company", async () => {
  const { services, coordinator, routing, trafficLog, curl } = await openStore();
  const shop = await startShopNextDoor();
  services.patchState({ routingRules: { c1: [DIRECT_RULE], c2: [DIRECT_RULE] } });
  await routing.refresh();
  expect(await curl(shop)).toBe("reached directly");

  // Each company has the DIRECT rule and its refresh succeeds, so a missing rule can't explain why
  // the shop is reached through the point of presence. Returning to c1 doesn't revive the old
  // scope.
  for (const company of ["c2", "c1"]) {
    await coordinator.switchCompany(company);
    expect(await routing.refresh()).toMatchObject({ scope: { companyId: company }, source: "remote" });
    expect(await curl(shop)).toContain("stands in for www.shop.example");
  }
  // The one entry is from before the switch; the two requests in the loop left none.
  expect(trafficLog.snapshot().entries).toHaveLength(1);
});

test("the site signs in with password and code, from any origin, and hands out downloads", async () => {
  const { services, curl } = await openStore();
  const site = "https://seller.example";
  // Each curl is a process of its own, so the sign-in lives on in the cookie file that one writes
  // and the next reads.
  const browser = ["--location", "--cookie-jar", `${services.dir}/jar`, "--cookie", `${services.dir}/jar`];
  const post = (path: string, form: string) => curl(...browser, "-H", `Origin: ${site}`, "--data", form, site + path);
  // A code sent before the password leads back to the password form.
  expect(await post("/ap/code", "code=1")).toContain('id="password"');
  expect(await post("/ap/signin", "account=ann@example.com&password=local")).toContain('id="code"');
  expect(await post("/ap/code", "code=123456")).toContain("Signed in as ann@example.com");
  // --include prints the headers before the body, and the s flag lets the pattern reach from one
  // into the other across line breaks.
  expect(await curl("--include", `${site}/download/orders.csv`)).toMatch(/attachment.*sku,units/s);
});
