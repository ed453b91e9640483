import { describe, expect, onTestFinished, test, vi } from "vitest";
import type { LogBrowserMode } from "../../../telemetry/log/BrowserConsoleLog.ts";
import { createTrafficRoutingClient } from "./createTrafficRoutingClient.ts";
import { makePack, makeRule } from "./routingPack.fixture.ts";
import { TrafficRoutingService } from "./TrafficRoutingService.ts";
import type { PackResult, PackSource } from "./takeRoutingPack.ts";

const ACME = { accountId: "a1", companyId: "c1", revision: 1 };
const BETA = { accountId: "a1", companyId: "c2", revision: 2 };
const SEVEN = makePack([makeRule("seven.example")], 7);
const EIGHT = makePack([makeRule("eight.example")], 8);

const taken = (pack: unknown, etag: string | null = "e"): PackResult => ({ status: 200, pack, etag, source: "remote" });

function startService(source: PackSource) {
  const log = vi.fn<LogBrowserMode>();
  const service = new TrafficRoutingService(source, { log, random: () => 0 });
  onTestFinished(() => service.dispose());
  service.setContext(ACME);
  const warnings = () => log.mock.calls.filter(([level]) => level === "warn").map(([, message]) => message);
  return { service, warnings };
}

/** Version 7 is in use. */
async function startWithPlayedSource() {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const fetchPack = vi.fn<PackSource["fetchPack"]>().mockResolvedValueOnce(taken(SEVEN));
  const started = startService({ fetchPack });
  await started.service.refresh();
  return { ...started, fetchPack };
}

test("refreshes at the same time are one, and each change of the status is told", async () => {
  const { service, fetchPack } = await startWithPlayedSource();
  const told = vi.fn();
  service.subscribe(({ refreshing, version }) => told(refreshing, version));
  fetchPack.mockResolvedValueOnce(taken(EIGHT));
  const [one, other] = await Promise.all([service.refresh(), service.refresh("browser-launch")]);

  expect([one, one.lastResult]).toEqual([other, "updated"]);
  expect(fetchPack.mock.calls.flat()).toMatchObject([{ version: null }, { version: 7, etag: "e" }]);
  expect(told.mock.calls.flat()).toEqual([true, 7, false, 8]);
  expect([service.setContext({ ...ACME }), service.getConfig(ACME)?.version]).toEqual([false, 8]);
});

test.each([
  ["an older pack", taken(makePack([], 6)), "refresh failed"],
  ["other rules under the same version", taken(makePack([], 7)), "refresh failed"],
  ["an ETag with a line feed", taken(EIGHT, "a\nb"), "refresh failed"],
  ["a wrong digest", taken({ ...EIGHT, rules: [] }), "refresh rejected invalid digest"],
  ["something else", taken({ version: 8 }), "refresh rejected invalid response"],
  ["no answer in 15 s", new Promise<never>(() => {}), "refresh timed out"],
])("after %s the pack in use stays", async (_what, answer, warning) => {
  const { service, fetchPack, warnings } = await startWithPlayedSource();
  fetchPack.mockReturnValueOnce(Promise.resolve(answer));
  const refreshed = service.refresh();
  await vi.advanceTimersByTimeAsync(15_000);
  expect(await refreshed).toMatchObject({ version: 7, source: "remote", lastResult: "failed", refreshing: false });
  expect([service.getConfig(ACME)?.rules, warnings()]).toEqual([SEVEN.rules, [`[traffic-routing] ${warning}`]]);
});

test("failures are tried again ever later, up to an hour; a success waits a day", async () => {
  const { fetchPack } = await startWithPlayedSource();
  const secondsToNextRefresh = async () => {
    const before = Date.now();
    await vi.advanceTimersToNextTimerAsync();
    return (Date.now() - before) / 1000;
  };
  const waits = [];
  for (const isFailure of [...Array(9).fill(true), false, true, true]) {
    if (isFailure) fetchPack.mockRejectedValueOnce(new Error("offline"));
    else fetchPack.mockResolvedValueOnce({ status: 304 });
    waits.push(await secondsToNextRefresh());
  }
  const expected = [86_400, 30, 60, 120, 240, 480, 960, 1920, 3600, 3600, 86_400, 30];
  expect(waits).toEqual(expected.map((seconds) => seconds * 0.9));
});

test("the answer for a company that has been left reaches nobody", async () => {
  const { service, fetchPack, warnings } = await startWithPlayedSource();
  fetchPack.mockResolvedValueOnce(taken(EIGHT)).mockReturnValueOnce(new Promise(() => {}));
  const abandoned = service.refresh();
  service.setContext(BETA);

  expect(await abandoned).toMatchObject({ scope: BETA, source: "fallback", lastResult: null, refreshing: true });
  expect(fetchPack.mock.calls.map(([{ signal }]) => signal.aborted)).toEqual([false, true, false]);
  const none = { config: null, source: "fallback", version: null };
  expect([ACME, BETA, null].map((scope) => service.getSnapshot(scope))).toEqual(
    [false, true, false].map((current) => ({ ...none, current })),
  );
  service.dispose();
  await vi.advanceTimersByTimeAsync(0);
  expect([warnings(), vi.getTimerCount(), service.getSnapshot(null).current]).toEqual([[], 0, false]);
});

test("told 304 without having a pack, it asks once more and no further", async () => {
  const fetchPack = vi.fn<PackSource["fetchPack"]>().mockResolvedValue({ status: 304 });
  expect(await startService({ fetchPack }).service.refresh()).toMatchObject({ lastResult: "failed" });
  expect(fetchPack).toHaveBeenCalledTimes(2);
});

describe("the client", () => {
  function askWithSeven(...answers: Response[]) {
    const auth = { ...ACME, accessToken: "token" };
    const fetchImpl = vi.fn<typeof fetch>(async () => answers.shift() ?? Response.error());
    const client = createTrafficRoutingClient({ baseUrl: "", fetchImpl, getAuth: async () => ({ ...auth }), log() {} });
    const result = client.fetchPack({ scope: ACME, version: 7, etag: "e7", signal: new AbortController().signal });
    return { auth, fetchImpl, outcome: result.catch(({ code }) => code) };
  }
  const version = (number: number) => Response.json({ version: number });

  test.each([
    [[version(7)], { status: "unchanged" }],
    [[version(6)], "VERSION_DECREASED"],
    [[Response.json({ version: 8, extra: 1 })], "SCHEMA_PARSE_FAILED"],
    [[new Response(null, { status: 304 })], "VERSION_REQUEST_FAILED"],
    [[version(8), new Response(null, { status: 304 })], { status: 304 }],
    [[version(8), new Response("", { status: 500 })], "PACK_REQUEST_FAILED"],
    [[version(9), Response.json(EIGHT)], "PACK_OLDER_THAN_REPORTED"],
  ])("takes only a newer pack (case %#)", async (answers, expected) => {
    expect(await askWithSeven(...answers).outcome).toEqual(expected);
  });

  test("names its ETag, follows no redirect, and drops a pack when the company has changed meanwhile", async () => {
    const { auth, fetchImpl, outcome } = askWithSeven();
    fetchImpl.mockResolvedValueOnce(version(8)).mockImplementationOnce(async () => {
      auth.companyId = "c2";
      return Response.json(EIGHT);
    });
    expect(await outcome).toBe("CONTEXT_CHANGED");
    expect(fetchImpl.mock.lastCall?.[1]).toMatchObject({ redirect: "error", headers: { "If-None-Match": "e7" } });
  });
});
