import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createTestShell } from "@korvane/shell/testing";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../../../app/temporaryFolder.fixture.ts";
import { BrowserManagementError } from "../../../network/management/managementErrors.ts";
import type { BrowserServerHandlers } from "../../../network/server/Registrations.ts";
import { registerBrowserServerHandlers } from "../../registerBrowserServerHandlers.ts";
import { idle, playStores, REFUSED_COOKIE, S1 } from "../playedStores.fixture.ts";
import { createCookieFolder } from "./createCookieFolder.ts";

const cookie = (name: string, value: string) => ({ name, value, domain: ".shop.test", path: "/" });
const SIGNED_IN = [cookie("auth", "ann"), cookie("session-id", "ann's")];
const LATER = [cookie("auth", "ann, later"), cookie("session-id", "ann's")];
const THEIRS = [cookie("auth", "cat"), cookie("session-id", "cat's"), cookie("device", "cat's")];
const VISITOR = [cookie("session-id", "visitor")];
const OUTAGE = new Error("503");
const LOGIN_PAGE = { urlPatterns: ["https://shop.test/login"], steps: [] };
const RULES = { version: "1", updatedAt: "", platforms: [{ platformKey: "shop", loginPage: LOGIN_PAGE }] };

type Cookies = typeof SIGNED_IN;

/** The service keeps what it is given, unless it is down. */
function playService({ knowsLogin = false } = {}) {
  const played = playStores();
  const { manager, management, kernel, signIn } = played;
  const service = { stored: SIGNED_IN, saves: 0, isDown: false };
  const save = (cookies: Cookies) => Object.assign(service, { stored: cookies, saves: service.saves + 1 });
  if (knowsLogin) signIn.loadRulePack.mockResolvedValue(RULES);
  management.fetchStoreCookies.mockImplementation(async () => {
    if (service.isDown) throw OUTAGE;
    return { cookies: service.stored, updatedAt: `save ${service.saves}` };
  });
  management.uploadStoreCookies.mockImplementation(async (_storeId, _envId, cookies) => {
    if (service.isDown) throw OUTAGE;
    save(cookies as Cookies);
  });
  /** Opens the store, also without cookies, and closes it with these in its browser. */
  async function use(cookies: Cookies, meanwhile?: () => unknown): Promise<void> {
    kernel.cookies = cookies;
    const launch = manager.openRuntime(S1);
    await idle();
    manager.stores.loaded?.cookieDecisions.resolve("s1", "continue");
    await launch;
    await meanwhile?.();
    await manager.closeRuntime(S1);
    await idle();
  }
  const noteSignIn = () => manager.stores.loaded?.get("s1")?.cookies?.noteSignIn();
  return { ...played, service, save, use, noteSignIn };
}

test("cookies and sessions that couldn't be given back follow later, and until then the next launch gets the cookies", async () => {
  const { service, use, kernel, manager, management, signedIn, unsettled } = playService();
  management.uploadStoreCookies.mockRejectedValueOnce(OUTAGE);
  management.releaseRuntimeSession.mockRejectedValueOnce(OUTAGE);
  await use(LATER);
  expect([service.stored, unsettled()]).toEqual([SIGNED_IN, ["session r1 of c1", "timer"]]);
  await vi.advanceTimersByTimeAsync(30_000);
  expect([service.stored, unsettled()]).toEqual([LATER, []]);

  management.uploadStoreCookies.mockRejectedValueOnce(OUTAGE).mockRejectedValueOnce(OUTAGE);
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
  await vi.advanceTimersByTimeAsync(30_000);
  expect([service.stored, unsettled()]).toEqual([SIGNED_IN, []]);

  management.uploadStoreCookies.mockRejectedValueOnce(OUTAGE);
  await use(LATER);
  await manager.profiles.clearProfile("s1");
  await vi.advanceTimersByTimeAsync(30_000);
  expect([service.stored, unsettled()]).toEqual([SIGNED_IN, []]);
});

