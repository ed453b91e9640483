import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createTestShell } from "@korvane/shell/testing";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../../../app/temporaryFolder.fixture.ts";
import { idle, playStores, S1 } from "../playedStores.fixture.ts";
import { createCookieFolder } from "./createCookieFolder.ts";

const cookie = (name: string, value: string, httpOnly = false) => ({
  name,
  value,
  domain: ".shop.test",
  path: "/",
  httpOnly,
});
const SIGNED_IN = [cookie("auth", "ann", true), cookie("session-id", "ann's")];
const LATER = [cookie("auth", "ann, later", true), cookie("session-id", "ann's")];
const OUTAGE = new Error("503");

/** The service keeps what it is given, unless it is down. */
function playService() {
  const played = playStores();
  const { manager, management, kernel } = played;
  const service = { stored: { cookies: SIGNED_IN as object[], updatedAt: "2026-01-01T00:00:00.000Z" }, isDown: false };
  management.fetchStoreCookies.mockImplementation(async () => {
    if (service.isDown) throw OUTAGE;
    return service.stored as typeof service.stored & { cookies: typeof SIGNED_IN };
  });
  management.uploadStoreCookies.mockImplementation(async (_storeId, _envId, cookies) => {
    if (service.isDown) throw OUTAGE;
    service.stored = { cookies, updatedAt: new Date().toISOString() };
  });
  /** Opens the store, also without cookies, and closes it with these in its browser. */
  async function use(cookies: object[]): Promise<void> {
    kernel.cookies = cookies;
    const launch = manager.openRuntime(S1);
    await idle();
    manager.stores.loaded?.cookieDecisions.resolve("s1", "continue");
    await launch;
    await manager.closeRuntime(S1);
    await idle();
  }
  const given = () => played.launcher.launchStore.mock.lastCall?.[0].initialCookies;
  return { ...played, service, use, given };
}

test("cookies that couldn't be delivered are sent later, and until then the next launch gets them", async () => {
  const { service, use, given, manager, management, signedIn, unsettled } = playService();
  management.uploadStoreCookies.mockRejectedValueOnce(OUTAGE);
  await use(LATER);
  expect(service.stored.cookies).toEqual(SIGNED_IN);
  await vi.advanceTimersByTimeAsync(10_000);
  expect([service.stored.cookies, unsettled()]).toEqual([LATER, []]);

  management.uploadStoreCookies.mockRejectedValueOnce(OUTAGE);
  await use(SIGNED_IN);
  await use(LATER);
  expect([given(), service.stored.cookies]).toEqual([SIGNED_IN, LATER]);

  // The company is left before the browser has ended, and comes back later.
  const closing = use(SIGNED_IN);
  signedIn.context = { accountId: "a1", companyId: "c2" };
  await closing;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(service.stored.cookies).toEqual(LATER);
  signedIn.context = { accountId: "a1", companyId: "c1" };
  await vi.advanceTimersByTimeAsync(600_000);
  expect([service.stored.cookies, unsettled()]).toEqual([SIGNED_IN, []]);

  management.uploadStoreCookies.mockRejectedValueOnce(OUTAGE);
  await use(LATER);
  await manager.profiles.clearProfile("s1");
  await vi.advanceTimersByTimeAsync(600_000);
  expect(service.stored.cookies).toEqual(SIGNED_IN);
});

test("newer cookies of another computer stay", async () => {
  const { service, use, given, management } = playService();
  management.uploadStoreCookies.mockRejectedValueOnce(OUTAGE);
  await use(LATER);
  const theirs = { cookies: [cookie("auth", "ben", true)], updatedAt: new Date(Date.now() + 1000).toISOString() };
  service.stored = theirs;
  await vi.advanceTimersByTimeAsync(600_000);
  expect(service.stored).toBe(theirs);
  await use(theirs.cookies);
  expect(given()).toEqual(theirs.cookies);
});

test.each([
  ["a visitor's", [cookie("session-id", "visitor's"), cookie("cart", "1")], [...SIGNED_IN, cookie("cart", "1")]],
  ["a new sign-in's", [cookie("auth", "new", true)], [cookie("session-id", "ann's"), cookie("auth", "new", true)]],
  ["no", [], SIGNED_IN],
])(
  "a browser that was opened without the saved cookies and has %s loses none of them",
  async (_, cookies, expected) => {
    const { service, use } = playService();
    service.isDown = true;
    await use(cookies);
    service.isDown = false;
    await vi.advanceTimersByTimeAsync(10_000);
    expect(service.stored.cookies).toEqual(expected);
  },
);

test("what is kept outlives the process, unreadable to others, unless nothing can encrypt it", async () => {
  const folder = join(temporaryFolder(), "cookies");
  const { secureStorage, test: shell } = createTestShell();
  const open = () => createCookieFolder(folder, { secureStorage, logBrowserMode: vi.fn() });
  const owner = { companyId: "c1", storeId: "../s1", envId: "e1" };
  const snapshot = { ...owner, cookies: SIGNED_IN, takenAt: 1, basedOn: null, isPartial: false };
  await open().keep(snapshot);
  const [name = ""] = readdirSync(folder);
  expect(readFileSync(join(folder, name), "latin1")).not.toMatch(/auth|ann|s1/);
  writeFileSync(join(folder, `${name}.half.tmp`), "");
  const next = open();
  expect([await next.list(), readdirSync(folder)]).toEqual([[snapshot], [name]]);
  await next.remove(owner);
  expect([await next.find(owner), readdirSync(folder)]).toEqual([undefined, []]);

  await shell.set({ secureStorage: false });
  await next.keep(snapshot);
  expect([await next.find(owner), readdirSync(folder)]).toEqual([snapshot, []]);
});
