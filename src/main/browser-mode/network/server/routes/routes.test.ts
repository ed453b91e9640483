import { readFileSync } from "node:fs";
import { userInfo } from "node:os";
import { basename, dirname, join } from "node:path";
import { KORVANE_BROWSER_EXTENSION_ID, type LivePage, MAX_CLIPBOARD_FILE_BYTES } from "@korvane/protocol";
import { describe, expect, test, vi } from "vitest";
import { temporaryFolder } from "../../../../app/temporaryFolder.fixture.ts";
import { DONE, refused, startTestServer } from "../browserServer.fixture.ts";
import type { CredentialGrants } from "../Registrations.ts";

describe("secrets", () => {
  const UNAUTHORIZED = refused(403, "trusted runtime authorization required");
  const headers = {
    authorization: "Bearer token",
    "x-korvane-launch-id": "l1",
    "x-korvane-auth-generation": "2",
    "x-korvane-request-nonce": "n",
    "x-korvane-extension-id": KORVANE_BROWSER_EXTENSION_ID,
  };
  // Fresh mocks for each test. The fill succeeds and the summary is denied, so that both ways of
  // mapping a result to a status are covered.
  const playGrants = () => ({
    authorizeRuntimeRequest: vi.fn<CredentialGrants["authorizeRuntimeRequest"]>(() => ({ status: "authorized" })),
    isRuntimeRequestCurrent: vi.fn(() => true),
    requestFill: vi.fn<CredentialGrants["requestFill"]>(async () => ({ status: "filled" })),
    requestSummary: vi.fn<CredentialGrants["requestSummary"]>(async () => ({
      status: "denied",
      reason: "REPLAYED_REQUEST",
    })),
  });

  test("leave only with the consent of the grant service", async () => {
    const { server, ask, open } = await startTestServer();
    const config = { credentials: { password: "local" }, rulePack: null, loginUrl: null, platform: null };
    server.registerAutofillConfigProvider("s1", () => config);
    const askBoth = () =>
      Promise.all(["/autofill-config", "/totp-code"].map((path) => ask(`${path}?storeId=s1`, { headers })));
    // The configuration is already registered, but without a grant service nobody may have it.
    expect(await askBoth()).toEqual([UNAUTHORIZED, UNAUTHORIZED]);

    const grants = playGrants();
    server.register({ pluginAutofill: grants });
    expect(await askBoth()).toEqual([`200 ${JSON.stringify(config)}`, '200 {"code":"123456"}']);
    // The generation arrives as the number 2, not as text. The origin is undefined here, and
    // toEqual passes over undefined fields.
    expect(grants.authorizeRuntimeRequest.mock.lastCall).toEqual([
      {
        authorization: "Bearer token",
        companyId: "c1",
        storeId: "s1",
        launchId: "l1",
        authGeneration: 2,
        nonce: "n",
        extensionId: KORVANE_BROWSER_EXTENSION_ID,
      },
    ]);
    // Sends an empty generation and nothing else of the grant. The mock authorizes it all the
    // same, so the answer's headers can be checked as well.
    const withoutGeneration = await open("/autofill-config?storeId=s1", {
      headers: { "x-korvane-auth-generation": "" },
    });
    expect(withoutGeneration.headers["cache-control"]).toBe("no-store");
    // Number("") would be 0, which could pass for a real generation.
    expect(grants.authorizeRuntimeRequest.mock.lastCall?.[0].authGeneration).toBeNaN();

    // A denial by the service must look exactly like the missing service above.
    grants.authorizeRuntimeRequest.mockReturnValue({ status: "denied" });
    expect(await askBoth()).toEqual([UNAUTHORIZED, UNAUTHORIZED]);
  });

  test("a one-time code stays here when its grant ends while it is fetched", async () => {
    const { server, ask, management } = await startTestServer();
    const grants = playGrants();
    server.register({ pluginAutofill: grants });
    // The grant ends during the fetch: the first check has passed by then, and the second has to
    // hold the code back.
    vi.spyOn(management, "fetchTotpCode").mockImplementation(async () => {
      grants.isRuntimeRequestCurrent.mockReturnValue(false);
      return "123456";
    });
    expect(await ask("/totp-code?storeId=s1", { headers })).toBe(UNAUTHORIZED);
  });

  test("a request for a fill is read up to 16 KiB, and a denial is a 403", async () => {
    const { server, ask } = await startTestServer();
    const denied = (status: number, reason: string) => `${status} {"status":"denied","reason":"${reason}"}`;
    const fill = (body: string) => ask("/plugin-autofill/fill", { body, headers });
    // Asked before any service is registered, so even a good body is refused.
    expect(await fill("{}")).toBe(denied(403, "INSTANCE_UNAVAILABLE"));
    const grants = playGrants();
    server.register({ pluginAutofill: grants });
    // Spaces after "{}" keep it valid JSON, so size alone decides between the first two: 16,384
    // bytes are exactly the limit and 16,385 are one too many. The third is small but broken.
    expect([await fill("{}".padEnd(16_384)), await fill("{}".padEnd(16_385)), await fill("{")]).toEqual([
      '200 {"status":"filled"}',
      denied(413, "INVALID_REQUEST"),
      denied(400, "INVALID_REQUEST"),
    ]);
    // One call for three requests: the body that was too long and the one that didn't parse
    // stopped before the service.
    expect(grants.requestFill.mock.calls).toEqual([[{ authorization: "Bearer token", body: {} }]]);
    // The service's own reason reaches the caller unchanged, under a 403.
    expect(await ask("/plugin-autofill/summary", { body: {} })).toBe(denied(403, "REPLAYED_REQUEST"));
  });
});

