/*
 * Reads the account's companies from the identity API and creates new ones. Both answers go
 * through the same conversion, which settles on one id for each workspace. The query and the
 * mutation build their key from the account id in the same way, so that a creation refreshes that
 * account's list.
 */
import { checked, keepingRecord, nonBlankText, z } from "@korvane/protocol";
import { useMutation, useQuery, useQueryClient } from "@tanstack/react-query";
import { getApiClient } from "../http/getApiClient.ts";
import { useSessionScope } from "../state/sessionScope.ts";

export interface CompanySummary {
  companyId: string;
  name: string;
  memberId: string | null;
  /** A "suspended" company can't be chosen. */
  status: string | null;
  logoUrl: string | null;
}

const REFRESH_MS = 60_000;

const optionalText = nonBlankText.nullish();
/**
 * Any of the ids may be absent, as toCompanySummary picks among them. The name may not: one
 * workspace without it makes the whole list invalid.
 */
const WorkspaceRecord = keepingRecord({
  id: optionalText,
  companyId: optionalText,
  workspaceId: optionalText,
  memberId: optionalText,
  ownerMemberId: optionalText,
  name: nonBlankText,
  status: optionalText,
  logoUrl: optionalText,
});
const WorkspaceList = keepingRecord({ workspaces: z.array(WorkspaceRecord) });

export async function listCompanies(): Promise<CompanySummary[]> {
  const { workspaces } = checked(WorkspaceList, await getApiClient().get("/identity/v1/auth/workspaces"));
  // A workspace without any usable id is left out, since flatMap adds nothing for an empty array.
  return workspaces.flatMap((workspace) => toCompanySummary(workspace) ?? []);
}

export async function createOrganization(name: string): Promise<CompanySummary> {
  const body = { name: checked(nonBlankText, name) };
  const answer = await getApiClient().post("/identity/v1/workspaces", body, { skipCompanyHeader: true });
  const company = toCompanySummary(checked(WorkspaceRecord, answer));
  // The list can skip such a record, but here the caller needs the id to go on.
  if (!company) throw new Error("Created workspace response did not include an id");
  return company;
}

/** Enable it only while the list is on screen: it refreshes every minute. */
export function useCompanyList(enabled: boolean) {
  // Undefined without a session, which keeps the query off even when the caller enables it.
  const accountId = useSessionScope()?.accountId;
  return useQuery({
    queryKey: companyListKey(accountId),
    queryFn: listCompanies,
    enabled: enabled && accountId !== undefined,
    staleTime: REFRESH_MS,
    refetchInterval: REFRESH_MS,
  });
}

export function useCreateOrganization() {
  const queryClient = useQueryClient();
  const queryKey = companyListKey(useSessionScope()?.accountId);
  return useMutation({
    mutationFn: createOrganization,
    // The refresh is not returned, so the mutation finishes without waiting for the new list.
    onSuccess: () => void queryClient.invalidateQueries({ queryKey }),
  });
}

/**
 * The account is part of the key, so one account's cached list is not shown to another.
 */
function companyListKey(accountId = "anonymous") {
  return ["company-switcher", accountId];
}

function toCompanySummary(workspace: z.infer<typeof WorkspaceRecord>): CompanySummary | null {
  // The first id present wins: with a workspaceId of "w2" and an id of "w1", the company is "w2".
  const companyId = workspace.companyId ?? workspace.workspaceId ?? workspace.id;
  const { name, memberId, ownerMemberId = null, status = null, logoUrl = null } = workspace;
  return companyId ? { companyId, name, memberId: memberId ?? ownerMemberId, status, logoUrl } : null;
}
