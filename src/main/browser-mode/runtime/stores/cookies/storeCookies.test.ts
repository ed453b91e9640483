import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createTestShell } from "@korvane/shell/testing";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../../../app/temporaryFolder.fixture.ts";
import { BrowserManagementError } from "../../../network/management/managementErrors.ts";
import type { BrowserServerHandlers } from "../../../network/server/Registrations.ts";
import { registerBrowserServerHandlers } from "../../registerBrowserServerHandlers.ts";
import { holdAnswer, idle, playStores, REFUSED_COOKIE, S1 } from "../playedStores.fixture.ts";
import { marksOf } from "./cookieMarks.ts";
import { createCookieFolder } from "./createCookieFolder.ts";

const cookie = (name: string, value: string) => ({ name, value, domain: ".shop.test", path: "/" });
const SIGNED_IN = [cookie("auth", "ann"), cookie("session-id", "ann's")];
const LATER = [cookie("auth", "ann, later"), cookie("session-id", "ann's")];
const OUTAGE = new Error("503");

/** The service keeps what it is given, unless it is down. Its clock stands still. */
function playService() {
  const played = playStores();
  const { manager, management, kernel } = played;
  const service = { stored: SIGNED_IN, isDown: false, behindMs: 0 };
  management.fetchStoreCookies.mockImplementation(async () => {
    if (service.isDown) throw OUTAGE;
    const time = Date.now() - service.behindMs;
    return { cookies: service.stored, updatedAt: "2026-01-01T00:00:00.000Z", time };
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
  return { ...played, service, use };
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

const THEIRS = [cookie("auth", "cat"), cookie("session-id", "cat's"), cookie("device", "cat's")];
const RENEWED = [cookie("auth", "ann"), cookie("session-id", "next")];
const REFUSED = cookie(REFUSED_COOKIE, "1");
const lasting = (cookies: typeof SIGNED_IN) => cookies.map((one) => ({ ...one, expires: 9_999_999_999 }));

/** What the browser has at its end, what somebody else has sent meanwhile, and what the service ends up with. */
type Cookies = typeof SIGNED_IN;
test.each<[string, { stored?: Cookies; has: Cookies; theirs?: Cookies }, Cookies]>([
  ["a look", { has: SIGNED_IN, theirs: THEIRS }, THEIRS],
  ["a look that makes the cookies last", { has: lasting(SIGNED_IN) }, lasting(SIGNED_IN)],
  ["a look that does so beside a new sign-in", { has: lasting(SIGNED_IN), theirs: THEIRS }, THEIRS],
  ["a new sign-in despite a refused cookie", { stored: [REFUSED, ...SIGNED_IN], has: LATER }, [REFUSED, ...LATER]],
  ["a sign-out", { has: [cookie("session-id", "ann's")] }, [cookie("session-id", "ann's")]],
  [
    "a session that was renewed on both sides",
    { has: [cookie("auth", "ann"), cookie("session-id", "b")], theirs: RENEWED },
    RENEWED,
  ],
  ["the end of an older session", { has: [cookie("session-id", "visitor")], theirs: RENEWED }, RENEWED],
  ["the same change on both sides", { has: LATER, theirs: LATER }, LATER],
])("after %s nobody is asked, and the service keeps the newest", async (_what, { stored, has, theirs }, expected) => {
  const { service, use, askForNewestSignIn, unsettled } = playService();
  service.stored = stored ?? SIGNED_IN;
  await use(has, () => {
    service.stored = theirs ?? service.stored;
  });
  expect([service.stored, askForNewestSignIn.mock.calls, unsettled()]).toEqual([expected, [], []]);
});

test.each<[string, Cookies, Cookies]>([
  ["both have signed in", LATER, THEIRS],
  ["the site has ended one's session, and asks for the password", [cookie("session-id", "visitor")], RENEWED],
  [
    "one has signed in and the other's session was renewed",
    [cookie("auth", "ben"), cookie("session-id", "b")],
    RENEWED,
  ],
])("where %s, the person says whose is kept, and that is kept whole", async (_what, ours, theirs) => {
  for (const newest of ["service", "here"] as const) {
    const { service, use, manager, management, askForNewestSignIn, unsettled } = playService();
    // The answer outlives an upload that fails.
    askForNewestSignIn.mockResolvedValueOnce(newest);
    management.uploadStoreCookies.mockRejectedValueOnce(OUTAGE);
    await use(ours, () => {
      manager.stores.loaded?.get("s1")?.cookies?.noteSignIn();
      service.stored = theirs;
    });
    await vi.advanceTimersByTimeAsync(10_000);
    const kept = newest === "here" ? ours : theirs;
    expect([service.stored, askForNewestSignIn.mock.calls, unsettled()]).toEqual([
      kept,
      [["Acme US", expect.any(Number)]],
      [],
    ]);
  }
});

/** What the tabs 1 and 2 show, and in which page somebody clicks, types or stays. */
test.each<[string, string[], number]>([
  ["signs in without a password", ["1 shows login", "1 uses login", "1 shows orders"], 1],
  ["is sent on from the login page", ["1 shows login", "1 shows orders", "1 uses orders"], 0],
  ["doesn't get beyond the login page", ["1 uses login", "2 shows orders", "2 uses orders"], 0],
])("who %s (%j) is asked %i times", async (_what, steps, times) => {
  const { service, use, signIn, manager, askForNewestSignIn } = playService();
  const handlers: Partial<BrowserServerHandlers> = {};
  const server = { register: (added: typeof handlers) => Object.assign(handlers, added) } as never;
  registerBrowserServerHandlers(server, manager, {} as never);
  const loginPage = { urlPatterns: ["https://shop.test/login"], steps: [] };
  const rulePack = { version: "1", updatedAt: "", platforms: [{ platformKey: "shop", loginPage }] };
  signIn.loadRulePack.mockResolvedValue(rulePack);
  await use(LATER, async () => {
    for (const step of steps) {
      const [tab, kind, path] = step.split(" ");
      const page = { tabId: Number(tab), url: `https://shop.test/${path}` };
      const shown = { ...page, index: 0, title: "", favicon: null, active: false, pageId: "1" };
      if (kind === "shows") handlers.nativeTabsSnapshot?.({ storeId: "s1", tabs: [shown] });
      else handlers.pageUsed?.({ storeId: "s1", isPassword: false, ...page });
    }
    service.stored = THEIRS;
  });
  expect(askForNewestSignIn).toHaveBeenCalledTimes(times);
});

test("an answer that comes late counts for the sign-in that was asked about, not for the next one in that store", async () => {
  const { service, use, manager, management, askForNewestSignIn } = playService();
  const signIn = () => manager.stores.loaded?.get("s1")?.cookies?.noteSignIn();
  management.uploadStoreCookies.mockRejectedValueOnce(OUTAGE);
  await use(LATER, signIn);
  service.stored = THEIRS;
  const answerService = holdAnswer(askForNewestSignIn);
  askForNewestSignIn.mockResolvedValueOnce("here");
  const next = use(RENEWED, signIn);
  await vi.advanceTimersByTimeAsync(30_000);
  await next;
  answerService();
  await idle();
  expect(service.stored).toEqual(RENEWED);
});

test("a look without the saved cookies replaces nobody's sign-in unasked", async () => {
  const { service, use, askForNewestSignIn } = playService();
  service.isDown = true;
  await use([cookie("session-id", "visitor")]);
  service.isDown = false;
  await vi.advanceTimersByTimeAsync(10_000);
  expect([service.stored, askForNewestSignIn.mock.calls]).toEqual([SIGNED_IN, [["Acme US", expect.any(Number)]]]);
});

/** As after a start at which the keyring stays closed. */
async function closeKeyring({ unsentCookies }: ReturnType<typeof playService>, isSealed: boolean) {
  const [unsent] = await unsentCookies.list();
  if (!unsent) throw new Error("Nothing is kept");
  const { cookies } = unsent;
  Object.assign(unsent, { cookies: undefined, isSealed });
  return () => void Object.assign(unsent, { cookies, isSealed: false });
}

test("without a keyring, an earlier run's cookies come from the browser's own profile, less what has ended", async () => {
  const played = playService();
  const { service, use, kernel, management } = played;
  const ended = [cookie("tab", "1"), { ...cookie("ten-minutes", "1"), expires: Date.now() / 1000 + 600 }];
  management.uploadStoreCookies.mockRejectedValueOnce(OUTAGE);
  await use([...lasting(LATER), ...ended]);
  await closeKeyring(played, false);
  await vi.advanceTimersByTimeAsync(600_000);
  expect(service.stored).toEqual(SIGNED_IN);
  kernel.profile = lasting(LATER);
  await use(lasting(LATER));
  expect([kernel.taken, service.stored]).toEqual([lasting(LATER), lasting(LATER)]);
});

test.each([false, true])(
  "what waits for the keyring outlives a browser that couldn't go on with it (outage: %s)",
  async (isDown) => {
    const played = playService();
    const { service, use, kernel, management, unsettled } = played;
    management.uploadStoreCookies.mockRejectedValueOnce(OUTAGE);
    await use(LATER);
    const openKeyring = await closeKeyring(played, true);
    // After a kill, the profile lacks the latest.
    kernel.profile = SIGNED_IN;
    service.isDown = isDown;
    await use(isDown ? [cookie("session-id", "visitor")] : SIGNED_IN);
    expect([kernel.taken, service.stored]).toEqual([SIGNED_IN, SIGNED_IN]);
    service.isDown = false;
    openKeyring();
    await vi.advanceTimersByTimeAsync(600_000);
    expect([service.stored, unsettled()]).toEqual([LATER, []]);
  },
);

test.each([
  ["after a password that led to nothing", [cookie("session-id", "visitor")], false, LATER],
  ["beside a later one that waits, too", THEIRS, true, THEIRS],
])("a sign-in that waited for the keyring is asked about, %s", async (_what, later, isRefused, expected) => {
  const played = playService();
  const { service, use, kernel, manager, management, askForNewestSignIn, unsettled } = played;
  const times: number[] = [];
  const signIn = () => {
    times.push(Date.now());
    manager.stores.loaded?.get("s1")?.cookies?.noteSignIn();
  };
  management.uploadStoreCookies.mockRejectedValueOnce(OUTAGE);
  await use(LATER, signIn);
  const openKeyring = await closeKeyring(played, true);
  kernel.profile = SIGNED_IN;
  await vi.advanceTimersByTimeAsync(3_600_000);
  if (isRefused) management.uploadStoreCookies.mockRejectedValueOnce(OUTAGE);
  await use(later, signIn);
  askForNewestSignIn.mockResolvedValueOnce("here");
  openKeyring();
  await vi.advanceTimersByTimeAsync(600_000);
  const asked = [["Acme US", times[isRefused ? 1 : 0]]];
  expect([service.stored, askForNewestSignIn.mock.calls, unsettled()]).toEqual([expected, asked, []]);
});

test("on a computer whose clock is two hours fast, a browser keeps what expires in one, and sends it as it was", async () => {
  const { service, use, kernel } = playService();
  const now = Date.now() / 1000;
  const expiring = (hours: number) => SIGNED_IN.map((one) => ({ ...one, expires: now + hours * 3600 }));
  service.behindMs = 2 * 3_600_000;
  service.stored = expiring(-1);
  await use([...expiring(1), cookie("visits", "2")]);
  expect([kernel.taken, service.stored]).toEqual([expiring(1), [...expiring(-1), cookie("visits", "2")]]);
});

test("after an outage at the launch, what has merely expired is nobody's change", async () => {
  const { service, use, kernel, askForNewestSignIn } = playService();
  service.stored = [...SIGNED_IN, { ...cookie("ten-minutes", "1"), expires: 999 } as (typeof SIGNED_IN)[0]];
  kernel.profile = SIGNED_IN;
  service.isDown = true;
  await use(RENEWED, () => {
    service.isDown = false;
  });
  expect([service.stored, askForNewestSignIn.mock.calls]).toEqual([RENEWED, []]);
});

test("where the service has no cookies yet, it gets those of a signed-in profile", async () => {
  const { use, kernel, management, uploads } = playService();
  management.fetchStoreCookies.mockResolvedValue(null);
  kernel.profile = SIGNED_IN;
  await use(SIGNED_IN);
  expect(uploads()).toEqual([SIGNED_IN]);
});

test("a refused cookie outlives the choice of the sign-in here, and an upload whose answer was lost brings no question", async () => {
  const { service, use, manager, management, askForNewestSignIn } = playService();
  const signIn = () => manager.stores.loaded?.get("s1")?.cookies?.noteSignIn();
  service.stored = [REFUSED, ...SIGNED_IN];
  management.uploadStoreCookies.mockImplementationOnce(async (_storeId, _envId, cookies) => {
    service.stored = cookies as typeof SIGNED_IN;
    throw OUTAGE;
  });
  await use(LATER, signIn);
  await vi.advanceTimersByTimeAsync(10_000);
  expect([service.stored, askForNewestSignIn.mock.calls]).toEqual([[REFUSED, ...LATER], []]);

  askForNewestSignIn.mockResolvedValueOnce("here");
  await use(RENEWED, () => {
    signIn();
    service.stored = [REFUSED, ...THEIRS];
  });
  expect(service.stored).toEqual([REFUSED, ...RENEWED]);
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
  const changes = { number: 1, was: [], is: marksOf(SIGNED_IN), signedInAt: 1, refused: [] };
  const unsent = { id: "../1", companyId: "c1", storeId: "s1", envId: "e1", storeName: "Acme", ...changes };
  await open().keep({ ...unsent, cookies: SIGNED_IN });
  const [name = ""] = readdirSync(folder);
  expect(readFileSync(join(folder, name), "utf8")).not.toMatch(/auth|ann|session/);
  writeFileSync(join(folder, `${name}.half.tmp`), "");

  await shell.set({ secureStorage: false });
  await secureStorage.isAvailable();
  const next = open();
  expect([await next.list(), readdirSync(folder)]).toEqual([[{ ...unsent, isSealed: true }], [name]]);
  const encrypt = vi.spyOn(secureStorage, "encrypt");
  await shell.set({ secureStorage: true });
  await next.keep({ ...unsent, id: "2", cookies: LATER });
  expect([encrypt.mock.calls, await next.list()]).toMatchObject([[], [unsent, { cookies: LATER }]]);

  await secureStorage.isAvailable();
  expect((await next.list())[0]).toEqual({ ...unsent, cookies: SIGNED_IN });
  await next.remove(unsent);
  expect((await open().list()).map(({ id, cookies }) => [id, cookies])).toEqual([["2", undefined]]);
});
