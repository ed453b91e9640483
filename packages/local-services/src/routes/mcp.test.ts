/*
 * Tests the services from outside, over real HTTP and TLS: the making and keeping of certificates,
 * a start with a port in use, and the whole authorization from the button to an expired token.
 * start runs the services and closes them after the test. press plays the browser on the
 * authorization page and returns what the redirect carries, which the tests then trade for a token
 * or compare.
 */
import { createHash } from "node:crypto";
import { once } from "node:events";
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import type { IncomingMessage } from "node:http";
import { request } from "node:https";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { type LocalServices, startLocalServices } from "../index.ts";

/**
 * Nothing has to listen at this address: press reads the redirect but doesn't follow it.
 */
const CLIENT = { client_id: "client-1", redirect_uri: "http://127.0.0.1:9/callback" };
const VERIFIER = "the-verifier";

async function start(dir?: string): Promise<LocalServices> {
  const services = await startLocalServices({ dir });
  onTestFinished(() => services.close());
  return services;
}

/** Presses a button of the page, as a browser that trusts only the services' root. */
async function press(services: LocalServices, decision: string, { origin = services.secureUrl, ...changes } = {}) {
  const code_challenge = createHash("sha256").update(VERIFIER).digest("base64url");
  const query = { ...CLIENT, state: "s1", code_challenge, code_challenge_method: "S256", ...changes };
  const url = `${services.secureUrl}/oauth/authorize?${new URLSearchParams(query)}`;
  // Asking for the path also makes the certificates if there are none yet, so it has to come
  // before the request.
  const ca = readFileSync(await services.rootCertificatePath());
  const headers = { origin, "content-type": "application/x-www-form-urlencoded" };
  // Without a shared agent each press opens its own connection, so none is left over from services
  // that have been closed.
  const { statusCode, headers: answered } = await new Promise<IncomingMessage>((resolve, reject) => {
    request(url, { method: "POST", ca, headers, agent: false }, resolve)
      .on("error", reject)
      .end(`decision=${decision}`);
  });
  // A redirect gives its query as an object, such as a code or an error with the state. Without a
  // redirect, the status is given as text under refused.
  return answered.location ? Object.fromEntries(new URL(answered.location).searchParams) : { refused: `${statusCode}` };
}

test("certificates are made at first need, and a restart keeps them and the port", async () => {
  const dir = mkdtempSync(join(tmpdir(), "korvane-services-"));
  onTestFinished(() => rmSync(dir, { recursive: true, force: true }));
  const first = await start(dir);
  expect(existsSync(join(dir, "ca.pem"))).toBe(false);
  const root = readFileSync(await first.rootCertificatePath(), "utf8");
  // Frees the port for the second start. The hook in start closes these services once more after
  // the test.
  await first.close();
  const second = await start(dir);
  // Succeeds only if the restarted services present a certificate that the root vouches for.
  expect(await press(second, "deny")).toEqual({ state: "s1", error: "access_denied" });
  expect([second.secureUrl, readFileSync(join(dir, "ca.pem"), "utf8")]).toEqual([first.secureUrl, root]);
});

test("a taken TLS port doesn't keep the services from starting", async () => {
  // Starting and closing once yields a port that was free a moment ago, so that the one after it
  // can be occupied on purpose.
  const earlier = await start();
  const port = Number(new URL(earlier.url).port);
  await earlier.close();
  // If another program has the port already, that serves as well.
  const squatter = createServer().on("error", () => {});
  await once(squatter.listen(port + 1, "127.0.0.1"), "listening").catch(() => {});
  onTestFinished(() => void squatter.close());
  // Called directly because start passes on only a directory, so the closing has to be arranged
  // here too.
  const services = await startLocalServices({ port });
  onTestFinished(() => services.close());
  expect(await press(services, "deny")).toMatchObject({ error: "access_denied" });
});

test("a code stays on this machine, works once with its verifier, and its token opens the server for an hour", async () => {
  const services = await start();
  expect(await press(services, "allow", { origin: "http://localhost:1" })).toEqual({ refused: "403" });
  // Object gives the value a loose type, since the parameters of press don't declare redirect_uri.
  expect(await press(services, "allow", Object({ redirect_uri: "http://far.example" }))).toEqual({ refused: "400" });

  async function exchange(code = "", code_verifier = VERIFIER) {
    const body = String(new URLSearchParams({ ...CLIENT, grant_type: "authorization_code", code, code_verifier }));
    const headers = { "content-type": "application/x-www-form-urlencoded" };
    return (await fetch(`${services.url}/oauth/token`, { method: "POST", headers, body })).json();
  }
  // Spends a code of its own, so the exchanges below start with a fresh one.
  expect(await exchange((await press(services, "allow")).code, "guessed")).toMatchObject({ error: "invalid_grant" });
  const { code } = await press(services, "allow");
  const { access_token } = await exchange(code);
  expect(await exchange(code)).toMatchObject({ error: "invalid_grant" });

  const ping = async (token: string) => {
    const init = { method: "POST", headers: { authorization: `Bearer ${token}` }, body: '{"id":1,"method":"ping"}' };
    return (await fetch(`${services.url}/mcp`, init)).status;
  };
  // "constructor" is a name that plain objects inherit, so a lookup that didn't stop at own keys
  // would find something and let it in.
  expect([await ping(access_token), await ping("constructor")]).toEqual([200, 401]);
  // Exactly the lifetime of a token, 3600 seconds, so the last ping also covers the moment of
  // expiry itself.
  services.setClock({ advanceMs: 3_600_000 });
  expect(await ping(access_token)).toBe(401);
});