test("a host outside a store's domains is the service's to judge, and refused for a minute when that fails", async () => {
  // The server reads this variable through the function below, so assigning to it moves the
  // server's clock.
  let now = 0;
  const { server, ask, services } = await startTestServer({ now: () => now });
  // Compares the whole answer, so an error status counts as not allowed too.
  const isAllowed = async (url: string, storeId = "s1") =>
    (await ask(`/navigation-policy?${new URLSearchParams({ storeId, url })}`, { from: storeId })) ===
    '200 {"allowed":true}';
  // The hosts that the service was asked about, in order. It shows which answers came from the
  // lists or from memory.
  const checked = () => services.calls({ path: "*/domain-check" }).map(({ body }) => Object(body).hostname);
  // One policy is a Set and the other an array, as the route reads both through Array.from.
  server.registerNavigationPolicy("s1", new Set(["shop.example"]));
  server.registerNavigationPolicy("s2", ["allow.all.domain"]);
  // Upper case, a deeper subdomain, and an address that isn't a web address, each allowed without
  // the service.
  for (const url of ["https://SHOP.example", "http://a.b.shop.example", "about:blank"])
    expect(await isAllowed(url)).toBe(true);
  // "s2" lists the entry that allows every domain, and "s3" has no policy at all.
  for (const storeId of ["s2", "s3"]) expect(await isAllowed("https://blocked.example", storeId)).toBe(true);
  // Text that isn't an address is refused without asking, and the empty list shows that nothing
  // before it asked either.
  expect([await isAllowed("no address"), checked()]).toEqual([false, []]);
  // What stands before the "@" is a user name. The host is "blocked.example", which isn't on the
  // list and goes to the service.
  expect(await isAllowed("https://shop.example@blocked.example")).toBe(false);

  // Fails the next check once; the ones after it get a real verdict.
  services.addFault({ path: "*/domain-check", status: 500, times: 1 });
  const verdicts = [];
  // The loop assigns the outer clock. The failure at 0 still answers at 59,999. At 60,000 the host
  // is checked again and allowed until 1,860,000, so 1,800,000 is answered from memory and 31
  // minutes, which is 1,860,000, needs a new check.
  for (now of [0, 59_999, 60_000, 30 * 60_000, 31 * 60_000]) verdicts.push(await isAllowed("https://myshop.example"));
  expect(verdicts).toEqual([false, false, true, true, true]);
  // Five questions about "myshop.example" made three checks, at 0, 60,000 and 1,860,000. That
  // there were any also shows that it isn't taken for a subdomain of "shop.example".
  expect(checked()).toEqual(["blocked.example", ...Array(3).fill("myshop.example")]);
});

