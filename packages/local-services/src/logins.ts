/*
 * Takes a user from a one-time login session to a pair of tokens, and from an access token back to
 * the login and company behind it. A session is created, redeemed once for an identity, and
 * `openLogin` turns that into a stored login whose tokens `issueTokens` makes and later renews.
 * Sessions, logins and the signing key live in `world.state`, and time comes from `world.now()`,
 * so changing either affects tokens already handed out.
 */
import { createHmac, randomUUID } from "node:crypto";
import { buildDeepLink, schemeForChannel } from "@korvane/protocol";
import { Refusal } from "./http/answers.ts";
import type { Company, Identity, Login, Member } from "./state.ts";
import { lookUp, useUp, type World } from "./World.ts";

/**
 * The lifetime is the access token's; the refresh token carries none.
 */
export interface Tokens {
  accessToken: string;
  refreshToken: string;
  expiresInSeconds: number;
}

export interface Membership {
  memberId: string;
  member: Member;
  company: Company;
}

export const ONE_TIME_SESSION_MS = 5 * 60_000;
/**
 * Answered before the stored sessions are looked at, so it is neither used up nor expires.
 */
const DEV_LOGIN = { sessionId: "dev-login", identity: { account: "a1", company: "c1" } };

export function createLoginSession(world: World, { account, company }: Identity): string {
  const sessionId = world.nextSecret("ls");
  world.state.loginSessions[sessionId] = { account, company, expiresAt: world.now() + ONE_TIME_SESSION_MS };
  return sessionId;
}

/** What "Continue" on the sign-in page makes. The page's own query names the channel and a state to hand back. */
export function createSignInLink(world: World, identity: Identity, query = new URLSearchParams()) {
  const sessionId = createLoginSession(world, identity);
  const link = buildDeepLink(schemeOf(query), "auth/callback", { sessionId, state: query.get("state") });
  return { sessionId, link };
}

/**
 * With `||` an empty channel parameter counts as "prod" too, just like a missing one.
 */
export function schemeOf(query: URLSearchParams): string {
  return schemeForChannel(query.get("channel") || "prod");
}

export function redeemLoginSession(world: World, sessionId: string): Identity {
  if (sessionId === DEV_LOGIN.sessionId) return DEV_LOGIN.identity;
  const session = useUp(world.state.loginSessions, sessionId, world.now());
  if (!session) throw new Refusal(401, "SESSION_EXPIRED", "The login session is unknown, used or expired.");
  return session;
}

/**
 * Doesn't check membership; that is left to `requireMembership`. The stored object is also the one
 * passed on, so the refresh token added there lands in the state.
 */
export function openLogin(world: World, { account, company }: Identity): Tokens {
  const loginId = randomUUID();
  const login = { account, company, refreshTokens: [] };
  world.state.logins[loginId] = login;
  return issueTokens(world, loginId, login);
}

/** The login's earlier refresh tokens stop working; its earlier access tokens live out their time. */
export function issueTokens(world: World, loginId: string, login: Login): Tokens {
  const refreshToken = world.nextSecret("rt");
  // Earlier tokens stay in the list so that their reuse can be recognised. The last one is the
  // current one.
  login.refreshTokens.push(refreshToken);
  const expiresInSeconds = world.state.accessTokenSeconds;
  // In seconds, while the clock gives milliseconds: at 1,748,851,200,000 with 3600 seconds to
  // live, this is 1,748,854,800.
  const exp = world.now() / 1000 + expiresInSeconds;
  // The count after the push, 1 for a login's first token and 2 for the next, keeps two tokens
  // apart that are issued at the same instant.
  const claims = { sub: login.account, sid: loginId, jti: login.refreshTokens.length, exp };
  const signed = [{ alg: "HS256", typ: "JWT" }, claims]
    .map((part) => Buffer.from(JSON.stringify(part)).toString("base64url"))
    .join(".");
  return { accessToken: `${signed}.${signature(world, signed)}`, refreshToken, expiresInSeconds };
}

/**
 * Finds a login by its outdated tokens as well, so the caller must still tell whether this one is
 * the latest.
 */
export function findLoginByRefreshToken(world: World, refreshToken: string): [string, Login] | undefined {
  return Object.entries(world.state.logins).find(([, login]) => login.refreshTokens.includes(refreshToken));
}

export function readAccessToken(world: World, token: string): { login: Login; expired: boolean } | undefined {
  const [header, payload = "", given] = token.split(".");
  // Comes before the parsing, so only text signed with our key reaches `JSON.parse`.
  if (given !== signature(world, `${header}.${payload}`)) return undefined;
  const { sid, exp }: { sid: string; exp: number } = JSON.parse(Buffer.from(payload, "base64url").toString());
  const login = world.state.logins[sid];
  // Undefined if the login has ended; an expired token still returns its login, so that callers
  // can tell the two apart.
  return login && { login, expired: exp * 1000 <= world.now() };
}

/** Both refusals sign the user out of the application. */
export function requireMembership(world: World, identity: Identity): Membership {
  const company = lookUp(world.state.companies, identity.company);
  const found = Object.entries(world.state.members).find(
    ([, member]) => member.account === identity.account && member.company === identity.company,
  );
  if (!company || !found) throw new Refusal(403, "MEMBER_NOT_FOUND", "The account is not a member of this company.");
  if (company.status === "suspended") throw new Refusal(403, "WORKSPACE_SUSPENDED", "The company is suspended.");
  return { memberId: found[0], member: found[1], company };
}

function signature(world: World, text: string): string {
  return createHmac("sha256", world.state.keys.signing).update(text).digest("base64url");
}