const [KNOWN, UNKNOWN] = [true, false];

/** What the browser has at its end, and what somebody else has saved meanwhile. */
test.each<[string, boolean, { has: Cookies; theirs?: Cookies; signsIn?: boolean }, Cookies]>([
  ["was renewed, and nobody else has saved", KNOWN, { has: LATER }, LATER],
  ["was renewed beside another", KNOWN, { has: LATER, theirs: THEIRS }, THEIRS],
  ["was made beside another", KNOWN, { has: LATER, theirs: THEIRS, signsIn: true }, LATER],
  ["may have been made with a phone", UNKNOWN, { has: LATER, theirs: THEIRS }, LATER],
  ["hasn't been touched", UNKNOWN, { has: SIGNED_IN, theirs: THEIRS }, THEIRS],
])("a sign-in that %s (login page known: %s)", async (_what, knowsLogin, { has, theirs, signsIn }, expected) => {
  const { service, save, use, noteSignIn, unsettled } = playService({ knowsLogin });
  await use(has, () => {
    if (signsIn) noteSignIn();
    if (theirs) save(theirs);
  });
  expect([service.stored, unsettled()]).toEqual([expected, []]);
});

/** What the tabs 1 and 2 show, and in which page somebody clicks, types or stays. */
test.each<[string, string[], Cookies]>([
  ["who signs in without a password", ["1 shows login", "1 uses login", "1 shows orders"], LATER],
  ["who is sent on from the login page", ["1 shows login", "1 shows orders", "1 uses orders"], THEIRS],
  ["who doesn't get beyond the login page", ["1 uses login", "2 shows orders", "2 uses orders"], THEIRS],
])("%s (%j) leaves the right sign-in", async (_who, steps, expected) => {
  const { service, save, use, manager } = playService({ knowsLogin: true });
  const handlers: Partial<BrowserServerHandlers> = {};
  const server = { register: (added: typeof handlers) => Object.assign(handlers, added) } as never;
  registerBrowserServerHandlers(server, manager, {} as never);
  await use(LATER, async () => {
    for (const step of steps) {
      const [tab, kind, path] = step.split(" ");
      const page = { tabId: Number(tab), url: `https://shop.test/${path}` };
      const shown = { ...page, index: 0, title: "", favicon: null, active: false, pageId: "1" };
      if (kind === "shows") handlers.nativeTabsSnapshot?.({ storeId: "s1", tabs: [shown] });
      else handlers.pageUsed?.({ storeId: "s1", isPassword: false, ...page });
    }
    save(THEIRS);
  });
  expect(service.stored).toEqual(expected);
});

test.each([
  ["a look", VISITOR, false, SIGNED_IN],
  ["a sign-in", LATER, true, LATER],
])("%s without the saved cookies, during an outage", async (_what, has, signsIn, expected) => {
  const { service, use, noteSignIn, unsettled } = playService();
  service.isDown = true;
  await use(has, () => signsIn && noteSignIn());
  service.isDown = false;
  await vi.advanceTimersByTimeAsync(30_000);
  expect([service.stored, unsettled()]).toEqual([expected, []]);
});

/** As after a start at which the keyring stays closed. */
async function closeKeyring({ unsentCookies }: ReturnType<typeof playService>, sealedCookies?: string) {
  const [unsent] = await unsentCookies.list();
  if (!unsent) throw new Error("Nothing is kept");
  const { cookies } = unsent;
  Object.assign(unsent, { cookies: undefined, sealedCookies });
  return () => void Object.assign(unsent, { cookies, sealedCookies: undefined });
}

