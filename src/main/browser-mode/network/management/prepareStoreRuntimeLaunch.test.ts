import type { Fault } from "@korvane/local-services";
import { expect, test } from "vitest";
import { startTestManagement } from "./management.fixture.ts";

const FETCH_FAILED = "ENV_CONFIG_FETCH_FAILED";
const refusal = (launch: Promise<unknown>) =>
  launch.then(
    () => "launched",
    ({ code, message, status }) => [code, message, status],
  );

test("a launch gets its session, address, login and member, in the first environment that can run", async () => {
  const { management, services, openSessions } = await startTestManagement();
  expect(await management.prepareStoreRuntimeLaunch("s2")).toMatchObject({
    shopId: "s2",
    envId: "e7",
    sessionId: "r1",
    companyId: "c1",
    popEndpoint: { host: "localhost", port: services.state().tlsPort },
    allowedDomains: new Set(["amazon.de"]),
    storeInfo: {
      storeName: "Acme DE",
      companyName: "Acme",
      maskedAccount: "an***@example.com",
      currentUser: { id: "m1", name: "Ann Lee" },
      credentials: { username: "ann@example.com", password: "local" },
    },
  });

  services.addFault({ path: "/identity/v1/auth/me", cut: true });
  const { storeInfo } = await management.prepareStoreRuntimeLaunch("s1", " e1 ");
  expect(storeInfo.currentUser).toEqual({ id: "a1", name: "a1" });
  expect(openSessions()).toEqual(["r1", "r2"]);
});

test("a store that may not run says why, and has no session", async () => {
  const { management, services, openSessions } = await startTestManagement();
  services.patchState({ stores: { s1: { envs: { e1: { launchable: false } } } } });
  const launches = ["s1", "s3", "s4", "s5", "s6", "unknown"].map((id) => management.prepareStoreRuntimeLaunch(id));
  expect(await Promise.all(launches.map(refusal))).toEqual([
    [FETCH_FAILED, "该店铺当前不可用，无法启动浏览器。请在店铺列表确认状态后重试，或联系管理员。", undefined],
    ["PROXY_DEVICE_EXPIRED", "该账号未绑定设备，无法启动", undefined],
    ["PROXY_DEVICE_EXPIRED", "该账号绑定的设备已过期，请续费后重试", undefined],
    ["SESSION_LIMIT_EXCEEDED", "当前使用人数已达上限（2/2），请等待其他成员关闭后再启动", 409],
    ["PERMISSION_DENIED", "你没有权限访问该账号", undefined],
    [FETCH_FAILED, "缺少浏览器环境 ID，请刷新店铺列表后重试", undefined],
  ]);
  expect(openSessions()).toEqual([]);
});

test("whichever step fails, its error is told and no session stays behind", async () => {
  const { management, services, openSessions } = await startTestManagement();
  const config = "*/launch-config";
  const lost =
    "launch-config 请求失败：GET /browser/v1/browser-management/shops/:id/runtime-sessions/:id/launch-config，";
  const cases: [Fault, unknown[]][] = [
    [{ path: "*/shops", status: 503, body: {} }, [FETCH_FAILED, "resolve envId failed: 503", 503]],
    [{ path: "*/access-check", status: 403, body: { error: " No " } }, ["PERMISSION_DENIED", "No", 403]],
    [{ path: "*/access-check", status: 503, body: {} }, [FETCH_FAILED, "access-check failed: 503", 503]],
    [
      { path: "*/runtime-sessions", status: 400, body: { error: "CONCURRENCY_LIMIT_EXCEEDED", message: "Full" } },
      ["SESSION_LIMIT_EXCEEDED", "Full", 400],
    ],
    [{ path: "*/runtime-sessions", status: 200 }, [FETCH_FAILED, "runtime-sessions 响应缺少 sessionId", undefined]],
    [{ path: config, status: 500, body: { message: "Down" } }, [FETCH_FAILED, "Down", 500]],
    [{ path: config, status: 404, body: {} }, ["PROXY_DEVICE_EXPIRED", "fetch launch-config failed: 404", 404]],
    [{ path: config, raw: "<html>" }, [FETCH_FAILED, "launch-config 响应格式无效", undefined]],
    [{ path: config, cut: true }, [FETCH_FAILED, expect.stringContaining(lost), undefined]],
  ];
  for (const [fault, expected] of cases) {
    services.addFault({ ...fault, times: 1 });
    expect(await refusal(management.prepareStoreRuntimeLaunch("s1"))).toEqual(expected);
    expect(openSessions()).toEqual([]);
  }

  services.addFault({ path: config, status: 500, body: { message: "The first" } });
  services.addFault({ method: "DELETE", path: "*", drop: "after" });
  expect(await refusal(management.prepareStoreRuntimeLaunch("s1"))).toEqual([FETCH_FAILED, "The first", 500]);
  expect(openSessions()).toEqual([]);
});

test("a launch that a company switch overtakes releases its session under the company it began with", async () => {
  const { management, coordinator, openSessions } = await startTestManagement();
  const fetchImpl: typeof fetch = async (url, request) => {
    if (String(url).endsWith("/runtime-sessions")) await coordinator.switchCompany("c2");
    return fetch(url, request);
  };
  await expect(management.prepareStoreRuntimeLaunch("s1", undefined, { fetchImpl })).rejects.toThrow(
    "launch-config company identity is missing or inconsistent",
  );
  expect(openSessions()).toEqual([]);
});

test("an expired access token is renewed first; when that fails, it doesn't read as a right taken away", async () => {
  const { management, services } = await startTestManagement();
  services.setClock({ advanceMs: 2 * 3_600_000 });
  services.addFault({ path: "*/auth/refresh", status: 503, times: 1 });
  await expect(management.prepareStoreRuntimeLaunch("s1", "e1")).rejects.toMatchObject({ code: FETCH_FAILED });
  await expect(management.prepareStoreRuntimeLaunch("s1", "e1")).resolves.toMatchObject({ sessionId: "r1" });
  expect(services.calls().filter(({ status }) => status === 401)).toEqual([]);
});

test("an access token that has ended earlier than it seemed here is renewed, too, and takes no right away", async () => {
  const { management, services } = await startTestManagement();
  services.addFault({ path: "*/access-check", status: 401, times: 1 });
  await expect(management.prepareStoreRuntimeLaunch("s1", "e1")).resolves.toMatchObject({ sessionId: "r1" });
  expect(services.calls().filter(({ path }) => path.endsWith("/auth/refresh"))).toHaveLength(1);
});
