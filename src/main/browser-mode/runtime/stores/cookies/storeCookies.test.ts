import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createTestShell } from "@korvane/shell/testing";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../../../app/temporaryFolder.fixture.ts";
import { BrowserManagementError } from "../../../network/management/managementErrors.ts";
import { idle, playStores, REFUSED_COOKIE, S1 } from "../playedStores.fixture.ts";
import { createCookieFolder } from "./createCookieFolder.ts";

const cookie = (name: string, value: string) => ({ name, value, domain: ".shop.test", path: "/" });
const SIGNED_IN = [cookie("auth", "ann"), cookie("session-id", "ann's")];
const LATER = [cookie("auth", "ann, later"), cookie("session-id", "ann's")];
const OUTAGE = new Error("503");
const LOGIN_PAGE = "https://shop.test/?from=home";

/** The service keeps what it is given, unless it is down. Its clock stands still. */
function playService() {
  const played = playStores();
  const { manager, management, kernel, launcher } = played;
  const service = { stored: SIGNED_IN, isDown: false };
  management.fetchStoreCookies.mockImplementation(async () => {
    if (service.isDown) throw OUTAGE;
    return { cookies: service.stored, updatedAt: "2026-01-01T00:00:00.000Z" };
  });
  management.uploadStoreCookies.mockImplementation(async (_storeId, _envId, cookies) => {
    if (service.isDown) throw OUTAGE;
    service.stored = cookies as typeof SIGNED_IN;
  });
  /** Opens the store, also without cookies, and closes it with these in its browser. */
  async function use(cookies: typeof SIGNED_IN, meanwhile?: () => unknown): Promise<void> {
    kernel.cookies = cookies;
    const launch = manager.openRuntime(S1);
    await idle();
    manager.stores.loaded?.cookieDecisions.resolve("s1", "continue");
    await launch;
    await meanwhile?.();
    await manager.closeRuntime(S1);
    await idle();
  }
  const visit = (url: string) => launcher.registerNativePageObserver.mock.lastCall?.[1]({ pageId: "p1", url });
  return { ...played, service, use, visit };
}

test("cookies that couldn't be delivered are sent later, and until then the next launch gets them", async () => {
  const { service, use, kernel, manager, management, signedIn, unsettled } = playService();
  management.uploadStoreCookies.mockRejectedValueOnce(OUTAGE);
  await use(LATER);
  expect(service.stored).toEqual(SIGNED_IN);
  await vi.advanceTimersByTimeAsync(10_000);
  expect([service.stored, unsettled()]).toEqual([LATER, []]);

  management.uploadStoreCookies.mockRejectedValueOnce(OUTAGE);
  await use(SIGNED_IN);
  await use(LATER);
  expect([kernel.taken, service.stored]).toEqual([SIGNED_IN, LATER]);

  // The company is left before the browser has ended, and comes back later.
  const closing = use(SIGNED_IN);
  signedIn.context = { accountId: "a1", companyId: "c2" };
  await closing;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(service.stored).toEqual(LATER);
  signedIn.context = { accountId: "a1", companyId: "c1" };
  await vi.advanceTimersByTimeAsync(600_000);
  expect([service.stored, unsettled()]).toEqual([SIGNED_IN, []]);

  management.uploadStoreCookies.mockRejectedValueOnce(OUTAGE);
  await use(LATER);
  await manager.profiles.clearProfile("s1");
  await vi.advanceTimersByTimeAsync(600_000);
  expect(service.stored).toEqual(SIGNED_IN);
});

const THEIRS = [cookie("auth", "cat"), cookie("session-id", "cat's")];
const REFUSED = cookie(REFUSED_COOKIE, "1");

