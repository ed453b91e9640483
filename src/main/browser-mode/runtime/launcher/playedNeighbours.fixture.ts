import { once } from "node:events";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { BrowserKeys } from "../../network/server/BrowserKeys.ts";
import { createExtensionErrorReportIdentitySync } from "../devtools/extension/createExtensionErrorReportIdentitySync.ts";
import type { NativeStoreLaunchOptions } from "./attemptStoreLaunch.ts";

/**
 * Two small servers. The stores' proxy answers every plain http address itself. The browser server refuses the hosts
 * in `refusedHosts`, and echoes any call that isn't among its `routes`.
 */
export async function playNeighbours() {
  const proxied: string[] = [];
  const refusedHosts = new Set(["refused.test"]);
  const routes = new Map<string, RequestListener>();
  const proxy = await listen((request, response) => {
    proxied.push(String(request.url));
    response.setHeader("content-type", "text/html");
    if (request.url?.endsWith("/sign-in")) response.setHeader("set-cookie", "session=secret; HttpOnly");
    if (request.url?.endsWith("/members")) response.writeHead(401, { "www-authenticate": "Basic" });
    response.end(`<body>${request.url} knows ${request.headers.cookie ?? "nobody"}`);
  });
  const browserServer = await listen(async (request, response) => {
    const { pathname, searchParams } = new URL(String(request.url), "http://server");
    const url = searchParams.get("url") ?? "";
    const route = routes.get(pathname);
    if (route) return route(request, response);
    response.setHeader("content-type", "text/html");
    if (pathname === "/blocked.html") response.end(`<body>Blocked: ${url}`);
    else if (pathname !== "/navigation-policy") response.end(`${request.method} ${request.url} ${await text(request)}`);
    else response.end(JSON.stringify({ allowed: !refusedHosts.has(new URL(url).host) }));
  });
  return {
    proxied,
    refusedHosts,
    routes,
    launcherOptions: {
      getBrowserServerPort: () => browserServer.port,
      browserKeys: new BrowserKeys(),
      identitySync: createExtensionErrorReportIdentitySync(),
      log: createRecordingLogger(),
    },
    storeLaunch: (storeId: string, changes?: Partial<NativeStoreLaunchOptions>): NativeStoreLaunchOptions => ({
      lifecycleId: crypto.randomUUID(),
      storeId,
      companyId: "c1",
      localProxyPort: proxy.port,
      fingerprint: { seed: 1, platform: "windows", timezone: "UTC", locale: "en-US" },
      loginUrl: "http://seller.shop.test/sign-in",
      ...changes,
    }),
    close() {
      proxy.close();
      browserServer.close();
    },
  };
}

async function listen(answer: RequestListener) {
  const server = createServer(answer);
  await once(server.listen(0, "127.0.0.1"), "listening");
  return { port: (server.address() as AddressInfo).port, close: () => server.close().closeAllConnections() };
}
