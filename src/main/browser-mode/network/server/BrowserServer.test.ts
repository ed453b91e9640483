/*
 * Tests the browser server over HTTP: who is let in, which route answers, how bodies and handlers
 * fail, how a port is found, and what the state streams and chat settings give out. ask() speaks
 * as the browser of store s1 unless told otherwise, and sums up the answer as status and body in
 * one string. open() gives the response itself, for its headers or its stream. Handlers are
 * registered by the tests that need them; several routes answer 503 until then.
 */
import { text } from "node:stream/consumers";
import {
  BROWSER_KEY_HEADER,
  KORVANE_BROWSER_EXTENSION_ORIGIN as EXTENSION,
  type StoreAgentUiState,
} from "@korvane/protocol";
import { expect, onTestFinished, test, vi } from "vitest";
import { BrowserServer } from "./BrowserServer.ts";
import { DONE, PROJECT, refused, startTestServer } from "./browserServer.fixture.ts";

test("a stranger gets nothing, whatever it says of itself, and a browser only what is its own", async () => {
  const { open, ask, server, port, shellWeb } = await startTestServer();
  // None of these has a key that was issued. They try the extension's origin, a plain navigation,
  // the shell's own host and a made-up key, and all must get the same refusal.
  const disguises: Record<string, string>[] = [
    {},
    { origin: EXTENSION },
    { origin: "https://shop.example", "sec-fetch-site": "cross-site" },
    // As after a redirect, and as from a page that the server itself gave out.
    { "sec-fetch-mode": "navigate", "sec-fetch-site": "none" },
    { host: `shell.localhost:${port}`, origin: shellWeb.url, "sec-fetch-site": "same-origin" },
    { [BROWSER_KEY_HEADER]: "guessed" },
  ];
  const close = vi.fn();
  // Registered before the strangers ask, so that the single call with s1 at the end proves that
  // neither they nor the requests for s2 got through.
  server.register({ closeStore: close });
  for (const headers of disguises) {
    for (const path of ["/api/browser-runtime/context", "/api/close-store", "/v1/browser-envs/s1/self-check/start"]) {
      const answer = await ask(path, { from: "stranger", headers, method: "POST" });
      // The headers stand beside the answer so that a failure shows which disguise it was.
      expect([headers, answer]).toEqual([headers, refused(403, "korvane extension origin required")]);
    }
  }
  // A browser sends a preflight without the custom headers it asks about, so the key can't be
  // required here. The origin decides: the extension is told that it may send the key header, and
  // a shop's page gets 403.
  const preflight = { from: "stranger", method: "OPTIONS" };
  const allowed = await open("/close-store", { ...preflight, headers: { origin: EXTENSION } });
  expect(allowed.headers["access-control-allow-headers"]).toContain(BROWSER_KEY_HEADER);
  expect(await ask("/close-store", { ...preflight, headers: { origin: "https://shop.example" } })).toMatch(/^403/);

  const foreign = refused(403, "storeId of another browser");
  // These requests come with the valid key of s1. Naming s2 is refused wherever it is done: in the
  // query, in the path or in the body.
  for (const path of ["/api/browser-runtime/context", "/state", "/state/stream", "/managed-plugins"]) {
    expect([path, await ask(`${path}?storeId=s2`)]).toEqual([path, foreign]);
  }
  expect(await ask("/v1/browser-envs/s2/self-check/start")).toBe(foreign);
  expect(await ask("/close-store", { body: { storeId: "s2" } })).toBe(foreign);
  expect([await ask("/close-store", { body: { storeId: "s1" } }), close.mock.calls]).toEqual([DONE, [["s1"]]]);
});

test("a route with a refusal of its own keeps it, and files are refused too", async () => {
  const { ask } = await startTestServer();
  // The first three routes refuse in words of their own, the first even as JSON with a status. The
  // last path is a file and gets the general refusal.
  const paths = ["/plugin-autofill/fill", "/totp-code?storeId=s1", "/pick-file", "/blocked.html"];
  expect(await Promise.all(paths.map((path) => ask(path, { from: "stranger" })))).toEqual([
    '403 {"status":"denied","reason":"ORIGIN_MISMATCH"}',
    refused(403, "trusted runtime authorization required"),
    refused(403, "extension origin required"),
    refused(403, "korvane extension origin required"),
  ]);
});

test("the first row that fits the whole target answers", async () => {
  const { ask } = await startTestServer();
  const onShellHost = { headers: { host: "shell.localhost" } };
  // With a body, /pages/active reaches the active page handler; without one it gets 405, unless a
  // storeId in the query leads it to the pages handler. A query makes /close-store miss its route
  // but not /api/close-store, and /states is answered as /state would be. The paths that climb out
  // of the folder, plainly or encoded, and the broken escape %2 end in 404 and not in an error.
  const cases: [...Parameters<typeof ask>, answer: string][] = [
    ["/pages/active", { body: {} }, refused(503, "active page handler not ready")],
    ["/pages/active", {}, "405"],
    ["/pages/active?storeId=s1", {}, refused(503, "pages handler not ready")],
    ["/pages/contents?storeId=s1", {}, refused(503, "page content handler not ready")],
    ["/close-store?now", { body: { storeId: "s1" } }, "404 Not found"],
    ["/api/close-store?now", { body: { storeId: "s1" } }, DONE],
    ["/states", {}, '200 {"state":null}'],
    ["/pages", onShellHost, "404 Not found"],
    ["/blocked.html", onShellHost, "404 Not found"],
    ["/../package.json", {}, "404 Not found"],
    ["/%2e%2e%2fpackage.json", {}, "404 Not found"],
    ["/blocked.html%2", {}, "404 Not found"],
    ["/blocked.html?url=x", {}, expect.stringMatching(/^200 <!doctype/)],
  ];
  for (const [path, options, answer] of cases) expect([path, await ask(path, options)]).toEqual([path, answer]);
});

