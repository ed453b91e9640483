/*
 * Sends the App Store's requests and hands back checked records. Answers of the gateway go through
 * `parseAppStoreResponse`, which opens the envelope and throws on a refusal; the look-up of
 * administrators goes to another client, and its answer is checked without an envelope. Optional
 * text filters pass through `withoutBlanks` before they are sent. The methods are wrapped by
 * `createObservedService`, and tests hand in clients of their own.
 */
import { checked, openRecord, textOrNull, z } from "@korvane/protocol";
import { mapValues, omitBy } from "es-toolkit";
import type { ApiClient } from "../../../shell/http/ApiClient.ts";
import { getApiClient } from "../../../shell/http/getApiClient.ts";
import { getGatewayClient } from "../../../shell/http/getGatewayClient.ts";
import { createObservedService } from "../../../shell/operations/observeOperation.ts";
import {
  type AccountAuthState,
  AmazonScAccountPage,
  ComposioAccountPage,
  ComposioAccountQuery,
  LingxingConnectionPage,
  TikTokAccountPage,
} from "./accountRecords.ts";
import { ApplicationDetail, ClientApplicationItem, toEnterpriseApplication } from "./applicationRecords.ts";
import { parseAppStoreResponse } from "./parseAppStoreResponse.ts";
import { fetchStandardAccounts, findAccessibleAppCodes } from "./standardAccounts.ts";

export interface AccountPageQuery {
  currentPage: number;
  pageSize: number;
}

export interface StandardAccountQuery extends AccountPageQuery {
  appCode: string;
  accountName?: string;
  accountEmail?: string;
  marketplaceId?: string;
  initialSyncEnabled?: boolean;
}

export interface TikTokAccountQuery extends AccountPageQuery {
  appId: string;
  accountName?: string;
  authState?: AccountAuthState;
  countryCode?: string;
}

export interface AmazonScAccountQuery extends AccountPageQuery {
  appId: string;
  accountName?: string;
  authState?: AccountAuthState;
  initialSyncEnabled?: boolean;
}

/**
 * A missing `roles` becomes a new empty array for each member, so no two members share one.
 */
const IdentityMember = openRecord({
  memberId: z.string(),
  displayName: textOrNull,
  avatarUrl: textOrNull,
  email: textOrNull,
  phone: textOrNull,
  roles: z.array(z.string()).default(() => []),
});
export type IdentityMember = z.infer<typeof IdentityMember>;
const IdentityMembers = z.array(IdentityMember);
const ManagementMembers = openRecord({ items: IdentityMembers });

/** These report a failure at once. Queries leave that to the cache: see `appStoreQueries.ts`. */
export const appStoreClient = createAppStoreClient();

export function createAppStoreClient({
  client,
  identityClient,
}: {
  client?: ApiClient;
  identityClient?: ApiClient;
} = {}) {
  // Looked up at the call, not here: `appStoreClient` is made while this module loads, and nothing
  // asks for the real clients until a method runs.
  const appStore = () => client ?? getGatewayClient("dunmere-oauth");
  const identity = () => identityClient ?? getApiClient();

  return createObservedService("appstore", {
    async listEnterpriseApps() {
      const answer = await appStore().get("/api/client/app/list");
      const items = parseAppStoreResponse(answer, z.array(ClientApplicationItem), "ClientApplicationListResponse");
      const applications = items.map(toEnterpriseApplication);
      // Counts by status, not by `isMine`: an application that is pending or unactivated isn't
      // counted.
      const myCount = applications.filter(({ userAppStatus }) => userAppStatus === "authorized").length;
      return { total: applications.length, myCount, allCount: applications.length, applications };
    },

    async getApplication(appCode: string) {
      // Encoded so that a code such as `A/B` stays one path segment, `A%2FB`.
      const answer = await appStore().get(`/api/client/app/${encodeURIComponent(appCode)}`);
      return parseAppStoreResponse(answer, ApplicationDetail, "ClientApplicationDetailResponse");
    },

    getAccounts(query: StandardAccountQuery) {
      // `fetchStandardAccounts` picks the path by the code as given, in upper or lower case; the
      // code is also part of the body.
      return fetchStandardAccounts(appStore(), query.appCode, withoutBlanks(query));
    },

    async getComposioAccounts(query: ComposioAccountQuery) {
      // A query that doesn't fit, such as one for page 0, throws here before a request is sent.
      const body = checked(ComposioAccountQuery, query);
      const answer = await appStore().post("/api/client/accounts/composio/list", body);
      return parseAppStoreResponse(answer, ComposioAccountPage);
    },

    async getTikTokAccounts(query: TikTokAccountQuery) {
      const answer = await appStore().post("/api/client/accounts/tiktok/list", withoutBlanks(query));
      return parseAppStoreResponse(answer, TikTokAccountPage, "TikTokAccountPageResponse");
    },

    async getAmazonScAccounts(query: AmazonScAccountQuery) {
      const answer = await appStore().post("/api/client/accounts/amazon-sc/list", withoutBlanks(query));
      return parseAppStoreResponse(answer, AmazonScAccountPage, "AmazonScAccountPageResponse");
    },

    async getLingxingAccounts({ currentPage, pageSize }: AccountPageQuery) {
      // Picks the two fields, so that others on the caller's object don't reach the service.
      const answer = await appStore().post("/api/client/accounts/lingxing/list", { currentPage, pageSize });
      return parseAppStoreResponse(answer, LingxingConnectionPage, "LingxingConnectionPageResponse");
    },

    /** The codes of the applications of which the member can use at least one account. */
    listAccessibleAppCodes: (appCode?: string) => findAccessibleAppCodes(appStore(), appCode),

    /** The administrators who hold a right, for a member who needs to ask one of them. */
    async listResourceManagers(resourceCode: string) {
      const query = new URLSearchParams({ resourceCode: resourceCode.trim() });
      const answer = await identity().get(`/identity/v1/auth/permission-members?${query}`, {
        includeWorkspaceHeader: true,
      });
      // The answer comes as a bare array or as an object with `items`; either way, one unfit
      // member fails the whole call.
      const items = Array.isArray(answer) ? checked(IdentityMembers, answer) : checked(ManagementMembers, answer).items;
      return { status: "ready" as const, items };
    },
  });
}

/** With its texts trimmed: a filter that has none is no filter. */
export function withoutBlanks<Query extends object>(query: Query): Query {
  // `{ accountName: " Main ", accountEmail: " ", initialSyncEnabled: false }` becomes `{
  // accountName: "Main", initialSyncEnabled: false }`. `false`, 0 and `null` stay. A required text
  // that is blank goes too, in spite of the return type, so callers must test it before use.
  const trimmed = mapValues(query, (value) => (typeof value === "string" ? value.trim() : value));
  return omitBy(trimmed, (value) => value === "" || value === undefined) as Query;
}
