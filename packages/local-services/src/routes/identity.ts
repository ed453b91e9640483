/*
 * Handles signing in and out, a member's own profile and companies, and the handoff of a session
 * to the web. A login starts with exchange, which trades a one-time session for tokens, goes on
 * with refresh, and ends with logOut. Those three work for the application without a member; the
 * other routes need one. An account can have a membership in several companies, each with its own
 * member id, and most answers speak of the one the call acts in.
 */
import { nonBlankText, openRecord, strictRecord, z } from "@korvane/protocol";
import { json, NO_CONTENT, Refusal } from "../http/answers.ts";
import { actingAs, type Call, forApplication, forMember, type MemberCall, type Service } from "../http/routing.ts";
import {
  findLoginByRefreshToken,
  issueTokens,
  ONE_TIME_SESSION_MS,
  openLogin,
  redeemLoginSession,
  requireMembership,
} from "../logins.ts";
import type { Member } from "../state.ts";
import { lookUp, type World } from "../World.ts";

const WithRefreshToken = openRecord({ refreshToken: nonBlankText });
const HandoffRequest = WithRefreshToken.extend({
  accessToken: nonBlankText,
  workspaceId: nonBlankText,
  purpose: z.literal("desktop-open-web"),
  targetPath: z.string().startsWith("/"),
});

const ProfileChange = strictRecord({ displayName: nonBlankText.optional(), avatarUrl: z.url().optional() });

export const identityService: Service = {
  name: "identity",
  host: "api",
  routes: {
    "POST /identity/v1/auth/exchange": forApplication(exchange),
    "POST /identity/v1/auth/refresh": forApplication(refresh),
    "POST /identity/v1/auth/logout": forApplication(logOut),
    "GET /identity/v1/auth/me": forMember(describeMember),
    "GET /identity/v1/auth/permission-members": forMember(listHolders),
    "GET /identity/v1/auth/workspaces": forMember(listCompanies),
    "POST /identity/v1/workspaces": forMember(createCompany),
    "GET /identity/v1/workspaces/*/members/me/profile": forMember(showProfile),
    "PATCH /identity/v1/workspaces/*/members/me/profile": forMember(changeProfile),
    "POST /identity/v1/auth/sessions": forMember(createHandoff),
  },
};

function exchange({ world, request }: Call) {
  // The identity comes from the redeemed session, not from the request, so the caller can't choose
  // the account or company here.
  const identity = redeemLoginSession(world, request.requireBody(openRecord({ sessionId: nonBlankText })).sessionId);
  return json({ ...openLogin(world, identity), companyId: identity.company });
}

function refresh({ world, request }: Call) {
  const { refreshToken } = request.requireBody(WithRefreshToken);
  const found = findLoginByRefreshToken(world, refreshToken);
  if (!found) throw new Refusal(401, "REFRESH_TOKEN_EXPIRED", "The refresh token is unknown.");
  const [loginId, login] = found;
  // A login keeps its earlier refresh tokens with the newest last. An older one therefore still
  // finds its login, but is refused as reused, with another code than a token that was never
  // known.
  if (login.refreshTokens.at(-1) !== refreshToken) {
    throw new Refusal(401, "REFRESH_TOKEN_REUSE", "The refresh token has been used before.");
  }
  // Checked before new tokens are issued, so that an account that has lost its membership can't
  // carry on by refreshing.
  requireMembership(world, actingAs(login, request));
  return json(issueTokens(world, loginId, login));
}

function logOut({ world, request }: Call) {
  const found = findLoginByRefreshToken(world, request.requireBody(WithRefreshToken).refreshToken);
  // An unknown token is no error, so signing out twice gives the same answer.
  if (found) delete world.state.logins[found[0]];
  return NO_CONTENT;
}

function describeMember({ world, memberId, member, company }: MemberCall) {
  // The first member of the company with the owner role. If there is none, ownerMemberId is null.
  const owner = Object.entries(world.state.members).find(
    ([, other]) => other.company === member.company && other.roles.includes("owner"),
  );
  // In account, the person's stored fields are spread last, so a stored phone replaces the null.
  return json({
    accountId: member.account,
    workspaceId: member.company,
    memberId,
    account: { id: member.account, phone: null, ...world.state.people[member.account] },
    member: { id: memberId, status: member.status, displayName: member.displayName, avatarUrl: member.avatarUrl },
    workspace: { id: member.company, name: company.name, status: company.status, ownerMemberId: owner?.[0] ?? null },
    roles: member.roles,
    resourceCodes: member.resourceCodes,
    menuTree: [],
    orgUnits: [{ id: "o1", name: "Sales" }],
    businessApps: company.businessApps,
    enterpriseAppScopes: authorizedApplications(world, member.company),
  });
}