test("a body ends at 16 MiB, and a handler that throws fails only its request", async () => {
  const { ask, server } = await startTestServer();
  const heard = vi.fn();
  server.register({ nativeTabsSnapshot: heard });
  // JSON allows blanks after the value, so padding gives a valid body of exactly 16,777,216 bytes.
  // The one blank added below makes it too long.
  const atLimit = '{"storeId":"s1","tabs":[]}'.padEnd(16 * 1024 * 1024);
  expect(await ask("/tabs/snapshot", { body: `${atLimit} ` })).toMatch(/^413/);
  expect(heard).not.toHaveBeenCalled();
  // Throws for the first request only. The same body is then accepted, which shows that the server
  // has outlived the error.
  heard.mockImplementationOnce(() => expect.unreachable());
  expect([await ask("/tabs/snapshot", { body: atLimit }), await ask("/tabs/snapshot", { body: atLimit })]).toEqual([
    refused(500, "internal error"),
    DONE,
  ]);
});

test("a taken port gives way to a free one, and a second start changes only the folder", async () => {
  const { parts, port, logged } = await startTestServer();
  // Wants the port that the first server holds, so it has to move to another.
  const second = new BrowserServer({ ...parts, preferredPort: port });
  onTestFinished(() => second.stop());
  // Both calls give the same port, and the port in use is logged just once, so the second call
  // opened nothing new. Its folder counts, though: the icon below is served from resources, not
  // from docs.
  const ports = await Promise.all([second.start(`${PROJECT}/docs`), second.start(`${PROJECT}/resources`)]);
  expect(ports).toEqual([second.actualPort, second.actualPort]);
  expect(logged(`port ${port} in use`)).toHaveLength(1);
  // Backslashes become slashes, and a leading one isn't doubled.
  expect(second.url("\\icons\\app.svg")).toBe(`http://127.0.0.1:${ports[0]}/icons/app.svg`);
  // Files need a key too, and plain fetch doesn't add one as ask() does.
  const headers = { [BROWSER_KEY_HEADER]: second.keys.issue("s1") };
  expect((await fetch(second.url("icons/app.svg"), { headers })).headers.get("content-type")).toBe("image/svg+xml");
});

test("a stream follows its own store's state, from the latest one to the close", async () => {
  const { server, open, ask, port } = await startTestServer();
  const idle: StoreAgentUiState = { mode: "idle", variant: "store", browserServerPort: port, title: "A", subtitle: "" };
  const busy = { ...idle, mode: "busy" } as const;
  // Opened before there is any state, and sent nothing until the first push. The late stream
  // begins with that same state, as the latest one, so both end up with equal frames.
  const early = await open("/state/stream?storeId=s1");
  server.pushState("s1", idle);
  server.pushState("s2", busy);
  const late = await open("/state/stream?storeId=s1");
  server.pushState("s1", busy);
  server.clearState("s1");
  // Comes after clearState() has ended the streams, so it must be in neither. Had they stayed
  // open, text() below would never finish.
  server.pushState("s1", idle);

  // Clearing is told as a null state before the stream closes. The busy state of s2 isn't among
  // the frames.
  const frames = [idle, busy, null].map((state) => `data: ${JSON.stringify({ type: "state", state })}\n\n`).join("");
  expect([await text(early), await text(late)]).toEqual([frames, frames]);
  // Clearing s1 has left the state of s2 as it was.
  expect(await ask("/state?storeId=s2", { from: "s2" })).toBe(`200 ${JSON.stringify({ state: busy })}`);
});

test("the agent's token goes only to a caller that names the extension, and to no disk", async () => {
  const { server, ask, open } = await startTestServer();
  const named = { headers: { origin: EXTENSION } };
  const asExtension = () => ask("/chat-config", named);
  server.setChatConfig({ chatServerPort: 5, chatToken: "t" });
  server.setUiLocale("ZH-tw");
  // The key of s1 is sent here, but it isn't enough without the extension's origin.
  expect(await ask("/chat-config")).toBe(refused(403, "korvane extension origin required"));
  // The locale isn't handed on as it was set: ZH-tw comes out as zh-CN.
  expect(await asExtension()).toBe('200 {"chatServerPort":5,"chatToken":"t","uiLocale":"zh-CN"}');
  // Forbids caches to store the answer, which has the token in it.
  expect((await open("/chat-config", named)).headers["cache-control"]).toBe("no-store");
  server.clearChatConfig();
  // Once cleared, the earlier token is no longer given out, even to the extension.
  expect(await asExtension()).toBe(refused(503, "agent not ready"));
});
