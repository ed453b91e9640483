import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createTestShell } from "@korvane/shell/testing";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../../../app/temporaryFolder.fixture.ts";
import { BrowserManagementError } from "../../../network/management/managementErrors.ts";
import { noteLoginPage } from "../../sign-in/login/noteLoginPage.ts";
import { idle, playStores, REFUSED_COOKIE, S1 } from "../playedStores.fixture.ts";
import { createCookieFolder } from "./createCookieFolder.ts";

const cookie = (name: string, value: string) => ({ name, value, domain: ".shop.test", path: "/" });
const SIGNED_IN = [cookie("auth", "ann"), cookie("session-id", "ann's")];
const LATER = [cookie("auth", "ann, later"), cookie("session-id", "ann's")];
const THEIRS = [cookie("auth", "cat"), cookie("session-id", "cat's"), cookie("device", "cat's")];
const VISITOR = [cookie("session-id", "visitor")];
const OUTAGE = new Error("503");
const SHOP = {
  platformKey: "shop",
  loginPage: { urlPatterns: ["https://shop.test/login"], steps: [] },
  twoFaField: { urlPatterns: ["https://shop.test/code"], selector: "#code" },
};
const RULES = { version: "1", updatedAt: "", platforms: [SHOP] };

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
  /** Each in a tab: "1 login". */
  async function show(...pages: string[]): Promise<void> {
    const store = manager.stores.loaded?.get("s1");
    if (!store) throw new Error("The store isn't open");
    for (const page of pages) {
      const [pageId = "", path] = page.split(" ");
      await noteLoginPage(store, { pageId, url: `https://shop.test/${path}` }, async () => path === "password");
    }
  }
  const signInThere = () => show("1 login", "1 orders");
  return { ...played, service, save, use, show, signInThere };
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
  const { service, save, use, signInThere, unsettled } = playService({ knowsLogin });
  await use(has, async () => {
    if (signsIn) await signInThere();
    if (theirs) save(theirs);
  });
  expect([service.stored, unsettled()]).toEqual([expected, []]);
});

/** Somebody else has signed in and closed meanwhile. */
test.each<[string, string[], Cookies]>([
  ["was let through", ["1 login", "1 code", "1 orders"], LATER],
  ["is asked for a code", ["1 login", "1 code"], THEIRS],
  ["is asked for a new password", ["1 login", "1 password"], THEIRS],
  ["is asked for one after typing the e-mail", ["1 login", "1 e-mail", "1 password"], THEIRS],
  ["was let through by a page that the rules don't know", ["1 password", "1 orders"], LATER],
  ["has a page open where passwords are changed", ["1 login", "1 orders", "2 password"], LATER],
  ["was signed out since", ["1 login", "1 orders", "1 login"], THEIRS],
  ["has had a login page open in another tab all along", ["2 login", "1 login", "1 orders", "2 login"], LATER],
])("who %s (%j) leaves the right sign-in", async (_what, pages, expected) => {
  const { service, save, use, show } = playService({ knowsLogin: true });
  await use(LATER, async () => {
    await show(...pages);
    save(THEIRS);
  });
  expect(service.stored).toEqual(expected);
});

test.each([
  ["a look", UNKNOWN, VISITOR, SIGNED_IN],
  ["a sign-in", KNOWN, LATER, LATER],
])(
  "%s without the saved cookies, during an outage (login page known: %s)",
  async (_what, knowsLogin, has, expected) => {
    const { service, use, signInThere, unsettled } = playService({ knowsLogin });
    service.isDown = true;
    await use(has, signInThere);
    service.isDown = false;
    await vi.advanceTimersByTimeAsync(30_000);
    expect([service.stored, unsettled()]).toEqual([expected, []]);
  },
);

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
  const played = playService({ knowsLogin: true });
  const { service, use, management, signInThere, unsettled } = played;
  management.uploadStoreCookies.mockRejectedValueOnce(OUTAGE);
  await use(LATER);
  const openKeyring = await closeKeyring(played, "sealed");
  await use(has, () => signsIn && signInThere());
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