test.each<[string, { stored?: typeof SIGNED_IN; has: typeof SIGNED_IN; theirs?: typeof SIGNED_IN }, object[]]>([
  ["a look", { has: SIGNED_IN, theirs: THEIRS }, THEIRS],
  [
    "a look that renews the session",
    { has: [cookie("auth", "ann"), cookie("session-id", "next")], theirs: THEIRS },
    THEIRS,
  ],
  ["a new sign-in despite a refused cookie", { stored: [REFUSED, ...SIGNED_IN], has: LATER }, [REFUSED, ...LATER]],
  ["a sign-out", { has: [cookie("session-id", "ann's")] }, [cookie("session-id", "ann's")]],
  [
    "another site's sign-in",
    { has: [...SIGNED_IN, cookie("ads", "1")], theirs: THEIRS },
    [...THEIRS, cookie("ads", "1")],
  ],
])("what the service keeps after %s is the newest", async (_what, { stored, has, theirs }, expected) => {
  const { service, use, askForNewestSignIn } = playService();
  service.stored = stored ?? SIGNED_IN;
  await use(has, () => {
    service.stored = theirs ?? service.stored;
  });
  expect([service.stored, askForNewestSignIn.mock.calls]).toEqual([expected, []]);
});

test.each(["here", "service"] as const)(
  "where both may have signed in anew, the person says which is newest (%s)",
  async (answer) => {
    const { service, use, visit, kernel, askForNewestSignIn } = playService();
    askForNewestSignIn.mockResolvedValue(answer);
    const signInToo = async () => {
      await visit(LOGIN_PAGE);
      service.stored = THEIRS;
    };
    await use(LATER, signInToo);
    expect([service.stored, askForNewestSignIn.mock.calls]).toEqual([
      answer === "here" ? LATER : THEIRS,
      [["Acme US"]],
    ]);

    kernel.profile = [];
    service.isDown = true;
    await use([cookie("auth", "new")]);
    expect(askForNewestSignIn).toHaveBeenCalledOnce();
    service.isDown = false;
    await vi.advanceTimersByTimeAsync(10_000);
    expect(service.stored[0]).toEqual(answer === "here" ? cookie("auth", "new") : THEIRS[0]);
  },
);

test("while the keyring is closed, an earlier run's cookies come from the browser's own profile", async () => {
  const { service, use, kernel, unsentCookies, management } = playService();
  management.uploadStoreCookies.mockRejectedValueOnce(OUTAGE);
  await use(LATER);
  for (const unsent of await unsentCookies.list()) delete unsent.cookies;
  await vi.advanceTimersByTimeAsync(600_000);
  expect(service.stored).toEqual(SIGNED_IN);
  await use(LATER);
  expect([kernel.taken, service.stored]).toEqual([LATER, LATER]);
});

test("cookies of a store that is gone aren't tried again", async () => {
  const { use, management, unsettled } = playService();
  const gone = new BrowserManagementError("ENV_CONFIG_FETCH_FAILED", "no such store", { status: 404 });
  management.uploadStoreCookies.mockRejectedValue(gone);
  await use(LATER);
  expect(unsettled()).toEqual([]);
});

test("what is kept outlives the process, unreadable to others, and a closed keyring isn't asked twice", async () => {
  const folder = join(temporaryFolder(), "cookies");
  const { secureStorage, test: shell } = createTestShell();
  const open = () => createCookieFolder(folder, { secureStorage, logBrowserMode: vi.fn() });
  const changes = [{ place: "digest", is: "digest" }];
  const unsent = { companyId: "c1", storeId: "../s1", envId: "e1", storeName: "Acme", changes, mayHaveSignedIn: true };
  await open().keep({ ...unsent, cookies: SIGNED_IN });
  const [name = ""] = readdirSync(folder);
  expect(readFileSync(join(folder, name), "utf8")).not.toMatch(/auth|ann|session/);
  writeFileSync(join(folder, `${name}.half.tmp`), "");

  await shell.set({ secureStorage: false });
  await secureStorage.isAvailable();
  const next = open();
  expect([await next.list(), readdirSync(folder)]).toEqual([[unsent], [name]]);
  const encrypt = vi.spyOn(secureStorage, "encrypt");
  await shell.set({ secureStorage: true });
  await next.keep({ ...unsent, storeId: "s2", cookies: LATER });
  expect([encrypt.mock.calls, await next.list()]).toMatchObject([[], [unsent, { cookies: LATER }]]);

  await secureStorage.isAvailable();
  expect(await next.find(unsent)).toEqual({ ...unsent, cookies: SIGNED_IN });
  await next.remove(unsent);
  expect((await open().list()).map(({ storeId, cookies }) => [storeId, cookies])).toEqual([["s2", undefined]]);
});
