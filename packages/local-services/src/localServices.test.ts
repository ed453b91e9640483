/*
 * Starts the services afresh before every test, steers them directly through the shared `services`
 * handle and checks over HTTP what their clients would see. Requests mostly go through `call`,
 * where the Host header names the service meant, since all of them share one port. Time comes from
 * a clock that the tests set or advance, so expiry needs no waiting. Tests that restart the
 * services must put the new handle into `services`, because the helpers and the clean-up read it
 * at the moment they run.
 */
import { createHash } from "node:crypto";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { type IncomingMessage, request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { gzipSync } from "node:zlib";
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { type LocalServices, startLocalServices } from "./index.ts";
import { whenUnused } from "./whenUnused.ts";

/**
 * Two tests replace this with a restarted instance, so helpers must read it when called and not
 * keep its URL or port.
 */
let services: LocalServices;
beforeEach(async () => {
  const boardTemplatesDir = join(import.meta.dirname, "../../agent-core/catalog/board-templates");
  services = await startLocalServices({ now: "2025-06-02T08:00:00Z", boardTemplatesDir });
});
// Closes whatever instance the variable holds by then, so a test that replaces it has to close the
// earlier one itself.
afterEach(() => services.close());

/**
 * A string or Buffer body goes out as it is, anything else as JSON. That lets a test send zipped
 * or form data through the same helper.
 */
interface Sent {
  body?: unknown;
  token?: string;
  host?: string;
  headers?: Record<string, string>;
}

/** Through node:http, because Node resolves no `*.localhost` and its fetch sets no Host. */
async function call(route: string, { body, token, host = "127.0.0.1", headers }: Sent = {}) {
  // The route is split at its spaces, so a path has to encode its own or lose what follows.
  const [method, path] = route.split(" ");
  // The caller's headers are spread last and so win over the defaults: one case below empties
  // `x-app-code` that way. Without a token no Authorization header is sent at all.
  const allHeaders = {
    host: `${host}:${services.state().port}`,
    "x-app-code": "quorell",
    ...(token && { authorization: `Bearer ${token}` }),
    ...headers,
  };
  // `agent: false` gives the request a connection of its own, so a fault that breaks one
  // connection can't touch the next call. With no body, `JSON.stringify` yields undefined and
  // `end` sends nothing.
  const response = await new Promise<IncomingMessage>((resolve, reject) => {
    request(services.url + path, { method, headers: allHeaders, agent: false }, resolve)
      .on("error", reject)
      .end(typeof body === "string" || body instanceof Buffer ? body : JSON.stringify(body));
  });
  // An answer cut off midway rejects here, and one that claims to be JSON but isn't rejects in
  // `JSON.parse` below. The tests of faults rely on both.
  const content = await text(response);
  const isJson = response.headers["content-type"]?.includes("json");
  return { status: response.statusCode, headers: response.headers, body: isJson ? JSON.parse(content) : content };
}

/**
 * Takes unknown so that a test can leave the ID out: undefined disappears from the JSON and the
 * service receives an empty object.
 */
const exchange = (sessionId: unknown) => call("POST /identity/v1/auth/exchange", { body: { sessionId } });
const refresh = (refreshToken: string) => call("POST /identity/v1/auth/refresh", { body: { refreshToken } });
/**
 * The company travels in a header beside the token, so one token can be tried against several
 * companies.
 */
const me = (token: string, company = "c1") =>
  call("GET /identity/v1/auth/me", { token, headers: { "x-korvane-company-id": company } });
/**
 * For `toMatchObject`, which ignores the other fields, so the wording of a refusal may change
 * without breaking a test.
 */
const refusal = (status: number, error: string) => ({ status, body: { error } });

/**
 * Call it only inside a running test, as `onTestFinished` demands. That hook runs after
 * `afterEach`, so services that use the directory are closed before it goes.
 */
function temporaryDir(): string {
  const dir = mkdtempSync(join(tmpdir(), "services-test-"));
  onTestFinished(() => rmSync(dir, { recursive: true, force: true }));
  return dir;
}

describe("identity", () => {
  test("a login session works once and for five minutes", async () => {
    // Both sessions are made before the clock moves: the first is for using twice, the second for
    // letting expire unused.
    const [first, second] = [services.signIn({ company: "c2" }), services.signIn()];
    expect(await exchange(first.sessionId)).toMatchObject({ body: { companyId: "c2", expiresInSeconds: 3600 } });
    expect(await exchange(first.sessionId)).toMatchObject(refusal(401, "SESSION_EXPIRED"));
    // 300,000 ms is the whole of `ONE_TIME_SESSION_MS`, so the second session is refused for its
    // age alone.
    services.setClock({ advanceMs: 300_000 });
    expect(await exchange(second.sessionId)).toMatchObject(refusal(401, "SESSION_EXPIRED"));
    // This fixed ID has neither an expiry nor a single use, so it still works after the clock has
    // moved. A missing ID is a malformed request, hence 400 and not 401.
    expect(await exchange("dev-login")).toMatchObject({ status: 200 });
    expect(await exchange(undefined)).toMatchObject({ status: 400 });
  });

  test("access tokens expire, refresh tokens rotate, and logging out ends both", async () => {
    const first = services.tokens();
    // Exactly the 3600 seconds that a token lasts. Expiry is tested with "less than or equal", so
    // the token is already dead at this very moment.
    services.setClock({ advanceMs: 3_600_000 });
    expect(await me(first.accessToken)).toMatchObject(refusal(401, "TOKEN_EXPIRED"));
    const { body: second } = await refresh(first.refreshToken);
    expect(await me(second.accessToken)).toMatchObject({ status: 200 });
    // The login still remembers its earlier refresh tokens, which is how a second use gets a code
    // of its own and not the one for an ended login.
    expect(await refresh(first.refreshToken)).toMatchObject(refusal(401, "REFRESH_TOKEN_REUSE"));

    // The access token still has its full hour here, so the 401 below comes from the logout and
    // not from the clock.
    await call("POST /identity/v1/auth/logout", { body: second });
    expect(await me(second.accessToken)).toMatchObject({ status: 401 });
    expect(await refresh(second.refreshToken)).toMatchObject(refusal(401, "REFRESH_TOKEN_EXPIRED"));
  });

  test("a token holds for the companies of its account, a new one included", async () => {
    const token = services.tokens().accessToken;
    // The token is older than this company, yet opens it below: membership is looked up at the
    // time of the call, not written into the token.
    const created = await call("POST /identity/v1/workspaces", { token, body: { name: "New" } });
    expect(await me(token, created.body.id)).toMatchObject({ body: { workspace: { id: "c4" }, roles: ["owner"] } });
    // The three companies from the start and the new c4. The suspended c3 is among those listed,
    // although opening it is refused.
    expect((await call("GET /identity/v1/auth/workspaces", { token })).body.workspaces).toHaveLength(4);
    expect(await me(token, "c3")).toMatchObject(refusal(403, "WORKSPACE_SUSPENDED"));
    expect(await me(services.tokens({ account: "a2" }).accessToken, "c2")).toMatchObject(
      refusal(403, "MEMBER_NOT_FOUND"),
    );
    // Suspending the company takes effect on a token that worked before, without a new login.
    services.patchState({ companies: { c1: { status: "suspended" } } });
    expect(await me(token)).toMatchObject(refusal(403, "WORKSPACE_SUSPENDED"));
  });

  test("a restart keeps port and logins", async () => {
    const dir = temporaryDir();
    const before = await startLocalServices({ dir });
    const { accessToken } = before.tokens();
    // The instance from `beforeEach` has to close here too, because the next line overwrites the
    // only reference to it.
    await Promise.all([before.close(), services.close()]);
    services = await startLocalServices({ dir });
    expect(await me(accessToken)).toMatchObject({ status: 200 });
  });
});

describe("the console", () => {
  // The default origin is worked out at each call, so it follows the current instance. Passing
  // another origin imitates a form on a foreign page.
  const form = (origin = services.consoleUrl) => ({
    host: "console.localhost",
    headers: { origin, "content-type": "application/x-www-form-urlencoded" },
  });

  test("the sign-in page offers its link, or starts the application with it, and only to its own form", async () => {
    // The state holds an encoded quotation mark, which would end the link's attribute early if it
    // reached the page decoded. The pattern below expects it still encoded, and the ampersand
    // escaped.
    const route = "POST /auth/login?channel=dev&state=%22x";
    expect(await call(route, { ...form("http://localhost:1"), body: "member=m4" })).toMatchObject({ status: 403 });
    const offered = await call(route, { ...form(), body: "member=m4" });
    const sessionId = /korvane-dev:\/\/auth\/callback\?sessionId=([\w-]+)&#38;state=%22x"/.exec(offered.body)?.[1];
    // Follows the offered link to its end: the session ID from the page is exchanged, and the
    // token must belong to a2, the account behind member m4.
    expect(await me((await exchange(sessionId)).body.accessToken)).toMatchObject({ body: { accountId: "a2" } });

    const file = join(temporaryDir(), "link");
    const command = [process.execPath, "-e", "fs.writeFileSync(process.env.FILE, process.argv[1])"];
    writeFileSync(join(services.dir, "app.json"), JSON.stringify({ command, env: { FILE: file } }));
    // The form sends only a label, which is enough to choose the link. With a command in app.json
    // the link goes to the program, so the page must not show it as well.
    const started = await call("POST /links", { ...form(), body: "label=Switch+Ann+Lee+to+Beta+Trading" });
    expect(started.body).not.toContain("korvane://");
    // The program runs in a process of its own. Until it has written, reading the file throws or
    // the pattern fails, and `waitFor` tries again for up to 15 seconds.
    await vi.waitFor(() => expect(readFileSync(file, "utf8")).toMatch(/^korvane:..workspace.switch.*=c2/), 15_000);
  });

  test("a hand-off works once and leads to the member's page", async () => {
    const tokens = services.tokens();
    const handOff = (targetPath: string) =>
      call("POST /identity/v1/auth/sessions", {
        token: tokens.accessToken,
        body: { ...tokens, workspaceId: "c2", purpose: "desktop-open-web", targetPath },
      });
    // The target page is checked when the hand-off is asked for, so a forbidden page never gets a
    // session ID.
    expect(await handOff("/erp/restricted/list")).toMatchObject(refusal(403, "PERMISSION_DENIED"));
    const route = `GET /desktop/handoff?sessionId=${(await handOff("/erp/orders")).body.sessionId}`;
    const host = "console.localhost";
    // Sent without token or cookie: the session ID alone signs the browser in, and the answer
    // brings the cookie that the next request needs.
    const { headers } = await call(route, { host });
    expect(headers.location).toBe(`${services.consoleUrl}/erp/orders`);
    const page = await call("GET /erp/orders", { host, headers: { cookie: String(headers["set-cookie"]) } });
    expect(page.body).toContain("Beta Trading");
    expect(await call(route, { host })).toMatchObject({ status: 410 });
    // The hand-off was given the refresh token but must not use it up, or the application would
    // lose its own login.
    expect(await refresh(tokens.refreshToken)).toMatchObject({ status: 200 });
  });
});

test("a board is published by its owner, and read and shown in that company only, with its markup escaped", async () => {
  const [ann, wang] = [services.tokens().accessToken, services.tokens({ account: "a2" }).accessToken];
  // Tries to break out of the title, a heading, bold text and a table cell. The fenced line looks
  // like a heading and must not become one.
  const body =
    '# Sales</title>\n## "><script>x()</script>\n- **<b>**: 1\n```\n# no heading\n```\n### Second\n|<i>|\n|-|';
  const route = "/boards/a1/sales.md";
  expect(await call(`PUT ${route}`, { body })).toMatchObject({ status: 401 });
  expect(await call(`PUT ${route}`, { body, token: wang })).toMatchObject(refusal(403, "PERMISSION_DENIED"));
  expect(await call(`PUT ${route}`, { body, token: ann })).toMatchObject({ status: 204 });
  expect(await call(`GET ${route}`, { token: wang })).toMatchObject({ body });
  // The same path asked for in another company finds nothing, though Ann published the board
  // herself.
  const atBeta = { token: ann, headers: { "x-korvane-company-id": "c2" } };
  expect(await call(`GET ${route}`, atBeta)).toMatchObject({ status: 404 });

  // Puts console sessions straight into the state, which spares the test the sign-in page. The key
  // is the value of the cookie.
  services.patchState({
    consoleSessions: { c1: { account: "a2", company: "c1" }, c2: { account: "a1", company: "c2" } },
  });
  const shownTo = (session: string) =>
    call("GET /bi/a1/sales.md", { host: "console.localhost", headers: { cookie: `console-session=${session}` } });
  const page = (await shownTo("c1")).body;
  // Two headings come out of four lines that look like one: the second and third level both become
  // h2, the first level doesn't, and the fenced line stays code.
  expect(page.match(/<h2>.*?<\/h2>/g)).toEqual([
    "<h2>&#34;&#62;&#60;script&#62;x()&#60;/script&#62;</h2>",
    "<h2>Second</h2>",
  ]);
  expect(page).not.toMatch(/Sales<|<script>x|<i>|<b><b>/);
  // In c2 the path has no board of its own, so the page falls back to the sample and shows nothing
  // from c1.
  expect((await shownTo("c2")).body).toContain("Sample board");
  expect(await shownTo("nobody")).toMatchObject({ status: 401 });
});

test.each([
  ["vendor-sales", "en-GB", "Best sellers"],
  ["vendor-sales", "zh-CN,en", "热销商品"],
  ["ads-search-terms", "en", "Terms that sell"],
  ["..%2Fvendor-sales", "en", "Sample board"],
])("the preview of the template %s shows in %s what its board will hold", async (code, language, text) => {
  // The previews need a console session, but no board has to be published for them. In the last
  // case the code holds an encoded slash, which must not lead to a template file, so the sample
  // appears.
  services.patchState({ consoleSessions: { c1: { account: "a1", company: "c1" } } });
  const headers = { cookie: "console-session=c1", "accept-language": language };
  const { body } = await call(`GET /bi/templates/${code}.md`, { host: "console.localhost", headers });
  expect(body).toContain(text);
});

test("pages and samples speak Chinese to who asks for it, and to everybody on a Chinese system", async () => {
  const [english, chinese] = ["Choose a person and a company.", "请选择人员和公司。"];
  const signInPage = async (language: string) =>
    (await call("GET /auth/login", { host: "console.localhost", headers: { "accept-language": language } })).body;
  // Chinese is acceptable to this reader too, but English comes first and wins. The next line has
  // them the other way round.
  expect(await signInPage("en-US,zh;q=0.8")).toContain(english);
  expect(await signInPage("zh-CN,en;q=0.8")).toContain(chinese);
  // `signInPage` reads `services` at each call, so it reaches the restarted instance. There the
  // system's language beats a browser that asks for English.
  await services.close();
  services = await startLocalServices({ language: "zh-CN" });
  expect(await signInPage("en-US,en;q=0.9")).toContain(chinese);
  expect(services.state().taskSuggestions.c1?.guidePrompts[1]).toMatchObject({ name: "每天收集新评价" });
});

test("notifications page backwards, and what happens to them comes as events", async () => {
  const token = services.tokens().accessToken;
  // The argument ends in a question mark or a parameter, so the common parameters can simply be
  // appended to it.
  const get = async (rest: string) =>
    (await call(`GET /notification/api/notifications/${rest}&channel=notification&limit=20`, { token })).body;
  // Of 30 messages the newest 20 come first, seq 30 down to 11. Asking for those before 11
  // therefore leaves 10 and nothing further.
  expect(await get("messages?")).toMatchObject({ items: { length: 20, 0: { seq: 30 } }, hasMore: true });
  expect(await get("messages?before_seq=11")).toMatchObject({ items: { length: 10 }, hasMore: false });
  // Events run forwards: the first 20 end at seq 20, which is where the next request goes on. The
  // unread count covers the whole feed, not just this page.
  expect(await get("events?since_seq=0")).toMatchObject({ latestSeq: 20, hasMore: true, unreadCount: 24 });

  services.notify({ title: "Hello" });
  const body = { device_id: "d1", until_seq: 30, channel: "notification" };
  // The new message is event 31 and reading the older ones is event 32. Only messages up to seq 30
  // are marked, 24 of them unread, so the new one remains as the single unread message.
  await call("POST /notification/api/notifications/read-all", { token, body });
  expect(await get("events?since_seq=30")).toMatchObject({
    events: [{ type: "new_message" }, { type: "read_state_changed", data: { message_ids: { length: 24 } } }],
    latestSeq: 32,
    unreadCount: 1,
  });
});

test("the App Store lists a company's own applications, and describes each", async () => {
  // The company is chosen by the login here, not by a header as in `me`.
  const get = (path: string, company = "c1") =>
    call(`GET /dunmere-oauth/api/client/app/${path}`, { token: services.tokens({ company }).accessToken });
  expect((await get("list")).body).toMatchObject({ code: 200, data: { length: 10, 0: { skillCount: 2 } } });
  const { data } = (await get("AMAZON_VC")).body;
  expect(data).toMatchObject({ userAppStatus: "authorized", skills: { length: 2 }, templateCount: 2 });
  // The image's address has to work as it stands, for a plain fetch with neither token nor special
  // Host.
  expect(await (await fetch(data.introImages[0].url)).text()).toContain("Purchase orders");
  expect((await get("list", "c2")).body.data).toEqual([]);
  expect(await get("AMAZON_VC", "c2")).toMatchObject(refusal(404, "NOT_FOUND"));
  expect(await call("GET /dunmere-oauth/api/client/app/list")).toMatchObject(refusal(401, "TOKEN_EXPIRED"));
});

test("a changed profile is the member's everywhere, in that company alone", async () => {
  const token = services.tokens().accessToken;
  const profile = (method: string, company: string, body?: object) =>
    call(`${method} /identity/v1/workspaces/${company}/members/me/profile`, { token, body });
  // The spaces around the name are trimmed before it is stored, so both this answer and `me` give
  // the short form.
  expect(await profile("PATCH", "c1", { displayName: " Ann L. " })).toMatchObject({
    body: { displayName: "Ann L.", avatarUrl: null, status: "active" },
  });
  expect(await me(token)).toMatchObject({ body: { member: { displayName: "Ann L." } } });
  expect(await me(token, "c2")).toMatchObject({ body: { member: { displayName: "Ann Lee" } } });
  // Belonging to a company isn't enough to change one's profile there. Roles are no part of a
  // profile, so the request below fails as malformed even where changes are allowed.
  expect(await profile("PATCH", "c2", { displayName: "Ann" })).toMatchObject(refusal(403, "PERMISSION_DENIED"));
  expect(await profile("PATCH", "c1", { roles: ["owner"] })).toMatchObject({ status: 400 });
});

test("the day, the week, the month and the single records tell of the same credits", async () => {
  // The end of a week that began with its month.
  services.setClock({ now: new Date(2025, 8, 7, 23, 59).getTime() });
  // Sunday, 7 September 2025, in local time, as months count from 0. Week and month both began on
  // Monday the 1st, so their sums must agree.
  const token = services.tokens().accessToken;
  const ask = async (route: string, body?: object, company = "c1") => {
    const headers = { "x-korvane-company-id": company };
    const [method, path] = route.split(" ");
    return (await call(`${method} /gateway/dunmere-bms/user/usage/${path}`, { token, body, headers })).body.data;
  };
  const total = (records: { usage: number }[]) => records.reduce((sum, { usage }) => sum + usage, 0);
  const range = { startDate: "2025-09-01", endDate: "2025-09-07" };
  // A page of 50 holds all 23 records, so their sum is that of the whole range.
  const records = await ask("POST records", { ...range, currentPage: 1, pageSize: 50 });
  expect(records).toMatchObject({
    totalNum: 23,
    data: { length: 23, 0: { occurredAt: expect.stringContaining("2025-09-07") } },
  });
  // `periodUsage` is taken out because it is compared with the sums of the records and of the
  // week, not with a fixed number.
  const { periodUsage, ...quota } = await ask("GET quota");
  expect(quota).toMatchObject({ quotaStatus: "NORMAL", periodStart: "2025-09-01", periodEnd: "2025-09-30" });
  const { items } = await ask("GET distribution?type=WEEK");
  expect([total(records.data), total(items)]).toEqual([periodUsage, periodUsage]);
  // The week's items start on Monday, so index 6 is Sunday, the day that the clock shows.
  expect(total((await ask("GET distribution?type=TODAY")).items)).toBe(items[6].usage);
  // Pages count from 1: two pages of 10 leave 3 of the 23 records for the third.
  expect((await ask("POST records", { ...range, currentPage: 3, pageSize: 10 })).data).toHaveLength(3);
  expect(await ask("GET quota", undefined, "c2")).toMatchObject({ quotaStatus: "DISABLED", periodUsage: 0 });
});

test("an upload needs an issued token and is public afterwards", async () => {
  const credentials = await call("GET /business/oss-sts-token", { token: services.tokens().accessToken });
  const host = "storage.localhost";
  expect(await call("PUT /k/a.txt", { host, body: "hello" })).toMatchObject({ status: 403 });
  // The issued token alone makes the difference between this upload and the refused one. Reading
  // the file back takes none.
  const headers = { "x-oss-security-token": credentials.body.data.securityToken };
  await call("PUT /k/a.txt", { host, headers, body: "hello" });
  expect(await call("GET /k/a.txt", { host })).toMatchObject({ status: 200, body: "hello" });
});

test.each([false, true])("the feed names a published release (bad hash: %s)", async (badHash) => {
  services.release({ version: "9.0.0", badHash });
  const [file] = (await call("GET /prod/latest-linux.json")).body.files;
  const content = await (await fetch(file.url)).text();
  // The comparison is true when the hashes differ, so it has to equal `badHash`: false for a sound
  // release, true for a spoilt one.
  expect(createHash("sha512").update(content).digest("base64") !== file.sha512).toBe(badHash);
});

// Most rows break a single rule, and the status tells which check answered: origin, host,
// application code, route, key or local token. The first row is the exception, a preflight from a
// permitted origin.
test.each<[string, Sent, number]>([
  ["OPTIONS /identity/v1/auth/me", { headers: { origin: "https://app.invalid" } }, 204],
  ["GET /identity/v1/auth/me", { headers: { origin: "https://evil.example" } }, 403],
  ["GET /identity/v1/auth/me", { host: "evil.example" }, 421],
  ["GET /identity/v1/auth/me", { headers: { "x-app-code": "" } }, 400],
  ["GET /identity/v1/auth/me", { host: "storage.localhost" }, 404],
  ["POST /2/httpapi", { body: { api_key: "other", events: [{ event_type: "e" }] } }, 400],
  ["GET /__local/state", {}, 403],
])("%s with %j is answered %d", async (route, sent, status) => {
  expect(await call(route, sent)).toMatchObject({ status });
});

describe("for tests", () => {
  test("calls are recorded unzipped, with their secrets masked", async () => {
    // Waiting starts before the call is made, and the promise is awaited only after it.
    const arrived = services.wait({ path: "*/client-error-logs" });
    const entries = [{ message: "failed", sessionId: "launch-1" }];
    const headers = { "content-encoding": "gzip", "x-korvane-client-key": "local" };
    await call("POST /business/api/v1/client-error-logs", { headers, body: gzipSync(JSON.stringify({ entries })) });
    expect(await arrived).toMatchObject([{ service: "business", body: { entries }, status: 204 }]);

    // An envelope is a line of its own header, then an item's header and its content. Only the
    // content of the event counts as the report.
    await call("POST /api/1/envelope/", { body: '{}\n{"type":"event"}\n{"tags":{"code":"X"}}' });
    expect(services.errorReports()).toEqual([{ tags: { code: "X" } }]);

    const { accessToken, refreshToken } = services.tokens();
    // Both may run at once, since a refresh leaves earlier access tokens valid.
    await Promise.all([me(accessToken), refresh(refreshToken)]);
    expect(services.calls({ service: "identity" })).toMatchObject([{ account: "a1" }, { account: "a1" }]);
    // The first pattern is how the base64 of a JSON object's opening brace and quote begins, and
    // so how a signed access token begins. The second matches refresh tokens.
    expect(JSON.stringify(services.calls())).not.toMatch(/eyJ|rt-1/);
  });

  test("a fault hits the calls that it names, so often", async () => {
    const token = services.tokens().accessToken;
    // Counts only calls that match path and company. Of c2's four calls the first is skipped, the
    // next two fail and the last passes; the call for c1 neither fails nor uses up a turn.
    services.addFault({ path: "*/me", company: "c2", skip: 1, times: 2, status: 503 });
    const statuses = [];
    for (const company of ["c2", "c1", "c2", "c2", "c2"]) statuses.push((await me(token, company)).status);
    expect(statuses).toEqual([200, 200, 503, 503, 200]);
  });

  // Dropped before it is handled, the refresh never happened and the same token works again. In
  // the other cases the token was rotated and only the answer was lost, so repeating it counts as
  // reuse.
  test.each([
    [{ drop: "before" }, 200],
    [{ drop: "after" }, 401],
    [{ cut: true }, 401],
    [{ raw: "<html>" }, 401],
  ] as const)("a refresh under %j fails, and the same again is answered %d", async (effect, status) => {
    const { refreshToken } = services.tokens();
    services.addFault({ path: "*/refresh", times: 1, ...effect });
    await expect(refresh(refreshToken)).rejects.toThrow();
    expect(await refresh(refreshToken)).toMatchObject({ status });
  });

  test("another process steers with the token, a web page not even with it", async () => {
    const headers = { "x-local-token": services.token };
    // The company set here is the one that the opened sign-in page will use, as the exchange below
    // shows.
    await call("PATCH /__local/state", { headers, body: { visitor: { company: "c2" } } });
    const body = JSON.stringify({ url: `${services.consoleUrl}/auth/login?channel=prod` });
    const { link } = await (await fetch(String(services.env.KORVANE_OPEN_EXTERNAL), { method: "POST", body })).json();
    expect(await exchange(new URL(link).searchParams.get("sessionId"))).toMatchObject({ body: { companyId: "c2" } });

    // A reset also undoes the change of company above, besides emptying the feed.
    await call("POST /__local/reset", { headers, body: { seed: "empty" } });
    expect(services.state()).toMatchObject({ visitor: { company: "c1" }, notificationFeeds: { c1: { messages: [] } } });
    // The same origin may call the identity service, but here its presence alone is refused, even
    // beside a valid token.
    const fromPage = { headers: { ...headers, origin: "https://app.invalid" } };
    expect(await call("GET /__local/state", fromPage)).toMatchObject({ status: 403 });
  });
});

test("the services count as used for as long as a named process lives", async () => {
  const user = join(services.dir, "users", String(process.pid));
  mkdirSync(join(user, ".."));
  writeFileSync(user, "");
  // This second entry stays to the end. It names no running process, so it must not keep the
  // services in use.
  writeFileSync(join(user, "..", "4194305"), "");
  const unused = whenUnused(services.dir, 20).then(() => "unused");
  // `setTimeout` hands its third argument to `resolve`, so "used" wins if the services are still
  // in use after 100 ms.
  expect(await Promise.race([unused, new Promise((resolve) => setTimeout(resolve, 100, "used"))])).toBe("used");
  rmSync(user);
  // Removing the live entry has to settle the promise; otherwise the test hangs here until it
  // times out.
  await unused;
});
