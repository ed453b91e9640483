import { once } from "node:events";
import { readFileSync } from "node:fs";
import { request } from "node:http";
import { createServer } from "node:https";
import { type AddressInfo, connect, type Socket } from "node:net";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { connect as connectTls, createSecureContext } from "node:tls";
import { startLocalServices } from "@korvane/local-services";
import { fastestMs } from "#shared/fastestMs.fixture.ts";
import { makeRule } from "../routing/routingPack.fixture.ts";
import { TrafficLog } from "../traffic-log/TrafficLog.ts";
import { ProxyManager } from "./ProxyManager.ts";
import { HostResolver } from "./upstream/HostResolver.ts";

const CONNECTIONS = 200;

/** Client, proxy, point of presence and site share this process, so each figure is the work of them all. */
export default async function measure() {
  const services = await startLocalServices();
  const extraCaPath = await services.rootCertificatePath();
  const { key, cert, root } = JSON.parse(readFileSync(join(services.dir, "tls.json"), "utf8"));
  // The same site at the end of all three roads, and its own point of presence.
  const site = createServer({ key, cert }, (_, response) => response.end("page"));
  site.on("connect", (_, socket) => socket.write("HTTP/1.1 200 OK\r\n\r\n", () => site.emit("connection", socket)));
  await once(site.listen(0, "127.0.0.1"), "listening");
  const sitePort = (site.address() as AddressInfo).port;
  const proxies = new ProxyManager({
    trafficLog: new TrafficLog(),
    logBrowserMode() {},
    extraCaPath,
    nextPort: () => 0,
    directResolver: new HostResolver({ lookup: async () => ["127.0.0.1"] }),
    isDirectTarget: () => true,
  });
  const pop = { host: "localhost", port: sitePort, token: "token" };
  const port = await proxies.start("s1", pop, { version: 1, defaultAction: "PROXY", rules: [makeRule("direct.test")] });
  const secureContext = createSecureContext({ ca: root });

  async function tunnelTo(host: string): Promise<Socket> {
    const asked = request({ host: "127.0.0.1", port, method: "CONNECT", path: `${host}:${sitePort}`, agent: false });
    return (await once(asked.end(), "connect"))[1];
  }
  async function readPages(open: () => Promise<Socket>): Promise<void> {
    for (let count = 0; count < CONNECTIONS; count++) {
      const socket = connectTls({ socket: (await open()).setNoDelay(), servername: "localhost", secureContext });
      socket.write("GET / HTTP/1.1\r\nHost: localhost\r\nConnection: close\r\n\r\n");
      if (!(await text(socket)).endsWith("page")) throw new Error("The page didn't arrive");
    }
  }

  const roads = [async () => connect(sitePort, "127.0.0.1"), () => tunnelTo("direct.test"), () => tunnelTo("pop.test")];
  const times = roads.map((): number[] => []);
  try {
    // In alternation, so that the machine's other work slows all alike.
    for (let round = 0; round < 5; round++) {
      for (const [index, open] of roads.entries()) times[index]?.push(await fastestMs(() => readPages(open), 1));
    }
  } finally {
    proxies.stopAll();
    site.close();
    await services.close();
  }
  const [bare, direct, throughPop] = times.map((all) => Math.min(...all));
  const yardstick = { what: "without a proxy", value: bare };
  return [
    { what: "200 new https connections, DIRECT", value: direct, unit: "ms", yardstick, goal: 1.5 },
    { what: "the same through the point of presence", value: throughPop, unit: "ms", yardstick, goal: 2.5 },
  ];
}