test("a page list that comes after its 504 is dropped, and a page that is gone isn't found", async () => {
  const { server, ask, logged } = await startTestServer({ pagesRequestTimeoutMs: 20 });
  // Filled in by the promise below, so that the test can fail the list after the timeout has been
  // answered.
  let failLate = (_error: Error) => {};
  const late = new Promise<LivePage[]>((_resolve, reject) => {
    failLate = reject;
  });
  server.register({ pages: () => late });
  expect(await ask("/pages?storeId=s1")).toBe(refused(504, "pages request timed out"));
  // The request is over by now. This rejection must neither be logged nor surface as an unhandled
  // one.
  failLate(new Error("late"));
  // The route recognizes the missing page by the code on the error, as the message is empty.
  server.register({ pageContent: () => Promise.reject(Object.assign(new Error(), { code: "PAGE_NOT_FOUND" })) });
  expect(await ask("/pages/content?storeId=s1&pageId=p")).toBe(refused(404, "page not found"));
  // The refusal names both parameters, though just one is missing.
  expect(await ask("/pages/content?storeId=s1")).toBe(refused(400, "storeId and pageId required"));
  // Neither the timeout, the late error nor the missing page counts as a failure worth logging.
  expect(logged("failed")).toEqual([]);
});

test("each report and passkey request reaches its handler, and none with a wrong field", async () => {
  const { server, ask, logged } = await startTestServer();
  const page = { storeId: "s1", pageId: "p" };
  const tab = { tabId: 1, index: 0, title: "", url: "", favicon: null, active: true, pageId: "p" };
  const message = {
    sessionId: "c",
    hasAttachment: false,
    hasReference: false,
    referenceTypes: [],
    inputLength: 0,
    pageRefCount: 0,
  };
  const download = { storeId: "s1", id: 1, url: "https://a.example/r.csv?sign=x", filename: "", state: "complete" };
  // Each row holds a path, the name of its handler, a correct body, and the fields that spoil that
  // body when laid over it. The order matters, since a later step takes a body by its index.
  const kinds = [
    ["/pages/active", "activePage", page, { pageId: "" }],
    ["/tabs/snapshot", "nativeTabsSnapshot", { storeId: "s1", tabs: [tab] }, { tabs: [{ ...tab, favicon: 1 }] }],
    ["/usage-summary", "usageSummary", { ...page, activeMs: 1, startedAt: "a", endedAt: "b" }, { activeMs: 0 }],
    ["/download-event", "downloadEvent", download, { state: "completed" }],
    ["/message-sent", "messageSent", message, { inputLength: -1 }],
    ["/tabs-shared", "tabsShared", { pageRefCount: 2, other: 1 }, { pageRefCount: "2" }],
    ["/ask-korvane-submitted", "askKorvaneSubmitted", { inputLength: 0 }, { inputLength: null }],
    [
      "/translation-started",
      "translationStarted",
      { sourceLang: "de", targetLang: "en", inputLength: 1 },
      { targetLang: "" },
    ],
    ["/passkeys/prepare", "passkeyAuthenticatorPreparation", page, { userName: "" }],
    [
      "/passkeys/persist",
      "passkeyPersistence",
      { ...page, rpId: "r", credentialId: "c", loginAccount: "a" },
      { rpId: 1 },
    ],
    [
      "/passkeys/login-candidates",
      "passkeyLoginCandidates",
      { ...page, rpId: "r", allowedCredentialIds: [] },
      { allowedCredentialIds: [""] },
    ],
  ] as const;
  for (const [path, name, body, fault] of kinds) {
    // The body is correct, so the refusal can come from nothing but the missing handler.
    expect(await ask(path, { body })).toMatch(/^503 .* handler not ready/);
    // The login candidates route answers with what its handler returns, so this value makes its
    // answer equal to DONE like the others.
    const handler = vi.fn().mockResolvedValue({ ok: true });
    server.register({ [name]: handler });
    expect(await ask(path, { body: { ...body, ...fault } })).toMatch(/^400 .* required/);
    expect(await ask(path, { body })).toBe(path === "/passkeys/persist" ? '201 {"ok":true}' : DONE);
    // One call, with the correct body: the spoiled one stopped at the check. Fields that the
    // record doesn't name, such as "other" in the shared tabs, are passed on.
    expect(handler.mock.calls).toEqual([[body]]);
  }
  // The handler got the address with its query, but the log has it without.
  expect(logged("accepted extension event")[0]?.[2]).toMatchObject({ url: "https://a.example/r.csv" });

  const fail = () => Promise.reject(new Error("No such page"));
  // Replaces two handlers that worked in the loop and adds a closing handler that fails, to see
  // what each failure becomes.
  server.register({ passkeyAuthenticatorPreparation: fail, passkeyPersistence: fail, closeStore: fail });
  // Index 9 is the row of "/passkeys/persist". The channel console has no handler registered and
  // is answered with DONE nevertheless.
  expect([
    await ask("/passkeys/prepare", { body: page }),
    await ask("/passkeys/persist", { body: kinds[9][2] }),
    await ask("/passkeys/debug-log", { body: { ...page, message: "[auth] signed in", details: {} } }),
    await ask("/extension-diagnostics", { body: "{" }),
    await ask("/telemetry/channel-console-entered", { body: { storeId: "s1", url: "u" } }),
    await ask("/close-store", { body: page }),
  ]).toEqual([
    refused(409, "No such page"),
    refused(502, "passkey persistence failed"),
    refused(400, "invalid Passkey debug log payload"),
    refused(400, "storeId and downloadsApiAvailable required"),
    DONE,
    DONE,
  ]);
  // The store's closing was answered with DONE although its handler fails, so the log line may
  // come after the answer and has to be waited for.
  await expect.poll(() => logged("close handler failed")).toHaveLength(1);
});

