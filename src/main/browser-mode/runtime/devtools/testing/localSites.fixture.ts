import { execFileSync } from "node:child_process";
import { createHash, createPublicKey } from "node:crypto";
import { once } from "node:events";
import type { RequestListener } from "node:http";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";

export type LocalSites = Awaited<ReturnType<typeof serveLocalSites>>;

/** One https server on this machine that a browser started with `flags` takes for every host ending in ".test" or ".localhost". */
export async function serveLocalSites() {
  const request = "req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=test -days 1 -keyout -";
  const pem = execFileSync("openssl", request.split(" "), { stdio: "pipe" });
  const publicKey = createPublicKey(pem).export({ type: "spki", format: "der" });
  const routes = new Map<string, RequestListener>();
  const server = createServer({ key: pem, cert: pem }, (request, response) => {
    const url = `https://${request.headers.host}${request.url}`;
    response.setHeader("content-type", "text/html; charset=utf-8");
    const route = routes.get(url);
    if (route) route(request, response);
    else response.end(`served ${url}`);
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  const { port } = server.address() as AddressInfo;
  return {
    flags: [
      `--host-resolver-rules=MAP *.test 127.0.0.1:${port}, MAP *.localhost 127.0.0.1:${port}, MAP * ~NOTFOUND`,
      `--ignore-certificate-errors-spki-list=${createHash("sha256").update(publicKey).digest("base64")}`,
    ],
    /** Returns the address. One that isn't served answers "served" and itself. */
    serve(url: string, answer: string | RequestListener): string {
      routes.set(url, typeof answer === "string" ? (_request, response) => response.end(answer) : answer);
      return url;
    },
    close(): void {
      server.close();
      server.closeAllConnections();
    },
  };
}
