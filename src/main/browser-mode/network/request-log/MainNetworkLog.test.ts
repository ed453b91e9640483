import { expect, test, vi } from "vitest";
import { startTestManagement } from "../management/management.fixture.ts";
import { MainNetworkLog } from "./MainNetworkLog.ts";
import { classifyRequestFailure } from "./requestFailures.ts";

const request = { method: "GET", url: "https://api.example/", initiator: "", requestHeaders: {}, requestSize: 0 };

test("ids, query values and headers are redacted before anything is kept", () => {
  const log = new MainNetworkLog({ now: () => 100 });
  const { id } = log.start({
    ...request,
    url: "https://api.example/shops/42/environments/e9/passkeys/k1?assignedToMe=TRUE&page=3&limit=123456789&token=abc&a@b=1",
    initiator: "runtime-access:close",
    requestHeaders: { Authorization: "Bearer t", "X-App-Code": "quorell", "X-Korvane-company-Id": "c1", Cookie: "a" },
  });
  const responseHeaders = { "Set-Cookie": "a=1", "retry-after": "5", location: "/shops/42" };
  log.complete(id, { status: 404, size: 2, responseHeaders, endedAt: 130 });
  const hidden = "%5Bredacted%5D";
  expect(log.snapshot()).toEqual([
    expect.objectContaining({
      id: "main-network:100:0",
      path: "/shops/:id/environments/:id/passkeys/:id",
      query: `?assignedToMe=TRUE&page=3&limit=${hidden}&token=${hidden}&${hidden}=${hidden}`,
      initiator: "runtime-access",
      requestHeaders: { Authorization: "[redacted]", "X-App-Code": "quorell", "X-Korvane-company-Id": "[redacted]" },
      responseHeaders: { "Set-Cookie": "[redacted]", "retry-after": "5" },
      durationMs: 30,
      outcome: "http_error",
      error: "HTTP 404",
    }),
  ]);
});

test("the oldest entry falls out for good, and listeners get copies", () => {
  const log = new MainNetworkLog({ limit: 2, now: () => 0 });
  log.subscribe((entry) => {
    entry.method = "changed";
    throw new Error("A faulty listener");
  });
  const heard = vi.fn();
  log.subscribe(heard);
  const { id } = log.start(request);
  log.start({ ...request, method: "PUT" });
  log.start({ ...request, method: "POST" });
  log.complete(id, { status: 200, responseHeaders: {} });
  expect(log.snapshot().map(({ method }) => method)).toEqual(["POST", "PUT"]);
  expect(heard.mock.calls.map(([entry]) => entry.method)).toEqual(["GET", "PUT", "POST"]);
});

test.each([
  [new TypeError("fetch failed", { cause: { code: "econnreset" } }), "TypeError", "ECONNRESET"],
  [new Error("net::ERR_NAME_NOT_RESOLVED"), "Error", "ERR_NAME_NOT_RESOLVED"],
  [Object.assign(new Error("x"), { name: "https://a.example", code: "/shops/42" }), "Error", null],
])("%s is logged as %s, %s", (error, errorName, errorCode) => {
  expect(classifyRequestFailure(error, false)).toEqual({ errorName, errorCode, timedOut: false });
});

test("every request of a launch is in both logs, and nothing that names its store or lets somebody in", async () => {
  const { management, services, mainNetworkLog, logBrowserMode } = await startTestManagement();
  await management.prepareStoreRuntimeLaunch("s1");
  services.addFault({ path: "*/cookies", drop: "before" });
  await management.uploadStoreCookies("s1", "e1", [{ name: "session", value: "secret" }]).catch(() => {});

  const entries = mainNetworkLog.snapshot().reverse();
  expect(entries.map(({ initiator, outcome }) => `${initiator} ${outcome}`)).toEqual([
    "stores:list-for-launch success",
    "access-check success",
    "runtime-sessions:create success",
    "launch-config success",
    "cookies:put network_error",
  ]);
  const logged = JSON.stringify([entries, logBrowserMode.mock.calls]);
  expect(logged.match(/"requestId"/g)).toHaveLength(entries.length);
  expect(logged).not.toMatch(/\b(s1|e1|r1|c1|secret|ann|Bearer|pt-1)\b/);
});
