import type { ManagedPasskey } from "@korvane/protocol";
import { expect, test } from "vitest";
import { injectSelfCheckEnvId } from "./injectSelfCheckEnvId.ts";
import { startTestManagement } from "./management.fixture.ts";

test("a heartbeat's body decides, and only a lost answer fails it", async () => {
  const { management, services } = await startTestManagement();
  const { sessionId } = await management.prepareStoreRuntimeLaunch("s1");
  const beat = (timeoutMs = 0) => management.heartbeatRuntimeSession("s1", sessionId, { timeoutMs });
  expect(await beat()).toEqual({ valid: true });
  for (const [status, body, reason] of [
    [200, {}, "UNKNOWN"],
    [409, {}, "SESSION_LIMIT_EXCEEDED"],
    [403, { valid: false, reason: "PERMISSION_DENIED" }, "PERMISSION_DENIED"],
    [500, { valid: true }, undefined],
  ] as const) {
    services.addFault({ path: "*/heartbeat", status, body, times: 1 });
    expect(await beat()).toEqual({ valid: !reason, reason });
  }

  services.addFault({ path: "*/heartbeat", hang: true });
  await expect(beat(20)).rejects.toMatchObject({
    code: "ENV_CONFIG_FETCH_FAILED",
    message:
      "runtime-sessions:heartbeat 请求失败：POST /browser/v1/browser-management/shops/:id/runtime-sessions/:id/heartbeat，timeout",
  });
});

test("a web page is no word of the service, whatever its status: no store closes and no cookies are dropped for it", async () => {
  const { management } = await startTestManagement();
  for (const [status, page] of [200, 403, 404].flatMap((it) => [[it, "<html>"] as const, [it, ""] as const])) {
    const headers = { "content-type": "text/html; charset=utf-8" };
    const options = { fetchImpl: async () => new Response(page, { status, headers }) };
    const calls = [
      management.heartbeatRuntimeSession("s1", "r1", options),
      management.prepareStoreRuntimeLaunch("s1", "e1", options),
      management.uploadStoreCookies("s1", "e1", [], options),
    ];
    const noWord = { code: "ENV_CONFIG_FETCH_FAILED", status: undefined };
    for (const call of calls) await expect(call).rejects.toMatchObject(noWord);
  }
});

test("when a proxy token ends is seen also by a computer whose clock is three hours behind", async () => {
  const { management, services } = await startTestManagement();
  services.setClock({ advanceMs: 10_800_000 });
  const { proxyTokenExpiresAt } = await management.prepareStoreRuntimeLaunch("s1");
  expect(Math.round((Date.parse(proxyTokenExpiresAt) - management.now()) / 60_000)).toBe(60);
});

test("a session that nobody keeps alive makes room, and is told when others have taken it", async () => {
  const { management, services } = await startTestManagement();
  const launch = () => management.prepareStoreRuntimeLaunch("s1");
  await Promise.all([launch(), launch()]);
  await expect(launch()).rejects.toMatchObject({ code: "SESSION_LIMIT_EXCEEDED" });
  services.setClock({ advanceMs: 600_000 });
  await launch();
  expect(await management.heartbeatRuntimeSession("s1", "r1")).toEqual({ valid: true });
  expect(await management.heartbeatRuntimeSession("s1", "r2")).toMatchObject({ reason: "SESSION_LIMIT_EXCEEDED" });
  expect(await management.heartbeatRuntimeSession("s1", "r3")).toEqual({ valid: true });
});

test("after a company switch, a store's session is released under the company of its launch", async () => {
  const { management, services, coordinator, openSessions, logBrowserMode } = await startTestManagement();
  const { sessionId } = await management.prepareStoreRuntimeLaunch("s1");
  const binding = { shopId: "s1", envId: "e1", boundIpId: "ip1", boundIp: "203.0.113.7", launchable: true };
  expect(await management.fetchRuntimeBindingSnapshot("s1", "e1")).toEqual(binding);
  expect(await management.fetchRuntimeBindingSnapshot("s1", "gone")).toBeNull();
  await coordinator.switchCompany("c2");
  expect(await management.fetchRuntimeBindingSnapshot("s1", "e1")).toBeNull();
  services.addFault({ path: "*/shops", status: 200, body: {}, times: 1 });
  await expect(management.fetchRuntimeBindingSnapshot("s1", "e1")).rejects.toThrow("no list of stores");

  const release = () => management.releaseRuntimeSession("s1", sessionId, { getCompanyId: () => "c1" });
  services.addFault({ path: "*/runtime-sessions/*", method: "DELETE", status: 503, body: {}, times: 1 });
  await expect(release()).rejects.toThrow("503");
  await release();
  expect(openSessions()).toEqual([]);
  await release();
  expect(JSON.stringify(logBrowserMode.mock.calls)).not.toContain("release failed: 404");
});

