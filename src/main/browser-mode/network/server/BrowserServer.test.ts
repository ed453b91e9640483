import { text } from "node:stream/consumers";
import { KORVANE_BROWSER_EXTENSION_ORIGIN as EXTENSION, type StoreAgentUiState } from "@korvane/protocol";
import { expect, onTestFinished, test, vi } from "vitest";
import { BrowserServer } from "./BrowserServer.ts";
import { DONE, PROJECT, refused, startTestServer } from "./browserServer.fixture.ts";

test("only the extension, the shell host's own pages and this computer's programs are answered", async () => {
  const { open, port, shellWeb } = await startTestServer();
  const shellHost = `shell.localhost:${port}`;
  const callers: [headers: Record<string, string>, status: number][] = [
    [{}, 204],
    [{ host: `localhost:${port}`, "sec-fetch-site": "none" }, 204],
    [{ origin: EXTENSION, "sec-fetch-site": "cross-site" }, 204],
    [{ host: shellHost, origin: shellWeb.url }, 204],
    [{ host: shellHost, origin: `http://${shellHost}` }, 204],
    [{ origin: shellWeb.url }, 403],
    [{ host: shellHost, origin: "http://shell.localhost:3000" }, 403],
    [{ origin: "https://shop.example" }, 403],
    [{ origin: "null" }, 403],
    [{ origin: `chrome-extension://${"a".repeat(32)}` }, 403],
    [{ "sec-fetch-site": "cross-site" }, 403],
    [{ "sec-fetch-site": "same-site" }, 403],
    [{ host: `rebound.example:${port}`, "sec-fetch-site": "same-origin" }, 403],
  ];
  for (const [headers, status] of callers) {
    for (const method of ["GET", "OPTIONS"]) {
      const answer = await open("/api/browser-runtime/context", { method, headers });
      const allowed = status === 403 ? undefined : (headers.origin ?? "*");
      expect([headers, answer.statusCode, answer.headers["access-control-allow-origin"]]).toEqual([
        headers,
        status,
        allowed,
      ]);
    }
  }
});

test("a route with a refusal of its own keeps it, and files are refused too", async () => {
  const { ask } = await startTestServer();
  const paths = ["/plugin-autofill/fill", "/totp-code?storeId=s1", "/pick-file", "/blocked.html"];
  const headers = { origin: "https://shop.example" };
  expect(await Promise.all(paths.map((path) => ask(path, { headers })))).toEqual([
    '403 {"status":"denied","reason":"ORIGIN_MISMATCH"}',
    refused(403, "trusted runtime authorization required"),
    refused(403, "extension origin required"),
    refused(403, "korvane extension origin required"),
  ]);
});

test("the first row that fits the whole target answers", async () => {
  const { ask } = await startTestServer();
  const onShellHost = { headers: { host: "shell.localhost" } };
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
  const atLimit = '{"storeId":"s1","tabs":[]}'.padEnd(16 * 1024 * 1024);
  expect(await ask("/tabs/snapshot", { body: `${atLimit} ` })).toMatch(/^413/);
  expect(heard).not.toHaveBeenCalled();
  heard.mockImplementationOnce(() => expect.unreachable());
  expect([await ask("/tabs/snapshot", { body: atLimit }), await ask("/tabs/snapshot", { body: atLimit })]).toEqual([
    refused(500, "internal error"),
    DONE,
  ]);
});

test("a taken port gives way to a free one, and a second start changes only the folder", async () => {
  const { parts, port, logged } = await startTestServer();
  const second = new BrowserServer({ ...parts, preferredPort: port });
  onTestFinished(() => second.stop());
  const ports = await Promise.all([second.start(`${PROJECT}/docs`), second.start(`${PROJECT}/resources`)]);
  expect(ports).toEqual([second.actualPort, second.actualPort]);
  expect(logged(`port ${port} in use`)).toHaveLength(1);
  expect(second.url("\\icons\\app.svg")).toBe(`http://127.0.0.1:${ports[0]}/icons/app.svg`);
  expect((await fetch(second.url("icons/app.svg"))).headers.get("content-type")).toBe("image/svg+xml");
});

test("a stream follows its own store's state, from the latest one to the close", async () => {
  const { server, open, ask, port } = await startTestServer();
  const idle: StoreAgentUiState = { mode: "idle", variant: "store", browserServerPort: port, title: "A", subtitle: "" };
  const busy = { ...idle, mode: "busy" } as const;
  const early = await open("/state/stream?storeId=s1");
  server.pushState("s1", idle);
  server.pushState("s2", busy);
  const late = await open("/state/stream?storeId=s1");
  server.pushState("s1", busy);
  server.clearState("s1");
  server.pushState("s1", idle);

  const frames = [idle, busy, null].map((state) => `data: ${JSON.stringify({ type: "state", state })}\n\n`).join("");
  expect([await text(early), await text(late)]).toEqual([frames, frames]);
  expect(await ask("/state?storeId=s2")).toBe(`200 ${JSON.stringify({ state: busy })}`);
});

test("the agent's token goes only to a caller that names the extension", async () => {
  const { server, ask } = await startTestServer();
  const asExtension = () => ask("/chat-config", { headers: { origin: EXTENSION } });
  server.setChatConfig({ chatServerPort: 5, chatToken: "t" });
  server.setUiLocale("ZH-tw");
  expect(await ask("/chat-config")).toBe(refused(403, "korvane extension origin required"));
  expect(await asExtension()).toBe('200 {"chatServerPort":5,"chatToken":"t","uiLocale":"zh-CN"}');
  server.clearChatConfig();
  expect(await asExtension()).toBe(refused(503, "agent not ready"));
});
