/*
 * Opens, describes, keeps alive and ends the sessions in which members use a store's environments.
 * Opening takes one of the places that the environment's concurrency limit allows, the launch
 * configuration then issues a proxy token for the session, heartbeats renew its `seenAt`, and
 * releasing it deletes it. The sessions live in `world.state.runtimeSessions`; in the routes that
 * concern an existing one, its id is the second wildcard after the store's.
 */
import { dateTime, nonBlankText, openRecord, z } from "@korvane/protocol";
import { json, NO_CONTENT, Refusal } from "../http/answers.ts";
import { forMember, type MemberCall, type Service } from "../http/routing.ts";
import { demoPluginEntry } from "../stores/demoPlugin.ts";
import {
  activeSessionCount,
  findSession,
  refusalReason,
  requireEnv,
  requirePermittedStore,
  requireStore,
} from "../stores/storeAccess.ts";
import { BROWSER_MANAGEMENT } from "./stores.ts";

const SESSIONS = `${BROWSER_MANAGEMENT}/shops/*/runtime-sessions`;

/**
 * Both times are required for a launch as well as for a close.
 */
const AccessEvent = openRecord({
  runtimeSessionId: nonBlankText,
  eventType: z.enum(["launch", "close"]),
  shopId: nonBlankText,
  envId: nonBlankText,
  startedAt: dateTime,
  endedAt: dateTime,
});

/** A launch configuration sends its reader to the TLS port, so it waits until the port's root is there to be read. */
export function createRuntimeSessionService(whenRootIsWritten: () => Promise<unknown>): Service {
  return {
    name: "browser-management",
    host: "api",
    routes: {
      [`POST ${SESSIONS}`]: forMember(openSession),
      [`GET ${SESSIONS}/*/launch-config`]: forMember((call) => whenRootIsWritten().then(() => describeLaunch(call))),
      [`POST ${SESSIONS}/*/heartbeat`]: forMember(keepSession),
      [`DELETE ${SESSIONS}/*`]: forMember(releaseSession),
      [`POST ${BROWSER_MANAGEMENT}/runtime/access-events`]: forMember(({ request }) => {
        // The event is checked for its shape and then dropped.
        request.requireBody(AccessEvent);
        return NO_CONTENT;
      }),
    },
  };
}

function openSession(call: MemberCall) {
  const { world, request, member } = call;
  const { storeId, store } = requirePermittedStore(call);
  const { envId } = request.requireBody(openRecord({ envId: nonBlankText }));
  const { launchable, concurrencyLimit: limit } = requireEnv(store, envId);
  if (!launchable) throw new Refusal(403, "PERMISSION_DENIED", "The environment can't be launched.");
  const current = activeSessionCount(world, storeId, envId);
  // With a limit of 2 and two active sessions, a third call gets 409 with `current` 2 and `limit`
  // 2. Nothing is awaited between this count and the storing of the session, so two calls can't
  // both take the last place.
  if (current >= limit) return json({ code: "SESSION_LIMIT_EXCEEDED", details: { current, limit } }, 409);

  const sessionId = world.nextId("r");
  // `proxyTokens` starts empty; each request for the launch configuration adds one.
  const session = { store: storeId, env: envId, account: member.account, seenAt: world.now(), proxyTokens: {} };
  world.state.runtimeSessions[sessionId] = session;
  return json({ sessionId, shopId: storeId, envId });
}

function describeLaunch(call: MemberCall) {
  const { world, member } = call;
  const { storeId, store } = requirePermittedStore(call);
  const session = requireSession(call);
  // The environment comes from the session, as the path names only the store and the session.
  const env = requireEnv(store, session.env);
  if (refusalReason(world, store, [env])) throw new Refusal(404, "NOT_FOUND", "The device is unbound or has expired.");

  const proxyToken = world.nextSecret("pt");
  // Reckoned after the wait for the root, so that wait doesn't shorten the token's life. The
  // setting is in seconds and the clock in milliseconds: 3600 becomes 3,600,000.
  const expiresAt = world.now() + world.state.proxyTokenSeconds * 1000;
  // Earlier tokens of the session stay in place, each with its own expiry.
  session.proxyTokens[proxyToken] = expiresAt;
  // The store's place in the list, counted from 1, so its launches get the same seed as long as
  // the list keeps its order.
  const seed = Object.keys(world.state.stores).indexOf(storeId) + 1;
  return json({
    identity: { workspaceId: member.company, userId: member.account },
    proxyToken,
    proxyTokenExpiresAt: new Date(expiresAt).toISOString(),
    popEndpoint: { host: "localhost", port: world.state.tlsPort },
    fingerprintConfig: { seed, platform: "linux", timezone: "Europe/London", locale: "en-GB" },
    storeInfo: {
      storeName: store.name,
      platform: store.platform,
      site: store.site,
      location: env.ip?.region,
      ip: env.ip?.address,
      loginUrl: store.loginUrl,
      credentials: { username: store.loginAccount, password: store.loginPassword },
    },
    allowedDomains: store.allowedDomains,
    plugins: store.hasDemoPlugin ? [demoPluginEntry(world)] : [],
    passkeys: env.passkeys.filter(({ status }) => status === "managed").map(({ passkey }) => passkey),
  });
}

/** A session that had lapsed counts again, unless others have taken its place. */
function keepSession(call: MemberCall) {
  const { world } = call;
  const { storeId, store } = requireStore(call);
  const session = findSession(call, call.wildcards[1]);
  // An unknown session is a normal answer here, not a 404 as in the other session routes.
  if (!session) return json({ valid: false, reason: "SESSION_NOT_FOUND" });
  const env = requireEnv(store, session.env);
  const { seenAt } = session;
  // Renewed before counting, so that the session counts itself; that is why the test below is `>`
  // where `openSession` has `>=`. With a limit of 1, a lapsed session that is alone counts 1 and
  // stays valid, but if another has taken the place the count is 2 and it is refused.
  session.seenAt = world.now();
  const isOverLimit = activeSessionCount(world, storeId, session.env) > env.concurrencyLimit;
  // The old time is put back, or the refused session would go on holding a place.
  if (isOverLimit) session.seenAt = seenAt;
  const reason = isOverLimit ? "SESSION_LIMIT_EXCEEDED" : refusalReason(world, store, [env]);
  return json({ valid: !reason, reason });
}

function releaseSession(call: MemberCall) {
  // Throws before the delete, so ending a session a second time gives 404.
  requireSession(call);
  delete call.world.state.runtimeSessions[call.wildcards[1] ?? ""];
  return NO_CONTENT;
}

function requireSession(call: MemberCall) {
  const session = findSession(call, call.wildcards[1]);
  if (!session) throw new Refusal(404, "NOT_FOUND", "The runtime session is unknown or has ended.");
  return session;
}
