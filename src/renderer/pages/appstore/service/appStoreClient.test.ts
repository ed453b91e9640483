/*
 * Checks the App Store client and the colour assignment without a network. `clientWith` builds a
 * real client around a mocked `post` and a fixed `get`, so answers pass through the same parsing
 * as in the app. Tests that need other answers replace the implementation of the shared `post`
 * afterwards, which works because the client holds that same mock. Counting the calls to `post`
 * then shows whether a request was sent or refused beforehand.
 */
import { range } from "es-toolkit";
import { beforeEach, expect, test, vi } from "vitest";
import type { ApiClient } from "../../../shell/http/ApiClient.ts";
import { HttpError } from "../../../shell/http/apiErrors.ts";
import { observationOf } from "../../../shell/operations/errorObservations.ts";
import { createAppStoreClient } from "./appStoreClient.ts";
import { assignCategorySwatches } from "./businessCategories.ts";

/**
 * An entry as it comes over the wire: the code has spaces around it, `toolCount` is text,
 * `iconUrl` is blank, and `novelty` is a field that the record doesn't declare.
 */
const ITEM = {
  appId: 12345,
  appCode: " AMAZON_VC ",
  appType: "channel",
  appName: "Vendor Central",
  summary: "",
  description: null,
  iconUrl: "  ",
  bizCategory: "erp",
  authProvider: null,
  isMine: true,
  userAppStatus: "authorized",
  toolCount: "3",
  skillCount: 0,
  connection_status: "pending",
  novelty: 1,
};
const PAGE = { currentPage: 1, isMore: false, pageSize: 10, startIndex: 0, totalNum: "1", totalPage: 1, data: [] };
const ADS_ACCOUNT = { entityId: "E1", name: "Main", countryCode: "US", authState: "authorized" };

let post = vi.fn<ApiClient["post"]>();
beforeEach(() => {
  post = vi.fn<ApiClient["post"]>();
  for (const level of ["info", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});

/** A client whose calls are all answered alike. */
function clientWith(answer: unknown) {
  post.mockImplementation(async () => answer);
  // `Object.create(null)` is typed `any`, so this pair of methods passes for an `ApiClient`
  // without a cast.
  const client = Object.assign(Object.create(null), { get: async () => answer, post });
  return createAppStoreClient({ client, identityClient: client });
}

const list = (fields: object) => clientWith({ code: 200, data: [{ ...ITEM, ...fields }] }).listEnterpriseApps();

test("counts and ids arrive in one form, and what the record doesn't know is dropped", async () => {
  const { connection_status, novelty, ...rest } = ITEM;
  const application = { ...rest, appId: "12345", appCode: "AMAZON_VC", iconUrl: null, toolCount: 3 };
  expect(await list({})).toEqual({
    total: 1,
    allCount: 1,
    myCount: 1,
    applications: [{ ...application, connectionStatus: "pending" }],
  });
  // The empty text is the subtle one: `Number("")` is 0, so without the check for blanks it would
  // pass as a count of none.
  for (const fault of [{ toolCount: -1 }, { toolCount: 2.5 }, { toolCount: "" }, { appId: " " }]) {
    await expect(list(fault)).rejects.toMatchObject({ code: "SCHEMA_PARSE_FAILED" });
  }
});

test.each([
  ["a refusal with a reason", { code: 403, message: " Not yours " }, { message: "Not yours", code: 403 }],
  ["a refusal without one", { code: 500, message: "  " }, { message: "App Store request failed", code: 500 }],
  ["neither success nor refusal", { ok: true }, { code: "SCHEMA_PARSE_FAILED" }],
])("%s is a failure", async (_, answer, expected) => {
  const error = await clientWith(answer)
    .getApplication("X")
    .catch((reason) => reason);
  expect(error).toMatchObject(expected);
  // A refusal throws before the success envelope is tried, so its context names no schema. `{ ok:
  // true }` has no numeric code and fails at that envelope.
  const { schema } = observationOf(error)?.details.context ?? {};
  expect(schema).toBe("ok" in answer ? "AppStoreSuccessEnvelope" : undefined);
});

test("advertising accounts are read as standard ones, and other applications have no such list", async () => {
  const client = clientWith({ code: 200, data: { ...PAGE, data: [ADS_ACCOUNT] } });
  const query = { accountName: " ", initialSyncEnabled: false, currentPage: 1, pageSize: 10 };
  expect((await client.getAccounts({ appCode: "amazon_ads", ...query })).data).toMatchObject([
    { accountCode: "E1", aliasName: "Main", accountEmail: null, marketplaceCode: "US", initialSyncEnabled: false },
  ]);
  // The blank name is gone, while `false` stays: it is a filter in its own right.
  const body = { appCode: "amazon_ads", initialSyncEnabled: false, currentPage: 1, pageSize: 10 };
  expect(post).toHaveBeenCalledExactlyOnceWith(expect.any(String), body, { includeWorkspaceHeader: true });
  // Both calls fail before they send: `amazon_sc` has no path, and page 0 doesn't pass the query's
  // check. The count of `post` stays at 1.
  await expect(client.getAccounts({ appCode: "amazon_sc", ...query })).rejects.toThrow("amazon_sc");
  await expect(client.getComposioAccounts({ appCode: "X", currentPage: 0, pageSize: 20 })).rejects.toThrow();
  expect(post).toHaveBeenCalledTimes(1);
});

test.each([
  ["counts its pages", (asked: number) => ({ currentPage: asked, isMore: asked < 3 }), 3],
  ["always sends its first page", () => ({ currentPage: 1, isMore: true }), 2],
])("the look-up of usable applications ends with a service that %s", async (_, pageOf, requests) => {
  const client = clientWith(undefined);
  post.mockImplementation(async (url, body) => {
    // The look-up for this application ends after one empty page; that is the 1 in `1 + requests`.
    if (url.includes("amazon-vc")) return { code: 200, data: PAGE };
    return { code: 200, data: { ...PAGE, ...pageOf(Object(body).currentPage), data: [ADS_ACCOUNT] } };
  });
  expect(await client.listAccessibleAppCodes()).toEqual(["AMAZON_ADS"]);
  // Advertising takes pages 1, 2 and 3 in the first case. In the second, page 2 is asked for but
  // page 1 comes back, which ends the loop after two requests.
  expect(post).toHaveBeenCalledTimes(1 + requests);
  // `tiktok` has no path among the standard ones, so nothing more is sent.
  expect(await client.listAccessibleAppCodes("tiktok")).toEqual([]);
  expect(post).toHaveBeenCalledTimes(1 + requests);
});

test("a failed look-up logs no account", async () => {
  const client = clientWith(undefined);
  post.mockRejectedValue(new HttpError({ status: 500, data: { accountEmail: "ann@example.com" } }));
  await expect(client.listAccessibleAppCodes()).rejects.toMatchObject({ status: 500 });
  expect(console.error).toHaveBeenCalledOnce();
  expect(JSON.stringify(vi.mocked(console.error).mock.calls)).not.toContain("ann@example.com");
});

test("categories get colours of their own while there are enough, in whatever order they come", () => {
  const categories = range(7).map((index) => `category-${index}`);
  const swatches = assignCategorySwatches(categories);
  // Seven categories and six swatches: six are used and one is shared.
  expect(new Set(swatches.values()).size).toBe(6);
  expect(assignCategorySwatches(categories.toReversed())).toEqual(swatches);
  expect(new Set(assignCategorySwatches(["erp", "ads", "erp"]).values()).size).toBe(2);
});
