/*
 * Answers for the stores of a company: which there are, whether a member may use one, and the
 * cookies, passkeys, one-time code and login page rules that go with signing in. The records are
 * found in `world.state.stores` and changed in place. Cookie calls reach their environment through
 * `envOf`, which asks for a permitted store; passkey calls go through `envOfSession`, which also
 * asks for a runtime session of that same environment.
 */
import { ManagedPasskey, nonBlankText, openRecord, z } from "@korvane/protocol";
import { json, Refusal } from "../http/answers.ts";
import { forMember, type MemberCall, type Service } from "../http/routing.ts";
import {
  activeSessionCount,
  findSession,
  refusalReason,
  requireEnv,
  requirePermittedStore,
  requireStore,
} from "../stores/storeAccess.ts";

export const BROWSER_MANAGEMENT = "/browser/v1/browser-management";
/**
 * The wildcard here is the store, so in routes that go on to an environment, that one is
 * `wildcards[1]`.
 */
const STORE = `${BROWSER_MANAGEMENT}/shops/*`;

const OfSession = openRecord({ runtimeSessionId: nonBlankText, loginAccount: nonBlankText });
const NewPasskey = OfSession.extend({ passkey: ManagedPasskey });
const ValiditySnapshot = OfSession.extend({ rpId: nonBlankText, validCredentialIds: z.array(nonBlankText) });

/** The company's stores, and what is kept for signing in to them. */
export const storeService: Service = {
  name: "browser-management",
  host: "api",
  routes: {
    [`GET ${BROWSER_MANAGEMENT}/shops`]: forMember(listStores),
    [`GET ${STORE}/access-check`]: forMember(checkAccess),
    [`GET ${STORE}/envs/*/cookies`]: forMember(readCookies),
    [`PUT ${STORE}/envs/*/cookies`]: forMember(replaceCookies),
    [`POST ${STORE}/environments/*/passkeys`]: forMember(keepPasskey),
    [`POST ${STORE}/environments/*/passkeys/validity-snapshot`]: forMember(retirePasskeys),
    [`GET ${STORE}/totp/code`]: forMember(readOneTimeCode),
    [`GET ${BROWSER_MANAGEMENT}/autofill-rules`]: forMember(describeLoginPages),
  },
};

function listStores({ world, request, member }: MemberCall) {
  // The parameter must be there and be exactly "true"; other values are refused.
  request.requireQuery(openRecord({ assignedToMe: z.literal("true") }));
  const stores = Object.entries(world.state.stores).filter(([, store]) => store.company === member.company);
  // Environments without an IP are listed too, with null for its id, address and region. The login
  // password is left out here and goes out with the launch configuration.
  const shops = stores.map(([shopId, { name, platform, site, loginAccount, envs }]) => ({
    shopId,
    shopName: name,
    platform,
    site,
    loginAccount,
    envs: Object.entries(envs).map(([envId, { launchable, ip, concurrencyLimit }]) => ({
      envId,
      launchable,
      boundIpId: ip?.id ?? null,
      boundIp: ip?.address ?? null,
      boundIpRegion: ip?.region ?? null,
      boundIpExpiresAt: ip && new Date(ip.expiresAt).toISOString(),
      activeSessionCount: activeSessionCount(world, shopId, envId),
      concurrencyLimit,
    })),
  }));
  return json({ shops });
}

function checkAccess(call: MemberCall) {
  // `requireStore` is used instead of `requirePermittedStore` so that a refusal can be reported as
  // `authorized: false` with its reason.
  const reason = refusalReason(call.world, requireStore(call).store);
  return json({ authorized: !reason, reason });
}

function readCookies(call: MemberCall) {
  const { cookies } = envOf(call);
  // An empty list that was stored is still an object and is returned, so 404 means that nothing
  // was ever stored.
  if (!cookies) throw new Refusal(404, "NOT_FOUND", "No cookies have been stored yet.");
  return json(cookies);
}

function replaceCookies(call: MemberCall) {
  const { cookies } = call.request.requireBody(openRecord({ cookies: z.array(z.unknown()) }));
  // The new list takes the place of the old one without merging. The same object is kept and
  // answered, so the caller learns the `updatedAt` that a later read will show.
  const stored = { cookies, updatedAt: call.world.isoNow() };
  envOf(call).cookies = stored;
  return json(stored);
}

