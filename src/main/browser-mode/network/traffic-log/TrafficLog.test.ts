import { expect, test, vi } from "vitest";
import { TrafficLog } from "./TrafficLog.ts";

const START = { storeId: "s1", protocol: "CONNECT", hostname: "shop.example", port: 443, route: "PROXY" } as const;

test("an entry finishes once and keeps its place; one that has fallen out or been cleared is never heard of again", () => {
  const log = new TrafficLog({ limit: 2, now: () => 100 });
  const [fallenOut, older, newer] = [log.start(START), log.start({ ...START, route: "DIRECT" }), log.start(START)];
  const heard = vi.fn();
  log.subscribe(() => {
    throw new Error("A listener's own trouble");
  });
  log.subscribe(heard);
  log.complete(fallenOut.id);
  log.fail(older.id, { error: "connect", endedAt: 130, sentBytes: 4 });
  log.complete(older.id, { statusCode: 200 });

  const failed = { ...older, status: "failed", error: "connect", endedAt: 130, durationMs: 30, sentBytes: 4 };
  expect([log.snapshot(), log.summary()]).toEqual([{ entries: [newer, failed] }, { direct: 1, proxy: 1, failed: 1 }]);
  log.clear();
  log.complete(newer.id);
  expect(heard.mock.calls).toEqual([[failed]]);
  expect([log.start(START).id, log.summary()]).toEqual(["traffic:100:3", { direct: 0, proxy: 1, failed: 0 }]);
});
