/*
 * Reads and changes the user's profile in one company, checking either reply against the same
 * schema. A change is also written into the cached identity query, so whatever reads that shows
 * the new name or picture without waiting for a fetch.
 */
import { checked, isSameContext, maybeText, openRecord, z } from "@korvane/protocol";
import type { AccessContext } from "../../../shell/access/AccessContext.ts";
import { identityMeQueryKey } from "../../../shell/access/accessContextQuery.ts";
import { getApiClient } from "../../../shell/http/getApiClient.ts";
import { queryClient } from "../../../shell/operations/queryClient.ts";
import { getSessionScope, type SessionScope } from "../../../shell/state/sessionScope.ts";

const MemberProfile = openRecord({ displayName: maybeText, avatarUrl: maybeText, status: z.string() });
/** Who the user is to the colleagues in one company. */
export type MemberProfile = z.infer<typeof MemberProfile>;

export type ProfileChange = { displayName: string } | { avatarUrl: string };

export async function readMemberProfile({ companyId }: SessionScope): Promise<MemberProfile> {
  return checked(MemberProfile, await getApiClient().get(profilePath(companyId)));
}

/** Resolves with the whole profile as it is then. The account menu shows it, too. */
export async function changeMemberProfile(scope: SessionScope, change: ProfileChange): Promise<MemberProfile> {
  // The client speaks for the company of the moment.
  if (!isSameContext(getSessionScope(), scope)) throw new Error("The user has left this company");
  const profile = checked(MemberProfile, await getApiClient().patch(profilePath(scope.companyId), change));
  // Reached only with an accepted change and a checked reply, so a refused one leaves the cached
  // identity alone.
  await syncProfileIntoAccessContext(scope, profile);
  return profile;
}

async function syncProfileIntoAccessContext({ accountId, companyId }: SessionScope, profile: MemberProfile) {
  const queryKey = identityMeQueryKey(accountId, companyId);
  const { status, displayName = null, avatarUrl } = profile;
  // A missing or blank picture address becomes null: "  " trims to nothing and is stored as null.
  const member = { status, displayName, avatarUrl: avatarUrl?.trim() || null };
  // With nothing cached the updater returns undefined, which leaves the cache empty instead of
  // making half a context.
  queryClient.setQueryData<AccessContext>(
    queryKey,
    (context) => context && { ...context, member: { ...context.member, ...member } },
  );
  // Not awaited, so a save doesn't wait for the refetch. exact spares queries whose keys merely
  // begin with this one.
  void queryClient.invalidateQueries({ queryKey, exact: true });
}

function profilePath(companyId: string): string {
  return `/identity/v1/workspaces/${encodeURIComponent(companyId)}/members/me/profile`;
}
