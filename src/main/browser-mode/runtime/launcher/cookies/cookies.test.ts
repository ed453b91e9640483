import { expect, onTestFinished, test, vi } from "vitest";
import { CookieSnapshots } from "./CookieSnapshots.ts";
import { type Cookie, cookieSyncDomainOf, filterCookiesForDomain } from "./cookieDomain.ts";
import { restoreStoreCookies } from "./restoreStoreCookies.ts";

const OURS = { name: "session", domain: ".Shop.test" };

test("a store's cookies are those of its login's registrable domain", () => {
  const logins = ["https://sellercentral.example.co.uk/a", "https://co.uk", "http://127.0.0.1", " ", undefined];
  expect(logins.map(cookieSyncDomainOf)).toEqual(["example.co.uk", null, null, null, null]);
  const addressed = { url: "https://a.shop.test/" };
  const others = [{ domain: "myshop.test" }, { domain: "shop.test.evil" }, {}, null, "shop.test"];
  expect(filterCookiesForDomain([OURS, addressed, ...others], "shop.test")).toEqual([OURS, addressed]);
});

test("an empty list from the cloud removes the domain's cookies, and no others", async () => {
  const jar = { getCookies: async () => [OURS, { domain: "else.test" }], setCookies: vi.fn(async () => {}) };
  await restoreStoreCookies(jar, { choose: () => [], domain: "shop.test" }, vi.fn());
  expect(jar.setCookies.mock.calls).toEqual([[[{ ...OURS, expires: 0 }]]]);
});

function startSnapshots() {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const readCookies = vi.fn(async (): Promise<Cookie[]> => [OURS]);
  const parts = {
    domain: "shop.test",
    readCookies,
    isEnding: vi.fn(() => false),
    isLastPageGone: () => false,
    onSnapshot: vi.fn(),
    log: vi.fn(),
  };
  return { ...parts, snapshots: new CookieSnapshots(parts) };
}

test.each([
  { isEnding: false, taken: [[[OURS]], [[]]] },
  { isEnding: true, taken: [[[OURS]]] },
])("an empty jar is a snapshot unless the browser is ending ($isEnding)", async ({ isEnding, taken }) => {
  const made = startSnapshots();
  await vi.advanceTimersByTimeAsync(2000);
  made.readCookies.mockResolvedValue([]);
  made.isEnding.mockReturnValue(isEnding);
  await vi.advanceTimersByTimeAsync(2000);
  expect(made.onSnapshot.mock.calls).toEqual(taken);
});

test("failures are logged once a minute, and a capture that is under way at the stop is dropped", async () => {
  const { snapshots, readCookies, onSnapshot, log } = startSnapshots();
  readCookies.mockRejectedValue(new Error("hung"));
  await vi.advanceTimersByTimeAsync(62_000);
  expect(log.mock.calls.map(([, , details]) => details.suppressedCount)).toEqual([0, 29]);

  readCookies.mockResolvedValue([OURS]);
  const late = snapshots.capture();
  snapshots.stop();
  await late;
  expect([onSnapshot.mock.calls, vi.getTimerCount()]).toEqual([[], 0]);
});
