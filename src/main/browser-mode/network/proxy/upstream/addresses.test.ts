/*
 * Checks which addresses count as public, and how HostResolver shares, keeps and gives up answers,
 * with fake timers in place of real waiting.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { HostResolver } from "./HostResolver.ts";
import { isPublicAddress } from "./isPublicAddress.ts";

test("only addresses of the internet are public", () => {
  const open = ["8.8.8.8", "100.128.0.1", "172.32.0.1", "2a00::1", "2001:200::1"];
  const ownV4 = ["0.0.0.0", "127.0.0.1", "100.64.0.1", "169.254.169.254", "172.31.255.255", "198.19.0.1"];
  const ownV6 = ["::1", "fc00::1", "fe80::1", "::ffff:10.0.0.1", "64:ff9b::a00:1", "2001:db8::1", "2002::1"];
  expect([...open, ...ownV4, ...ownV6, "example.com"].filter(isPublicAddress)).toEqual(open);
});

test("a host is looked up once for all who ask, and an old answer covers a name server that hangs", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // The first look-up answers, and every later one hangs until the resolver's own timeout.
  const lookup = vi.fn(() => new Promise<string[]>(() => {})).mockResolvedValueOnce(["alias.example", "8.8.8.8"]);
  const resolver = new HostResolver({ lookup });
  const resolve = () => resolver.resolve("shop.example").catch(({ code }) => code);
  expect(await Promise.all([resolve(), resolve(), resolver.resolve("::1")])).toEqual([
    ["8.8.8.8"],
    ["8.8.8.8"],
    ["::1"],
  ]);
  // At exactly 30,000 ms the answer still counts as fresh; one more millisecond below makes it
  // old.
  vi.advanceTimersByTime(30_000);
  expect([await resolve(), lookup.mock.calls.length]).toEqual([["8.8.8.8"], 1]);

  vi.advanceTimersByTime(1);
  const covered = resolve();
  await vi.advanceTimersByTimeAsync(5000);
  expect([await covered, lookup.mock.calls.length]).toEqual([["8.8.8.8"], 2]);

  const uncovered = resolve();
  // Forgotten while the third look-up runs, the old answer can't cover its timeout.
  resolver.invalidate("shop.example");
  await vi.advanceTimersByTimeAsync(5000);
  expect(await uncovered).toBe("DNS_LOOKUP_TIMEOUT");
});
