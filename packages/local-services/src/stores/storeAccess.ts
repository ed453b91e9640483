import { Refusal } from "../http/answers.ts";
import type { MemberCall } from "../http/routing.ts";
import { lookUp, type World } from "../World.ts";
import type { RuntimeSession, Store, StoreEnv } from "./storeRecords.ts";

/** So long after its last heartbeat a session stops counting, or a killed application would use up its store. */
const SESSION_LAPSE_MS = 120_000;

/** The store that the route's first wildcard names. Another company's isn't found. */
export function requireStore({ world, member, wildcards: [storeId = ""] }: MemberCall) {
  const store = lookUp(world.state.stores, storeId);
  if (store?.company !== member.company) throw new Refusal(404, "NOT_FOUND", "The company has no such store.");
  return { storeId, store };
}

/** Like `requireStore`, for what only those may have who may use the store. */
export function requirePermittedStore(call: MemberCall) {
  const found = requireStore(call);
  if (found.store.accessRefused) throw new Refusal(403, "PERMISSION_DENIED", "The member may not use this store.");
  return found;
}

export function requireEnv(store: Store, envId = ""): StoreEnv {
  const env = lookUp(store.envs, envId);
  if (!env) throw new Refusal(404, "NOT_FOUND", "The store has no such environment.");
  return env;
}

/** The caller's own session of that store. */
export function findSession(call: MemberCall, sessionId = ""): RuntimeSession | undefined {
  const { storeId } = requireStore(call);
  const session = lookUp(call.world.state.runtimeSessions, sessionId);
  return session?.store === storeId && session.account === call.member.account ? session : undefined;
}

/** Why none of these environments may run, if that is so. */
export function refusalReason(world: World, store: Store, envs = Object.values(store.envs)): string | undefined {
  if (store.accessRefused) return "ACCESS_REVOKED";
  if (envs.every(({ ip }) => !ip)) return "NO_IP_BOUND";
  return envs.some(({ ip }) => ip && ip.expiresAt > world.now()) ? undefined : "IP_EXPIRED";
}

export function activeSessionCount(world: World, storeId: string, envId: string): number {
  const own = Object.values(world.state.runtimeSessions).filter(
    (session) => session.store === storeId && session.env === envId && !hasLapsed(world, session),
  );
  return own.length + (world.state.stores[storeId]?.envs[envId]?.colleagueSessions ?? 0);
}

/** For the point of presence: the open session that this token was issued to, until the token expires. */
export function sessionOfProxyToken(world: World, token: string): RuntimeSession | undefined {
  const sessions = Object.values(world.state.runtimeSessions);
  return sessions.find(({ proxyTokens }) => (lookUp(proxyTokens, token) ?? 0) > world.now());
}

function hasLapsed(world: World, session: RuntimeSession): boolean {
  return world.now() - session.seenAt > SESSION_LAPSE_MS;
}