function keepPasskey(call: MemberCall) {
  const { runtimeSessionId, passkey } = call.request.requireBody(NewPasskey);
  const { authenticatorName, credentialId } = passkey;
  const env = envOfSession(call, runtimeSessionId);
  // A passkey sent again replaces the one with the same credential id, and is "managed" afterwards
  // even if it had been retired.
  const others = env.passkeys.filter((kept) => kept.passkey.credentialId !== credentialId);
  env.passkeys = [...others, { passkey, status: "managed" }];
  // The id and time are only for the answer; what is kept is the passkey and its status, and later
  // calls go by the credential id.
  const [passkeyId, createdAt] = [call.world.nextId("k"), call.world.isoNow()];
  return json({ passkey: { passkeyId, authenticatorName, credentialId, status: "managed", createdAt } });
}

/** Those that the site no longer takes aren't handed out again. */
function retirePasskeys(call: MemberCall) {
  const { runtimeSessionId, rpId, validCredentialIds } = call.request.requireBody(ValiditySnapshot);
  // Pages write an id in Base64url, DevTools in Base64.
  const bytesOf = (id: string) => Buffer.from(id, "base64").toString("hex");
  // Compared as hex of the decoded bytes, because Node's decoder takes both alphabets: "-_8" and
  // "+/8=" both become "fbff".
  const valid = validCredentialIds.map(bytesOf);
  // A snapshot speaks for one site, so passkeys with another `rpId` must stay out of it.
  const ofSite = envOfSession(call, runtimeSessionId).passkeys.filter(({ passkey }) => passkey.rpId === rpId);
  const known = ofSite.map(({ passkey }) => bytesOf(passkey.credentialId));
  // Those already invalid aren't counted again. If A and B are managed and the snapshot lists A
  // and C, B is retired and C is unknown, so both counts are 1.
  const retired = ofSite.filter(
    ({ passkey, status }) => status === "managed" && !valid.includes(bytesOf(passkey.credentialId)),
  );
  // These are the stored objects themselves, so the change lasts, and the launch configuration
  // leaves them out from now on.
  for (const kept of retired) kept.status = "invalid";
  // `known` includes retired passkeys, so one that turns up in a snapshot isn't counted as
  // unknown; it doesn't become managed again either.
  const unknownCredentialCount = valid.filter((id) => !known.includes(id)).length;
  return json({ managedToInvalid: retired.length, unknownCredentialCount });
}

function readOneTimeCode(call: MemberCall) {
  const code = requirePermittedStore(call).store.oneTimeCode;
  if (!code) throw new Refusal(404, "NOT_FOUND", "The store has no one-time codes.");
  return json({ code });
}

/** One platform has rules, the same for all its sites. */
function describeLoginPages({ request }: MemberCall) {
  const { platform } = request.requireQuery(openRecord({ platform: nonBlankText }));
  if (platform !== "amazon") throw new Refusal(404, "NOT_FOUND", "The platform has no login rules.");
  // Gives one pattern for each of the two domains, with any subdomain, so a path is written just
  // once.
  const pages = (path: string) => ["amazon.com", "amazon.de"].map((domain) => `https://*.${domain}${path}`);
  const actions = [
    { type: "fill", selector: "#account", field: "loginAccount" },
    { type: "fill", selector: "#password", field: "loginPassword" },
  ];
  const rules = {
    login: { urlPatterns: pages("/ap/signin"), steps: [{ key: "login", actions }] },
    twoFactor: { urlPatterns: pages("/ap/code"), selector: "#code" },
  };
  return json({ platform, version: "1", updatedAt: "2025-06-02", rules });
}

function envOf(call: MemberCall) {
  return requireEnv(requirePermittedStore(call).store, call.wildcards[1]);
}

function envOfSession(call: MemberCall, sessionId: string) {
  // A session that isn't found and one of another environment get the same 403. The store's own
  // permission is checked after that, in `envOf`.
  if (findSession(call, sessionId)?.env === call.wildcards[1]) return envOf(call);
  throw new Refusal(403, "PERMISSION_DENIED", "The runtime session is not one of this environment.");
}
