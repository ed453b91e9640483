import type { ManagedPasskey } from "@korvane/protocol";
import { expect, test, vi } from "vitest";
import type { ManagedCredential } from "../../devtools/pages/handling/virtualAuthenticator.ts";
import { ManagedPasskeys } from "./ManagedPasskeys.ts";
import type { PasskeyBrowser, PasskeyStore } from "./PasskeyParts.ts";

const PAGE = { storeId: "s1", pageId: "p1" };
const passkey = (credentialId: string, rpId = "amazon.com", storeId = "s1") =>
  ({ credentialId, rpId, storeId, privateKey: `key of ${credentialId}` }) as ManagedPasskey;

function playedPage(url = "https://sellercentral.amazon.com/") {
  /** What each open authenticator holds. */
  const open = new Set<ManagedCredential[]>();
  const connect = (): PasskeyBrowser => ({
    listPages: async () => [{ pageId: "p1", url, index: 0, title: "", active: true }],
    async attachManagedVirtualAuthenticator() {
      if (open.size > 0) throw new Error("The page has an authenticator");
      const held: ManagedCredential[] = [];
      open.add(held);
      return {
        authenticatorId: "a",
        addCredential: async (credential) => void held.push(credential),
        getCredentials: async () => held.map((credential) => ({ ...credential })),
        onCredentialAsserted: () => () => {},
        waitForPageReady: async () => {},
        waitForAssertionAvailability: async () => {},
        close: async () => void open.delete(held),
      };
    },
  });
  const stored = [passkey("a+b="), passkey("second"), passkey("de", "amazon.de"), passkey("s2", "amazon.com", "s2")];
  const store = {
    storeId: "s1",
    session: { passkeys: stored },
    info: { credentials: { username: "ann@example.com" } },
  };
  const played = { browser: connect(), isSignedIn: true };
  const management = { createManagedPasskey: vi.fn(), syncPasskeyValiditySnapshot: vi.fn() };
  const passkeys = new ManagedPasskeys({
    getBrowser: async () => played.browser,
    getStore: () => (played.isSignedIn ? (store as PasskeyStore) : undefined),
    loadManagement: async () => management,
    logBrowserMode: () => {},
  });
  const heldIds = () => [...open].map((held) => held.map(({ credentialId }) => credentialId));
  function relaunch() {
    open.clear();
    played.browser = connect();
  }
  return { passkeys, played, store, management, heldIds, relaunch };
}

test("a page gets its own store's passkeys for its own domain, and gets them again in the next browser", async () => {
  const { passkeys, heldIds, relaunch } = playedPage();
  await passkeys.authenticators.ensure(PAGE);
  expect(heldIds()).toEqual([["a+b=", "second"]]);
  relaunch();
  await passkeys.authenticators.ensure(PAGE);
  expect(heldIds()).toEqual([["a+b=", "second"]]);
});

test("requests that overlap leave one authenticator, with the selected passkey alone", async () => {
  const { passkeys, heldIds } = playedPage();
  const report = () => passkeys.authenticators.ensure(PAGE);
  await Promise.all([report(), report(), passkeys.prepare({ ...PAGE, selectedCredentialId: "a-b" })]);
  await report();
  expect(heldIds()).toEqual([["a+b="]]);
});

test.each([
  ["another site", "https://notamazon.com/", {}, "only available on Amazon pages"],
  ["a page that is gone", undefined, { pageId: "p2" }, "CDP page p2 is unavailable"],
  ["another store's passkey", undefined, { selectedCredentialId: "s2" }, "Selected managed passkey is unavailable"],
  ["another account", undefined, { userName: "bob@example.com" }, "bob@example.com 与浏览器设置的账号邮箱不一致"],
])("%s is refused, and leaves no authenticator", async (_, url, request, message) => {
  const { passkeys, heldIds } = playedPage(url);
  await expect(passkeys.prepare({ ...PAGE, ...request })).rejects.toThrow(message);
  expect(heldIds()).toEqual([]);
});

test("candidates are those that the page allows; a passkey is kept once; after a logout there are none", async () => {
  const { passkeys, played, store, management, heldIds } = playedPage();
  const login = { ...PAGE, rpId: "Amazon.com", allowedCredentialIds: ["a-b", "de", "s2"] };
  expect(await passkeys.resolveForLogin(login)).toEqual({ credentialIds: ["a-b"] });
  const toAnotherAccount = { ...login, allowedCredentialIds: ["another's"] };
  expect(await passkeys.resolveForLogin(toAnotherAccount)).toEqual({ credentialIds: [] });
  expect(management.syncPasskeyValiditySnapshot.mock.calls.map(([snapshot]) => snapshot.validCredentialIds)).toEqual([
    login.allowedCredentialIds,
  ]);

  await passkeys.prepare({ ...PAGE, userName: " Ann@Example.com " });
  const created = { ...PAGE, rpId: "amazon.com", credentialId: "a-b", loginAccount: "ann@example.com" };
  await passkeys.persist(created);
  expect(store.session.passkeys.map(({ credentialId }) => credentialId)).toEqual(["second", "de", "s2", "a-b"]);

  played.isSignedIn = false;
  await expect(passkeys.resolveForLogin(login)).rejects.toThrow("active store runtime");
  await expect(passkeys.persist(created)).rejects.toThrow("active store runtime");
  await passkeys.prepare(PAGE);
  expect(heldIds()).toEqual([[]]);
  expect(management.createManagedPasskey).toHaveBeenCalledTimes(1);
});