describe("the desktop", () => {
  // The clock stands still at 7, so both files ask for the same name at the same millisecond.
  test("pasted files stay in their folder, and two of one name and millisecond stay two", async () => {
    const { ask, shell } = await startTestServer({ now: () => 7 });
    const temp = temporaryFolder();
    vi.spyOn(shell.app, "path").mockReturnValue(temp);
    const save = (name: string, body: unknown, headers = {}) =>
      ask(`/save-clipboard-file?${new URLSearchParams({ name })}`, { body, headers });
    const saved = await Promise.all(["one", "two"].map((body) => save("../../a?.txt", body)));
    // Cuts off "200 ", the status and its space, to leave the JSON.
    const paths: string[] = saved.map((answer) => JSON.parse(answer.slice(4)).path);
    expect(paths.map((path) => readFileSync(path, "utf8"))).toEqual(["one", "two"]);
    // The second file moves on to 8 instead of overwriting the first. Sorted, because either of
    // the two may get the 7.
    expect(paths.map((path) => basename(path)).sort()).toEqual(["clip-7-a_.txt", "clip-8-a_.txt"]);
    expect(dirname(String(paths[0]))).toBe(join(temp, `korvane-${userInfo().uid}`, "korvane-browser-attachments"));

    const tooLarge = refused(413, "clipboard file exceeds size limit");
    // The body is empty and just the declared length is too large, so this is refused before
    // reading.
    expect(await save("a", "", { "content-length": String(MAX_CLIPBOARD_FILE_BYTES + 1) })).toBe(tooLarge);
    // A chunked body declares no length, so the limit has to be noticed while reading.
    expect(await save("a", Buffer.alloc(MAX_CLIPBOARD_FILE_BYTES + 1), { "transfer-encoding": "chunked" })).toBe(
      tooLarge,
    );
    // The last part of "a/.." is "..", which names a folder.
    expect(await save("a/..", "")).toBe(refused(400, "file name required"));
  });

  test("on Windows the windows are on top only while something opens, also when that fails", async () => {
    const { server, ask, shell } = await startTestServer({}, { platform: "win32" });
    await shell.app.whenReady();
    // Created hidden, so that its being visible at the end shows that the routes brought it up.
    const window = shell.windows.create({ page: "index.html", bridge: "none", width: 9, height: 9, show: false });
    const onTop = vi.spyOn(window, "setAlwaysOnTop");
    // The browser can't take the focus back, and the picker must answer all the same.
    const focusBrowser = vi.fn().mockRejectedValue(new Error("gone"));
    server.register({ focusRuntime: focusBrowser, openFilePreview: async () => false });
    // An empty choice stands for a cancelled dialog.
    await shell.test.answer("open", []);
    expect([
      await ask("/pick-directory?storeId=s1"),
      await ask("/open-path", { body: { path: "a.csv" } }),
      await ask("/open-path", { body: { path: "/a.csv" } }),
    ]).toEqual([
      '200 {"path":null}',
      refused(400, "absolute path required"),
      refused(503, "desktop preview unavailable"),
    ]);
    // The focus was asked for once, for the store of the picker; opening a path doesn't ask for
    // it.
    expect([window.isVisible(), focusBrowser.mock.calls]).toEqual([true, [["s1"]]]);
    // Two pairs for three requests. The relative path is refused before any window is touched, and
    // the preview that reports false still lowers the windows again.
    expect(onTop.mock.calls.flat()).toEqual([true, false, true, false]);
  });
});

