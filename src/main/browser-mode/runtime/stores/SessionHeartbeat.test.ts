import { expect, test, vi } from "vitest";
import { BrowserManagementError, type BrowserManagementErrorCode } from "../../network/management/managementErrors.ts";
import { BINDING, holdAnswer, idle, type PlayedStores, playStores, S1 } from "./playedStores.fixture.ts";

type Trouble = (played: PlayedStores) => unknown;

const rounds = (count = 1) => vi.advanceTimersByTimeAsync(count * 30_000);
const sessionsOf = ({ unsettled }: PlayedStores) => unsettled().filter((thing) => thing.includes("session"));

const invalid =
  (reason = "UNKNOWN"): Trouble =>
  ({ management }) =>
    management.heartbeatRuntimeSession.mockResolvedValue({ valid: false, reason });
const unrecoverable =
  (code: BrowserManagementErrorCode, status?: number): Trouble =>
  (played) => {
    invalid()(played);
    played.management.prepareStoreRuntimeLaunch.mockRejectedValue(new BrowserManagementError(code, "no", { status }));
  };
const rebound =
  (change: Partial<typeof BINDING> | null): Trouble =>
  ({ management }) =>
    management.fetchRuntimeBindingSnapshot.mockResolvedValue(change && { ...BINDING, ...change });

async function running() {
  const played = playStores();
  await played.manager.openRuntime(S1);
  return played;
}

test.each<[string, string, Trouble]>([
  ["the limit is reached", "SESSION_LIMIT_EXCEEDED", invalid("SESSION_LIMIT_EXCEEDED")],
  ["access is denied", "PERMISSION_REVOKED", unrecoverable("PERMISSION_DENIED", 403)],
  ["the device has expired", "PROXY_DEVICE_CHANGED", unrecoverable("PROXY_DEVICE_EXPIRED")],
  ["it is no longer assigned", "PROXY_DEVICE_CHANGED", rebound(null)],
  ["it is no longer launchable", "PROXY_DEVICE_CHANGED", rebound({ launchable: false })],
  ["it has another device", "PROXY_DEVICE_CHANGED", rebound({ boundIpId: "ip2" })],
  ["it has another address", "PROXY_DEVICE_CHANGED", rebound({ boundIp: "203.0.113.8" })],
])("a store closes when %s", async (_when, closeReason, trouble) => {
  const played = await running();
  trouble(played);
  await rounds();
  expect(played.events.at(-1)).toEqual({ type: "runtime:closed", target: S1, closeReason });
  expect([played.story(), played.unsettled()]).toEqual(["launching running closing closed", []]);
});

test.each<[string, string, Trouble]>([
  [
    "the heartbeat gets no answer",
    "r1",
    ({ management }) => management.heartbeatRuntimeSession.mockRejectedValue(new Error()),
  ],
  [
    "the binding can't be read",
    "r1",
    ({ management }) => management.fetchRuntimeBindingSnapshot.mockRejectedValue(new Error()),
  ],
  ["a recovery finds no place free", "r1", unrecoverable("SESSION_LIMIT_EXCEEDED", 409)],
  ["the access check is down, too", "r1", unrecoverable("ENV_CONFIG_FETCH_FAILED", 503)],
  ["every heartbeat is answered with an error", "r4", invalid()],
  [
    "its proxy takes no new token",
    "r1",
    (played) => {
      invalid()(played);
      played.proxyManager.update.mockReturnValue(false);
    },
  ],
])("a store stays open, with one session, when %s", async (_when, sessionId, trouble) => {
  const played = await running();
  trouble(played);
  await rounds(3);
  expect(played.management.heartbeatRuntimeSession).toHaveBeenCalledTimes(3);
  expect([played.story(), sessionsOf(played)]).toEqual(["launching running", [`session ${sessionId} of c1`]]);
  await played.manager.closeRuntime(S1);
  expect(played.unsettled()).toEqual([]);
});

test("a recovery that ends after a close and a new launch releases its session and touches nothing", async () => {
  const played = await running();
  const { manager, management, proxyManager } = played;
  management.heartbeatRuntimeSession.mockResolvedValueOnce({ valid: false, reason: "SESSION_NOT_FOUND" });
  const finishRecovery = holdAnswer(management.prepareStoreRuntimeLaunch);
  await rounds();
  await manager.closeRuntime(S1);
  await manager.openRuntime(S1);
  finishRecovery();
  await idle();
  expect([sessionsOf(played), proxyManager.update.mock.calls]).toEqual([["session r3 of c1"], []]);
});

test("a launch that couldn't read its binding compares with the first one seen", async () => {
  const played = playStores();
  played.management.fetchRuntimeBindingSnapshot.mockRejectedValueOnce(new Error());
  await played.manager.openRuntime(S1);
  await rounds(2);
  expect(played.story()).toBe("launching running");
  rebound({ boundIpId: "ip2" })(played);
  await rounds();
  expect(played.events.at(-1)).toMatchObject({ closeReason: "PROXY_DEVICE_CHANGED" });
});

test("the proxy's token is renewed with five minutes left, by a round or at a wake-up, and whenever it was refused", async () => {
  const { manager, proxyManager } = await running();
  await rounds(9);
  expect(proxyManager.update).not.toHaveBeenCalled();
  await rounds(2);
  expect(proxyManager.update.mock.calls).toEqual([["s1", { host: "pop.test", port: 443, token: "token of r1" }]]);
  vi.setSystemTime(Date.now() + 3_600_000);
  await manager.stores.loaded?.refreshProxyTokens();
  expect(proxyManager.update).toHaveBeenCalledTimes(2);
  vi.setSystemTime(0);
  await manager.stores.loaded?.replaceProxyToken("s1");
  expect(proxyManager.update).toHaveBeenCalledTimes(3);
});