test("without a keyring, an earlier run's cookies come from the browser's own profile", async () => {
  const played = playService();
  const { service, use, kernel, management } = played;
  management.uploadStoreCookies.mockRejectedValueOnce(OUTAGE);
  await use([...LATER, cookie("tab", "ends with its browser")]);
  await closeKeyring(played);
  await vi.advanceTimersByTimeAsync(600_000);
  expect(service.stored).toEqual(SIGNED_IN);
  kernel.profile = LATER;
  await use(LATER);
  expect([kernel.taken, service.stored]).toEqual([LATER, LATER]);
});

test.each([
  ["a look", VISITOR, false, LATER],
  ["another sign-in", THEIRS, true, THEIRS],
])("a sign-in that waits for the keyring, after %s", async (_what, has, signsIn, expected) => {
  const played = playService();
  const { service, use, management, noteSignIn, unsettled } = played;
  management.uploadStoreCookies.mockRejectedValueOnce(OUTAGE);
  await use(LATER);
  const openKeyring = await closeKeyring(played, "sealed");
  await use(has, () => signsIn && noteSignIn());
  openKeyring();
  await vi.advanceTimersByTimeAsync(30_000);
  expect([service.stored, unsettled()]).toEqual([expected, []]);
});

test("where the service has no cookies yet, it gets those of a signed-in profile", async () => {
  const { use, kernel, management, uploads } = playService();
  management.fetchStoreCookies.mockResolvedValue(null);
  kernel.profile = SIGNED_IN;
  await use(SIGNED_IN);
  expect(uploads()).toEqual([SIGNED_IN]);
});

test("a sign-in outlives a cookie that the browser refuses", async () => {
  const { service, use, kernel } = playService({ knowsLogin: true });
  service.stored = [cookie(REFUSED_COOKIE, "1"), ...SIGNED_IN];
  await use(LATER);
  expect([kernel.taken, service.stored]).toEqual([SIGNED_IN, LATER]);
});

test("cookies of a store that is gone, or no longer theirs, aren't tried again", async () => {
  const { use, management, unsettled } = playService({ knowsLogin: true });
  const refuse = (status: number) => new BrowserManagementError("ENV_CONFIG_FETCH_FAILED", "no", { status });
  management.uploadStoreCookies.mockRejectedValue(refuse(404));
  await use(LATER);
  expect(unsettled()).toEqual([]);
  await use(LATER, () => management.fetchStoreCookies.mockRejectedValue(refuse(403)));
  expect(unsettled()).toEqual([]);
});

test("what is kept outlives the process, unreadable to others, and a closed keyring isn't asked twice", async () => {
  const folder = join(temporaryFolder(), "cookies");
  const { secureStorage, test: shell } = createTestShell();
  const open = () => createCookieFolder(folder, { secureStorage, logBrowserMode: vi.fn() });
  const unsentOf = (storeId: string) => {
    return { owner: { companyId: "c1", storeId, envId: "e1" }, basedOn: null, givesWay: true };
  };
  const unsent = unsentOf("../1");
  await open().keep({ ...unsent, cookies: SIGNED_IN });
  const [name = ""] = readdirSync(folder);
  expect(readFileSync(join(folder, name), "utf8")).not.toMatch(/auth|ann|session/);
  writeFileSync(join(folder, `${name}.half.tmp`), "");

  await shell.set({ secureStorage: false });
  await secureStorage.isAvailable();
  const next = open();
  const sealed = { ...unsent, sealedCookies: expect.any(String) };
  expect([await next.list(), readdirSync(folder)]).toEqual([[sealed], [name]]);
  const encrypt = vi.spyOn(secureStorage, "encrypt");
  await shell.set({ secureStorage: true });
  await next.keep({ ...unsentOf("2"), cookies: LATER });
  expect([encrypt.mock.calls, await next.list()]).toMatchObject([[], [sealed, { cookies: LATER }]]);

  await secureStorage.isAvailable();
  const [opened] = await next.list();
  expect(opened).toEqual({ ...unsent, cookies: SIGNED_IN });
  if (opened) await next.remove(opened);
  expect(await open().list()).toEqual([unsentOf("2")]);
});