test("stored cookies come back as the browser takes them, and a failure is not taken for none", async () => {
  const { management, services } = await startTestManagement();
  const partitionKey = { topLevelSite: "https://shop.example", hasCrossSiteAncestor: false };
  expect(await management.fetchStoreCookies("s1", "e1")).toBeNull();
  await management.uploadStoreCookies("s1", "e1", [
    { cookieName: "a", cookieValue: "1", host: "httpshop.example", expirationDate: 1_750_000_000_500, http_only: true },
    { name: "b", value: "2", url: "https://a.example/", domain: "a.example", path: "/x", sameSite: " LAX " },
    { key: "c", value: "3", domain: "https://a.example", expiresAt: "2025-06-02T08:00:00Z", same_site: "unspecified" },
    { name: "d", value: "4", domain: ".a.example", path: "/x", expires: -1, secure: false },
    { name: "d", value: "embedded", domain: ".a.example", partitionKey },
    { name: "empty", value: "", domain: "a.example" },
    { name: "homeless", value: "5" },
  ]);
  expect((await management.fetchStoreCookies("s1", "e1"))?.cookies).toEqual([
    { name: "a", value: "1", domain: "httpshop.example", path: "/", expires: 1_750_000_000, httpOnly: true },
    { name: "b", value: "2", url: "https://a.example/", sameSite: "Lax" },
    { name: "c", value: "3", url: "https://a.example", expires: 1_748_851_200 },
    { name: "d", value: "4", domain: ".a.example", path: "/x", expires: -1, secure: false },
    { name: "d", value: "embedded", domain: ".a.example", path: "/", partitionKey },
  ]);

  services.addFault({ path: "*/cookies", status: 500, body: {} });
  await expect(management.fetchStoreCookies("s1", "e1")).rejects.toThrow("fetch cookies failed: 500");
  await expect(management.uploadStoreCookies("s1", "e1", [])).rejects.toThrow("upload cookies failed: 500");
});

test("a stored passkey comes with the next configuration, until the site no longer takes it", async () => {
  const { management, services } = await startTestManagement();
  const { shopId, envId, sessionId } = await management.prepareStoreRuntimeLaunch("s1");
  const account = { shopId, envId, runtimeSessionId: sessionId, loginAccount: "ann@example.com" };
  const passkey: ManagedPasskey = {
    rpId: "a.example",
    storeId: "s1",
    pageId: "p",
    credentialId: "+/8=",
    authenticatorName: "Local",
    privateKey: "key",
    privateKeyFormat: "PKCS#8 Base64",
  };
  const handedOut = async () => (await management.fetchLaunchConfig(shopId, sessionId, envId)).passkeys;
  const sync = (validCredentialIds: string[]) =>
    management.syncPasskeyValiditySnapshot({ ...account, rpId: "a.example", validCredentialIds });

  expect(await management.createManagedPasskey({ ...account, passkey })).toMatchObject({ passkeyId: "k1" });
  expect([await sync(["-_8"]), await handedOut()]).toEqual([
    { managedToInvalid: 0, unknownCredentialCount: 0 },
    [passkey],
  ]);
  expect([await sync(["AQ"]), await handedOut()]).toEqual([{ managedToInvalid: 1, unknownCredentialCount: 1 }, []]);

  await expect(sync([" "])).rejects.toMatchObject({ name: "CheckError" });
  services.addFault({ path: "*/passkeys", status: 502, body: {} });
  await expect(management.createManagedPasskey({ ...account, passkey })).rejects.toThrow("Passkey 创建失败：502");
});

test("one-time codes and access events never fail their caller", async () => {
  const { management, services, logBrowserMode } = await startTestManagement();
  const report = () => management.logRuntimeAccessEvent("close", { runtimeSessionId: "r1", shopId: "s1", envId: "e1" });
  expect([await management.fetchTotpCode("s1"), await management.fetchTotpCode("s2")]).toEqual(["123456", null]);
  await report();
  services.addFault({ path: "/browser/*", status: 500, times: 2 });
  services.addFault({ path: "/browser/*", drop: "before" });
  for (const _ of ["refused", "lost"])
    expect([await management.fetchTotpCode("s1"), await report()]).toEqual([null, undefined]);
  expect(logBrowserMode.mock.calls.map(([, message]) => message).filter((text) => !text.includes("] request"))).toEqual(
    [
      "fetchTotpCode failed: 500",
      "[runtime-log] failed to log access event",
      "fetchTotpCode error:",
      "[runtime-log] failed to log access event",
    ],
  );
});

test.each([
  ["POST", "self-check/start?a=1", '{"mode":"full"}', '{"mode":"full","envId":"e1"}'],
  ["PUT", "fingerprint-baseline", undefined, '{"envId":"e1"}'],
  ["POST", "self-check/start", '{ "envId": "e0" }', '{ "envId": "e0" }'],
  ["POST", "self-check/start", "[]", "[]"],
  ["POST", "self-check/start", "{", "{"],
  ["GET", "self-check/start", "{}", "{}"],
  ["POST", "other/self-check/start", "{}", "{}"],
])("%s %s with %s is forwarded with %s", (method, path, body, forwarded) => {
  expect(injectSelfCheckEnvId(`/v1/browser-envs/s1/${path}`, method, body, "e1")).toBe(forwarded);
});
