import { execFile } from "node:child_process";
import { once } from "node:events";
import { readFileSync, writeFileSync } from "node:fs";
import { createServer as createWebServer, type IncomingMessage, type RequestListener, request } from "node:http";
import { connect, createServer, type Socket } from "node:net";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { setTimeout as sleep } from "node:timers/promises";
import { createServer as createTlsServer } from "node:tls";
import { promisify } from "node:util";
import { startLocalServices } from "@korvane/local-services";
import { afterAll, describe, expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../../../app/temporaryFolder.fixture.ts";
import type { LogBrowserMode } from "../../../telemetry/log/BrowserConsoleLog.ts";
import type { RoutingConfig } from "../routing/resolveTrafficRoute.ts";
import { TrafficLog } from "../traffic-log/TrafficLog.ts";
import { createPortSource } from "./createPortSource.ts";
import { ProxyManager, type ProxyManagerOptions } from "./ProxyManager.ts";
import { listenUntilTestEnds } from "./proxy.fixture.ts";
import { HostResolver } from "./upstream/HostResolver.ts";

// Only for their certificate, with which each test plays a point of presence of its own.
const services = await startLocalServices();
afterAll(() => services.close());
const extraCaPath = await services.rootCertificatePath();
const { key, cert } = JSON.parse(readFileSync(join(services.dir, "tls.json"), "utf8"));

const ESTABLISHED = "HTTP/1.1 200 Connection Established\r\nProxy-Agent: korvane-local/1.0\r\n\r\n";
const BAD_GATEWAY = "HTTP/1.1 502 Bad Gateway\r\n\r\n";
const config: RoutingConfig = {
  version: 3,
  defaultAction: "PROXY",
  rules: [{ id: "d:direct.example", type: "DOMAIN", value: "direct.example", action: "DIRECT" }],
};

const resolvingTo = (...addresses: string[]) => new HostResolver({ lookup: async () => addresses });
const echo = (socket: Socket) => void socket.write("HTTP/1.1 200 OK\r\n\r\n", () => socket.pipe(socket));

async function startProxy(options: Partial<ProxyManagerOptions> = {}, answerConnect: (socket: Socket) => void = echo) {
  const heads: string[] = [];
  const popServer = createTlsServer({ key, cert }, (socket) => {
    socket.on("error", () => {});
    socket.once("data", (head) => {
      heads.push(String(head));
      answerConnect(socket);
    });
  });
  const pop = { host: "localhost", port: await listenUntilTestEnds(popServer), token: "first" };
  const trafficLog = new TrafficLog();
  const log = vi.fn<LogBrowserMode>();
  const own = { trafficLog, logBrowserMode: log, extraCaPath, nextPort: () => 0 };
  const directHere = { directResolver: resolvingTo("127.0.0.1"), isDirectTarget: () => true };
  const proxies = new ProxyManager({ ...own, ...directHere, ...options });
  onTestFinished(() => proxies.stopAll());
  const routing = { config, source: "remote" as const, version: 3, current: true };
  const port = await proxies.start("s1", pop, () => ({ ...routing }));

  function tunnelTo(target: string, earlyBytes = "") {
    const socket = connect({ port, host: "127.0.0.1", allowHalfOpen: true }).setEncoding("latin1");
    onTestFinished(() => void socket.destroy());
    let received = "";
    socket.on("data", (chunk) => (received += chunk)).on("error", () => {});
    socket.write(`CONNECT ${target} HTTP/1.1\r\nHost: ${target}\r\n\r\n${earlyBytes}`);
    const all = new Promise<string>((resolve) => {
      socket.on("end", () => resolve(received)).on("close", () => resolve(received));
    });
    return { socket, all, hasReceived: (expected: string) => expect.poll(() => received, PATIENT).toBe(expected) };
  }

  const latest = () => trafficLog.snapshot().entries[0];
  return {
    proxies,
    pop,
    port,
    heads,
    routing,
    trafficLog,
    tunnelTo,
    expectEntry: (expected: object) => expect.poll(latest, PATIENT).toMatchObject(expected),
    warnings: () => log.mock.calls.filter(([level]) => level === "warn").map(([, ...line]) => line),
  };
}

const PATIENT = { timeout: 10_000, interval: 10 };

async function startTarget(serve: (socket: Socket) => void): Promise<string> {
  return `direct.example:${await listenUntilTestEnds(createServer({ allowHalfOpen: true }, serve))}`;
}

describe("a tunnel", () => {
  test("loses no byte that comes together with either head, and is logged once", async () => {
    const greet = (socket: Socket) => socket.write("HTTP/1.1 200 OK\r\n\r\nhello,", () => socket.pipe(socket));
    const { tunnelTo, heads, trafficLog, expectEntry, warnings } = await startProxy({}, greet);
    const heard = vi.fn();
    trafficLog.subscribe(({ status }) => heard(status));
    const { socket, hasReceived, all } = tunnelTo("shop.example:443", "early,");
    await hasReceived(`${ESTABLISHED}hello,early,`);
    socket.end("late");

    expect(await all).toBe(`${ESTABLISHED}hello,early,late`);
    expect(heads).toEqual([
      "CONNECT shop.example:443 HTTP/1.1\r\nHost: shop.example:443\r\nProxy-Authorization: Bearer first\r\n\r\n",
    ]);
    await expectEntry({ status: "completed", statusCode: 200, sentBytes: 10, receivedBytes: 16, route: "PROXY" });
    expect([heard.mock.calls.flat(), warnings()]).toEqual([["pending", "completed"], []]);
  });

  test.each([
    ["shop.example", 443],
    ["shop.example:80", 80],
    ["[2a00::1]:8443", 8443],
  ])("to %s goes to port %i", async (target, port) => {
    const { tunnelTo, heads, expectEntry } = await startProxy();
    await tunnelTo(target).hasReceived(ESTABLISHED);
    await expectEntry({ port });
    expect(heads[0]).toContain(`:${port} HTTP/1.1`);
  });

  test.runIf(process.getuid?.() === 0)("isn't opened for another user of the computer", async () => {
    const { port, heads } = await startProxy();
    const ask = `require("net").connect(${port}, "127.0.0.1").on("error", () => {}).on("data", (data) => console.log(data))
      .write("CONNECT shop.example:443 HTTP/1.1\\r\\n\\r\\n")`;
    const { stdout } = await promisify(execFile)("node", ["-e", ask], { uid: 65_534, gid: 65_534, cwd: "/" });
    expect([stdout, heads]).toEqual(["", []]);
  });

  test("to what is no host and port is refused", async () => {
    const { tunnelTo, trafficLog } = await startProxy();
    for (const target of ["ann@shop.example:443", "shop.example:0", "shop.example:65536", "shop.example:443/a"]) {
      expect(await tunnelTo(target).all).toMatch(/^HTTP\/1.1 400 Bad Request\r\n/);
    }
    expect(trafficLog.snapshot().entries).toEqual([]);
  });

  test("brings the answer to a client that has finished sending", async () => {
    const { tunnelTo, expectEntry } = await startProxy();
    const target = await startTarget((socket) => socket.resume().on("end", () => socket.end("answer")));
    const { socket, all } = tunnelTo(target, "question");
    socket.end();
    expect(await all).toBe(`${ESTABLISHED}answer`);
    await expectEntry({ status: "completed", route: "DIRECT", ruleId: "d:direct.example" });
  });

  test("hands a slow reader the last bytes of a target that has left", async () => {
    const { tunnelTo, expectEntry, trafficLog } = await startProxy();
    const accepted = vi.spyOn(Object.getPrototypeOf(createWebServer()), "emit");
    onTestFinished(() => accepted.mockRestore());
    let target: Socket | undefined;
    const { all, hasReceived } = tunnelTo(await startTarget((socket) => (target = socket.resume())));
    await hasReceived(ESTABLISHED);
    // How much the system takes off a socket's hands can't be known, so the proxy's side is held by hand.
    const towardsClient = accepted.mock.calls.find(([event]) => event === "connect")?.[2] as Socket;
    const write = towardsClient._write.bind(towardsClient);
    const heldWrite = vi.spyOn(towardsClient, "_write").mockImplementation(() => {});
    await once(target?.end("the end") as Socket, "close");
    await new Promise(setImmediate);

    expect(trafficLog.snapshot().entries).toMatchObject([{ status: "pending" }]);
    for (const call of heldWrite.mock.calls) write(...call);
    expect(await all).toBe(`${ESTABLISHED}the end`);
    await expectEntry({ status: "completed", receivedBytes: 7 });
  });

  test("that the browser resets has ended well; one that the target resets has failed", async () => {
    const { tunnelTo, expectEntry, warnings } = await startProxy();
    const target = await startTarget((socket) => socket.on("data", () => socket.resetAndDestroy()));
    const left = tunnelTo(target);
    await left.hasReceived(ESTABLISHED);
    left.socket.resetAndDestroy();
    await expectEntry({ status: "completed", statusCode: 200 });
    expect(warnings()).toEqual([]);

    await tunnelTo(target, "boo").all;
    await expectEntry({ status: "failed", statusCode: 200, error: "target: connection_reset (ECONNRESET)" });
    expect(warnings()).toMatchObject([
      ["[browser-mode/network] proxy request failed", { networkStage: "tunnel", hostname: "direct.example" }],
      ["[browser-mode/network] tunnel closed", { tunnelOutcome: "failed", initialDataBytes: 3 }],
    ]);
  });

  test("on either road shows a sign of life when quiet, so that no router forgets it", async () => {
    const ports: (number | undefined)[] = [];
    const serve = (socket: Socket) => {
      ports.push(socket.remotePort);
      echo(socket);
    };
    const { tunnelTo } = await startProxy({}, serve);
    await Promise.all(["shop.example:443", await startTarget(serve)].map((target) => tunnelTo(target, "a").socket));
    // The system numbers a connection's pending timer: 02 is that of the next keep-alive.
    const timers = () => {
      const connections = readFileSync("/proc/net/tcp", "utf8");
      const row = (port = 0) => new RegExp(`: \\w+:${port.toString(16).padStart(4, "0")} \\S+ 01 \\S+ (\\d+):`, "i");
      return ports.map((port) => row(port).exec(connections)?.[1]);
    };
    await expect.poll(timers, PATIENT).toEqual(["02", "02"]);
  });

  test("goes on when the token is renewed, and the next one has the new token", async () => {
    const { proxies, pop, tunnelTo, heads } = await startProxy();
    const open = tunnelTo("shop.example:443");
    await open.hasReceived(ESTABLISHED);
    expect([proxies.update("s1", { ...pop, token: "second" }), proxies.update("s2", pop)]).toEqual([true, false]);
    await tunnelTo("shop.example:443").hasReceived(ESTABLISHED);
    open.socket.write("still");
    await open.hasReceived(`${ESTABLISHED}still`);
    expect(heads[1]).toContain("Bearer second");
  });
});

describe("a point of presence", () => {
  test.each<[string, string, (socket: Socket) => void, Partial<ProxyManagerOptions>?]>([
    ["refuses", "pop_connect (POP_HTTP_STATUS)", (socket) => socket.write("HTTP/1.1 407 No\r\n\r\n")],
    ["speaks no HTTP", "pop_connect (POP_HTTP_STATUS)", (socket) => socket.write("200\r\n\r\n")],
    ["never ends its head", "connect", (socket) => socket.write("x".repeat(70_000))],
    ["hangs up in its head", "connect", (socket) => socket.end("HTTP/1.1 200")],
    ["hangs", "timeout (ETIMEDOUT)", () => {}, { popIdleTimeoutMs: 50 }],
    ["has no address", "dns (ENOTFOUND)", echo, { popResolver: resolvingTo("no address") }],
    ["isn't there", "connection_refused (ECONNREFUSED)", echo, { popResolver: resolvingTo("127.0.0.2") }],
  ])("that %s gives 502 and %j", async (_what, error, answer, options) => {
    const { tunnelTo, expectEntry, warnings } = await startProxy(options, answer);
    expect(await tunnelTo("shop.example:443").all).toBe(BAD_GATEWAY);
    await expectEntry({ status: "failed", statusCode: 502, error });
    expect(warnings()).toMatchObject([[expect.any(String), { networkStage: "route_connect", statusCode: 502 }]]);
  });

  test("that refuses a token which has ended is asked again with the new one, for which its requests ask together", async () => {
    const renewToken = vi.fn(async (_storeId: string) => {});
    const { proxies, pop, tunnelTo, heads } = await startProxy({ renewToken }, (socket) =>
      heads.at(-1)?.includes("Bearer new") ? echo(socket) : socket.write("HTTP/1.1 407 No\r\n\r\n"),
    );
    expect(await tunnelTo("shop.example:443").all).toBe(BAD_GATEWAY);
    renewToken.mockImplementation(async () => {
      await sleep(100);
      proxies.update("s1", { ...pop, token: "new" });
    });
    await Promise.all([1, 2].map(() => tunnelTo("shop.example:443").hasReceived(ESTABLISHED)));
    expect(renewToken.mock.calls).toEqual([["s1"], ["s1"]]);
  });

  test.each(["pop.example", "other.localhost"])("at %s whose certificate doesn't hold gets no token", async (host) => {
    const { proxies, pop, tunnelTo, heads } = await startProxy({ popResolver: resolvingTo("127.0.0.1") });
    proxies.update("s1", { ...pop, host });
    expect([await tunnelTo("shop.example:443").all, heads]).toEqual([BAD_GATEWAY, []]);
  });
});

describe("a DIRECT rule", () => {
  test("doesn't lead into the user's own network, nor to the point of presence instead", async () => {
    const directResolver = resolvingTo("127.0.0.1", "10.0.0.5", "::ffff:127.0.0.1");
    const { tunnelTo, expectEntry, heads } = await startProxy({ directResolver, isDirectTarget: undefined });
    const reached = vi.fn();
    expect(await tunnelTo(await startTarget(reached)).all).toBe(BAD_GATEWAY);
    await expectEntry({ status: "failed", route: "DIRECT", error: "connect" });
    expect([reached.mock.calls, heads]).toEqual([[], []]);
  });

  test("tries the host's other addresses, and looks it up anew once all have failed", async () => {
    const lookup = vi.fn(async () => ["127.0.0.2", "127.0.0.1"]).mockResolvedValueOnce(["127.0.0.2", "127.0.0.3"]);
    const { tunnelTo, expectEntry } = await startProxy({ directResolver: new HostResolver({ lookup }) });
    const target = await startTarget((socket) => socket.end("here"));
    expect(await tunnelTo(target).all).toBe(BAD_GATEWAY);
    await expectEntry({ error: "connection_refused (ECONNREFUSED)" });
    expect(await tunnelTo(target).all).toBe(`${ESTABLISHED}here`);
  });

  test("no longer holds when the company is left during the look-up", async () => {
    async function lookup() {
      proxy.routing.current = false;
      return ["127.0.0.1"];
    }
    const proxy = await startProxy({ directResolver: new HostResolver({ lookup }) });
    expect(await proxy.tunnelTo(await startTarget(() => {})).all).toBe(BAD_GATEWAY);
    await proxy.expectEntry({ error: "routing (ROUTING_CONTEXT_CHANGED)" });
  });
});

describe("a plain request", () => {
  async function startWithSite(serve: RequestListener) {
    const site = createWebServer(serve);
    const url = `http://direct.example:${await listenUntilTestEnds(site)}/orders?page=2`;
    const proxy = await startProxy();
    function send({ path = url, body = "", headers = {} } = {}) {
      const method = body ? "POST" : "GET";
      const sent = request({ host: "127.0.0.1", port: proxy.port, method, path, headers, agent: false }).end(body);
      const answer = new Promise<IncomingMessage>((resolve) => sent.on("response", resolve).on("error", () => {}));
      return { sent, answer };
    }
    return { ...proxy, site, url, send };
  }

  test("arrives as it was sent, and its answer too, also when that is the site's own failure", async () => {
    const { send, expectEntry, warnings } = await startWithSite(async (incoming, response) => {
      const seen = [incoming.method, incoming.url, incoming.rawHeaders[0], await text(incoming)];
      response.writeHead(503, { "Set-Cookie": ["a=1", "b=2"] }).end(seen.join(" "));
    });
    const answer = await send({ body: "sku=1", headers: { "X-oDD": "1" } }).answer;
    expect([answer.statusCode, answer.headers["set-cookie"]]).toEqual([503, ["a=1", "b=2"]]);
    expect(await text(answer)).toBe("POST /orders?page=2 X-oDD sku=1");
    await expectEntry({ protocol: "HTTP", status: "completed", statusCode: 503, sentBytes: 5, receivedBytes: 31 });
    expect(warnings()).toMatchObject([[expect.any(String), { errorCategory: "upstream_http" }]]);
    expect((await send({ path: "/not-absolute" }).answer).statusCode).toBe(400);
  });

  test("doesn't show the site that it came through a proxy", async () => {
    const { port, url } = await startWithSite(({ rawHeaders }, response) => void response.end(rawHeaders.join(" ")));
    const browser = connect(port, "127.0.0.1");
    onTestFinished(() => void browser.destroy());
    browser.write(`GET ${url} HTTP/1.1\r\nHost: a\r\nProxy-Connection: keep-alive\r\nAccept: b\r\n\r\n`);
    await expect.poll(() => String(browser.read() ?? ""), PATIENT).toContain("Host a Connection keep-alive Accept b");
  });

  test("whose answer breaks off doesn't look whole", async () => {
    const { send, expectEntry } = await startWithSite((_, response) =>
      response.write("half", () => response.destroy()),
    );
    await expect(text(await send().answer)).rejects.toMatchObject({ code: "ECONNRESET" });
    await expectEntry({ status: "failed", receivedBytes: 4 });
  });

  test.each([
    ["nothing", ""],
    ["a status that can't be passed on", "HTTP/1.1 099 Odd\r\nContent-Length: 9\r\n\r\n"],
    ["another protocol", "HTTP/1.1 101 Switching\r\nConnection: upgrade\r\nUpgrade: x\r\n\r\n"],
  ])("answered with %s gets 502", async (_what, raw) => {
    const { send, expectEntry } = await startWithSite(({ socket }) => socket.end(raw));
    expect((await send().answer).statusCode).toBe(502);
    await expectEntry({ status: "failed", statusCode: 502 });
  });

  test("that the browser gives up is given up at the site", async () => {
    const { send, site, expectEntry } = await startWithSite(() => {});
    const { sent } = send();
    const [, response] = await once(site, "request");
    sent.destroy();
    await once(response, "close");
    await expectEntry({ status: "failed", error: "request_cancelled" });
  });
});

describe("a store's proxy", () => {
  test("that stops ends what is open and what is opening, without a word of failure", async () => {
    const atPop: Socket[] = [];
    const directResolver = new HostResolver({ lookup: () => new Promise(() => {}), timeoutMs: 600_000 });
    const answerFirstOnly = (socket: Socket) => atPop.push(socket) === 1 && echo(socket);
    const { proxies, port, tunnelTo, trafficLog, warnings } = await startProxy({ directResolver }, answerFirstOnly);
    const open = tunnelTo("open.example:443");
    await open.hasReceived(ESTABLISHED);
    const opening = [tunnelTo("waiting.example:443"), tunnelTo("direct.example:443")];
    await expect.poll(() => [atPop.length, trafficLog.summary().direct], PATIENT).toEqual([2, 1]);
    proxies.stop("s1", "user_request");

    expect(await Promise.all([open, ...opening].map(({ all }) => all))).toEqual([ESTABLISHED, "", ""]);
    await expect.poll(() => atPop.map(({ destroyed }) => destroyed), PATIENT).toEqual([true, true]);
    const never = { status: "failed", statusCode: null, error: "tunnel_closed_before_established" };
    expect(trafficLog.snapshot().entries).toMatchObject([never, never, { status: "completed" }]);
    expect([warnings(), proxies.getPort("s1")]).toEqual([[], undefined]);
    await expect(once(connect(port, "127.0.0.1"), "connect")).rejects.toMatchObject({ code: "ECONNREFUSED" });
  });

  test("passes over a taken port, keeps its own while it runs, and never has one again", async () => {
    const taken = await listenUntilTestEnds(createServer());
    let next = taken;
    const { proxies, pop, port } = await startProxy({ nextPort: () => next++ });
    expect(port).toBeGreaterThan(taken);
    expect([await proxies.start("s1", pop), proxies.getPort("s1")]).toEqual([port, port]);

    proxies.stop("s1");
    const overtaken = proxies.start("s1", pop);
    proxies.stop("s1");
    const again = proxies.start("s1", pop);
    await expect(overtaken).rejects.toMatchObject({ code: "RUNTIME_CLOSED" });
    expect(await again).toBeGreaterThan(port + 1);
    expect(proxies.getPort("s1")).toBe(await again);
  });

  test("has a port that no earlier run's browser knows", () => {
    const path = join(temporaryFolder(), "browser-mode", "last-port.json");
    const firstRun = createPortSource(path);
    expect([firstRun(), firstRun(), createPortSource(path)()]).toEqual([21_001, 21_002, 21_003]);
    for (const stored of ["30999", "80", "damaged"]) {
      writeFileSync(path, stored);
      expect(createPortSource(path)()).toBe(21_001);
    }
  });
});