/**
 * Both levels must be authorized: first the application, then each of its accounts. An authorized
 * application without such accounts is still listed, with empty lists.
 */
function authorizedApplications({ state }: World, company: string) {
  const applications = Object.entries(lookUp(state.applications, company) ?? {});
  return applications.flatMap(([appCode, { appName, userAppStatus }]) => {
    if (userAppStatus !== "authorized") return [];
    const accounts = (lookUp(state.applicationAccounts, company) ?? [])
      .filter((account) => account.appCode === appCode && account.authState === "authorized")
      .map(({ accountId: id, accountCode, name, aliasName }) => ({ id, tenantId: null, accountCode, name, aliasName }));
    const accountIds = accounts.map(({ id }) => id);
    return { appCode, appName, accountIds, accountCodes: accounts.map(({ accountCode }) => accountCode), accounts };
  });
}

/** The members who hold a right, so that others know whom to ask. */
function listHolders({ world, request, member }: MemberCall) {
  const { resourceCode } = request.requireQuery(openRecord({ resourceCode: nonBlankText }));
  request.requireHeader("x-korvane-workspace-id", member.company);
  // Only colleagues count: a member of another company with the same right is passed over.
  const holders = Object.entries(world.state.members).filter(
    ([, other]) => other.company === member.company && other.resourceCodes.includes(resourceCode),
  );
  const items = holders.map(([memberId, { account, displayName, avatarUrl, roles }]) => {
    const email = lookUp(world.state.people, account)?.email ?? null;
    return { memberId, displayName, avatarUrl, email, phone: null, roles };
  });
  return json({ items });
}

function listCompanies({ world, member }: MemberCall) {
  // Matches by account, not by member id, since each company knows the same person under another
  // member id.
  const own = Object.entries(world.state.members).filter(([, other]) => other.account === member.account);
  return json({ workspaces: own.map(([memberId, membership]) => companySummary(world, memberId, membership)) });
}

function createCompany({ world, request, member }: MemberCall) {
  const { name } = request.requireBody(openRecord({ name: nonBlankText }));
  const [companyId, memberId] = [world.nextId("c"), world.nextId("m")];
  // A copy of the caller's membership, so the account, name and avatar carry over, while company,
  // status, roles and rights are set anew. The membership the caller acts with stays as it was.
  const owner = { ...member, company: companyId, status: "active", roles: ["owner"], resourceCodes: ["role:manage"] };
  world.state.companies[companyId] = { name, status: "active", businessApps: [] };
  world.state.members[memberId] = owner;
  return json(companySummary(world, memberId, owner));
}

function showProfile({ member, wildcards: [companyId] }: MemberCall) {
  // The company in the path must be the one the call acts in, even if the account belongs to both.
  if (companyId !== member.company) throw new Refusal(403, "PERMISSION_DENIED", "This is another company's profile.");
  const { displayName, avatarUrl, status } = member;
  return json({ displayName, avatarUrl, status });
}

function changeProfile(call: MemberCall) {
  const change = call.request.requireBody(ProfileChange);
  // Comes before the change is stored, because showProfile refuses another company's path by
  // throwing. It is given a merged copy, so the answer already shows the new values and a refusal
  // leaves the member untouched.
  const answer = showProfile({ ...call, member: { ...call.member, ...change } });
  // Writes into the member record itself. A field that wasn't sent isn't in change and keeps its
  // value.
  Object.assign(call.member, change);
  return answer;
}

function createHandoff({ world, request, member }: MemberCall) {
  const { workspaceId, targetPath } = request.requireBody(HandoffRequest);
  // The company is the one named in the body, which can differ from the one the call acts in. That
  // is why its membership has to be checked separately.
  const identity = { account: member.account, company: workspaceId };
  requireMembership(world, identity);
  if (targetPath.startsWith("/erp/restricted/")) {
    throw new Refusal(403, "PERMISSION_DENIED", "The member may not open this page.");
  }
  const sessionId = world.nextSecret("hs");
  // The session holds the account, company and page, and is valid only for a limited time by the
  // world's clock.
  world.state.handoffs[sessionId] = { ...identity, targetPath, expiresAt: world.now() + ONE_TIME_SESSION_MS };
  return json({ sessionId });
}

/**
 * Name and status are undefined if the state has no such company.
 */
function companySummary(world: World, memberId: string, member: Member) {
  const company = world.state.companies[member.company];
  return { id: member.company, name: company?.name, status: company?.status, memberId };
}
