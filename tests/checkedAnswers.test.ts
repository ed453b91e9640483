/*
 * Starts the local services with one of two seeds and sends every member they list through a whole
 * session of the renderer's own clients. The test runs outside a browser, so the page's settings
 * element and the preload's APIs are stubbed as globals. Those stubs, the held token and company,
 * and the app's store are shared, so the members go strictly one after another. Most answers are
 * dropped, because a client that can't read one rejects and the rejection becomes that member's
 * outcome. The outcomes are compared in one go at the end.
 */
import { startLocalServices } from "@korvane/local-services";
import { resolveServiceSettings, toPageSettings } from "@korvane/settings";
import { expect, onTestFinished, test, vi } from "vitest";
import { createIdentityClient } from "../src/main/auth/identityClient.ts";
import {
  fetchDataAssetsCategories,
  fetchDataAssetsOverview,
  queryDatasets,
  queryIncrementRecords,
} from "../src/renderer/pages/appstore/data-assets/dataAssetsClient.ts";
import { appStoreClient } from "../src/renderer/pages/appstore/service/appStoreClient.ts";
import { changeMemberProfile } from "../src/renderer/pages/settings/general/memberProfile.ts";
import {
  readCreditQuota,
  readUsageDistribution,
  readUsageRecords,
} from "../src/renderer/pages/settings/usage/creditUsage.ts";
import { fetchAccessContext } from "../src/renderer/shell/access/accessContextQuery.ts";
import { evaluateAccessContext } from "../src/renderer/shell/access/evaluateAccessContext.ts";
import { createFeedbackSyncHandler } from "../src/renderer/shell/chat-environment/turnFeedback.ts";
import { createOrganization, listCompanies } from "../src/renderer/shell/companies/companyList.ts";
import { getApiClient } from "../src/renderer/shell/http/getApiClient.ts";
import { setCurrentAccessToken, setCurrentCompanyId } from "../src/renderer/shell/http/heldSession.ts";
import { useAppStateStore } from "../src/renderer/shell/state/useAppStateStore.ts";
import { fetchUploadCredentials } from "../src/renderer/shell/uploads/objectStorage.ts";
import { createHandoffUrl } from "../src/renderer/shell/web-admin/webAdminHandoff.ts";

const FEEDBACK = {
  sessionId: "s1",
  turnId: "t1",
  value: "up",
  feedbackSurface: "turn_end",
  terminalStatus: "completed",
} as const;

/**
 * Ids and codes for the detailed reads come from the lists read before them. An empty list
 * therefore skips its loop, and the reads outside the loops still run.
 */
async function readAppStore() {
  const page = { currentPage: 1, pageSize: 10 };
  for (const { appId, appCode, authProvider } of (await appStoreClient.listEnterpriseApps()).applications) {
    await appStoreClient.getApplication(appCode);
    // This one is chosen by how the app signs in, the two below by the app's code, so the checks
    // are independent and not an either-or.
    if (authProvider === "composio") await appStoreClient.getComposioAccounts({ appCode, ...page });
    if (appCode === "AMAZON_SC") await appStoreClient.getAmazonScAccounts({ appId, ...page });
    if (appCode === "TIKTOK") await appStoreClient.getTikTokAccounts({ appId, ...page });
  }
  await fetchDataAssetsOverview("AMAZON_ADS");
  await fetchDataAssetsCategories();
  const everyDataset = { keyword: "", category: "", sort: "NAME", sortOrder: "ASC", pageSize: 50 } as const;
  for (const { datasetUrn } of (await queryDatasets("AMAZON_ADS", everyDataset, 1)).data) {
    await queryIncrementRecords({ datasetUrn, pageNo: 1, pageSize: 5 });
  }
  await appStoreClient.getLingxingAccounts(page);
  await appStoreClient.listAccessibleAppCodes();
  await appStoreClient.listResourceManagers("role:manage");
}

// Each of these clients throws at an answer that fails its record. The client of a further service joins them here.
test.each(["default", "empty"] as const)("the application can read every member's answers: %s seed", async (seed) => {
  vi.spyOn(console, "info").mockImplementation(() => {});
  const services = await startLocalServices({ seed });
  // Registered right after the start, so the services are closed even when a later line throws.
  onTestFinished(() => services.close());
  onTestFinished(() => void vi.unstubAllGlobals());
  const settings = resolveServiceSettings({ env: services.env, stored: {}, isPackaged: true, localServicesDir: "" });
  // The stub gives the same element whatever id is asked for, and its text is the settings as
  // JSON.
  vi.stubGlobal("document", { getElementById: () => ({ textContent: JSON.stringify(toPageSettings(settings)) }) });
  const identity = createIdentityClient(services.url, fetch);

  // Signs one member in, makes every call as that member and logs out again.
  async function askEverything(accountId: string, companyId: string) {
    const first = await identity.exchangeSession(services.signIn({ account: accountId, company: companyId }).sessionId);
    // The first refresh token is spent on a pair for this company. The new refresh token is the
    // one that the stubbed window hands out and that the logout ends.
    const { accessToken, refreshToken } = await identity.refreshSession(first.refreshToken, companyId);
    const { companyName } = await identity.fetchMe(accessToken, companyId);

    // Stubbed anew for each member, since the refresh token inside differs.
    vi.stubGlobal("window", {
      authAPI: { getRefreshToken: async () => refreshToken },
      systemAPI: { getAppIdentity: async () => ({ appVersion: "1.0.0", arch: "x64" }) },
    });
    // Token and company have to be replaced before the first call through the API client, or it
    // would go out as the member before.
    setCurrentAccessToken(accessToken);
    setCurrentCompanyId(companyId);
    const context = await fetchAccessContext(getApiClient());
    const { setSession, setAccess } = useAppStateStore.getState();
    setSession({ authenticated: true, accountId, companyId });
    setAccess({ status: "ready", context, lastSyncedAt: null, lastSyncError: null });
    await listCompanies();
    await createOrganization("Gamma Goods");
    await createHandoffUrl("/erp/vendor/orders");
    await fetchUploadCredentials();
    await changeMemberProfile({ accountId, companyId }, { displayName: "Ann L." });
    await readCreditQuota();
    await readUsageDistribution("TODAY");
    await readUsageRecords({ startDate: "2025-06-02", endDate: "2025-06-08" }, 1);
    await createFeedbackSyncHandler()(FEEDBACK);
    await readAppStore();
    // Last, because the calls above need the session.
    await identity.logoutSession(refreshToken, companyId);
    return { companyName, ...evaluateAccessContext(context) };
  }

  const outcomes: Record<string, unknown> = {};
  for (const { account, company } of Object.values(services.state().members)) {
    // A rejection is kept as a value and doesn't end the loop: an error with a code counts as that
    // code, such as "WORKSPACE_SUSPENDED", any other as itself, which then shows up in the
    // comparison.
    outcomes[`${account} at ${company}`] = await askEverything(account, company).catch((error) => error.code ?? error);
  }
  // Both seeds must give the same outcomes. The inactive member a3 is no rejection: all calls were
  // answered, and only the evaluation of the context says no.
  expect(outcomes).toEqual({
    "a1 at c1": { companyName: "Acme", ok: true },
    "a1 at c2": { companyName: "Beta Trading", ok: true },
    "a1 at c3": "WORKSPACE_SUSPENDED",
    "a2 at c1": { companyName: "Acme", ok: true },
    "a3 at c1": { companyName: "Acme", ok: false, reason: "member-inactive" },
  });
});