describe("the security check", () => {
  test("opens without a key, and gets its store's context by the cookie that its page set", async () => {
    const { server, open, ask } = await startTestServer();
    const context = { env: { id: "e1", maskedAccount: "" }, openAccount: { hasCredential: false } };
    // The space in the id checks that it survives both the query, where it is written "+", and the
    // cookie.
    server.registerRuntimePageContext("s 1", context);
    // The page opens for a caller that isn't the store, by the name of the shell host.
    const page = await open("/security-check?storeId=s+1", {
      from: "stranger",
      headers: { host: "shell.localhost" },
    });
    const askWith = (cookie: string) => ask("/api/browser-runtime/context", { from: "s 1", headers: { cookie } });
    // The store's cookie is found behind another one.
    expect(await askWith(`a=b; ${page.headers["set-cookie"]}`)).toBe(`200 ${JSON.stringify(context)}`);
    // A lone "%" can't be decoded. The answer is then an empty 204, not an error.
    expect(await askWith("__kv_runtime_store_id=%")).toBe("204");
  });

  test("is forwarded as the member, with the environment, and nothing else is", async () => {
    const { server, ask, services } = await startTestServer();
    const start = () => ask("/v1/browser-envs/s1/self-check/start", { body: "", headers: { cookie: "a=b" } });
    // Counted first, because starting the server may already have called the services.
    const before = services.calls().length;
    // Several spellings of steps up the path: plain, percent-encoded, with backslashes, with
    // encoded slashes, with semicolons, and a "%" that can't be decoded. Each must end in a 404
    // here and not as another path at the service.
    for (const rest of ["../../..", "%2e%2E/.%2e/%2e.", "..\\..\\..", "..%2f..%2f..", "..;/..;/..;", "%"]) {
      expect(await ask(`/v1/browser-envs/s1/self-check/${rest}/browser-management/shops`)).toBe("404 Not found");
    }
    expect(await ask("/v1/browser-management/shops")).toBe("404 Not found");
    // The refusals above were decided on this side, without a call to the services.
    expect(services.calls()).toHaveLength(before);

    // Without an environment registered for the store there is nothing to start the check for.
    expect(await start()).toMatch(/^4/);
    server.registerEnvId("s1", "e1");
    expect(await start()).toMatch(/^200 .*"status":"passed"/);
    const forwarded = services.calls({ path: "*/self-check/start" }).at(-1);
    // The request had an empty body, so account, company and environment were all filled in by the
    // server.
    expect(forwarded).toMatchObject({ account: "a1", company: "c1", body: { envId: "e1" } });
    // The caller's cookies are for this server and aren't passed on.
    expect(forwarded?.headers.cookie).toBeUndefined();
    // The connection breaks before an answer, which the caller sees as a 503 with a code of its
    // own.
    services.addFault({ path: "*/self-check/start", drop: "before" });
    expect(await start()).toBe('503 {"error":{"code":"SELF_CHECK_UNAVAILABLE"}}');
  });
});
