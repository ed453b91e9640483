import { randomUUID } from "node:crypto";
import { KORVANE_BROWSER_EXTENSION_ID as extensionId, PluginAutofillRuleFile } from "@korvane/protocol";
import { expect, test, vi } from "vitest";
import type { FillOrder } from "../../devtools/plugin-login/fillPluginAutofillField.ts";
import type { PluginAutofillDocument } from "../../devtools/plugin-login/PluginAutofillDocument.ts";
import type { DocumentQuestion } from "../../devtools/plugin-login/resolvePluginAutofillDocument.ts";
import { PluginAutofillService } from "./PluginAutofillService.ts";

const ORIGIN = "https://plugin.example";
const SCOPE = { companyId: "c1", storeId: "s1", launchId: "l1", authGeneration: 0 };
const SENDER = { extensionId, tabId: 1, frameId: 0, documentId: "d1", origin: ORIGIN };
const selectors = { username: "#account", password: "#password" };
const surfaces = [
  { id: "page", frame: "top", origins: [ORIGIN], paths: ["/login"], regionSelector: "form", selectors },
];
const ruleFiles = ["demo", "off"].map((pluginId) =>
  PluginAutofillRuleFile.parse({ schemaVersion: 1, pluginId, enabled: true, loginMode: "password", surfaces }),
);
const credentials = { username: "acme", password: "secret" };
const build = { version: "1", extensionId: "a".repeat(32), displayName: "Demo" };
const plugins = ["demo", "off"].map((pluginId) => ({ ...build, pluginId, enabled: pluginId === "demo", credentials }));

function playedLaunch(seen: object = {}) {
  const world = { now: 1000, isSignedIn: true };
  const fill = vi.fn(async (order: FillOrder) => order.isCurrent());
  const resolve = async ({ scope, sender, request }: DocumentQuestion) => {
    const proven = { url: `${ORIGIN}/login`, focusedSelector: "#password", proofNonce: request.nonce };
    return { ...scope, ...sender, ...proven, ...seen } as PluginAutofillDocument;
  };
  const service = new PluginAutofillService({
    now: () => world.now,
    isScopeCurrent: () => world.isSignedIn,
    getBrowser: async () => ({ resolvePluginAutofillDocument: resolve, fillPluginAutofillField: fill }),
  });
  const register = (launchId: string) => service.registerInstance({ ...SCOPE, launchId, ruleFiles, plugins });
  const authorization = `Bearer ${register("l1").bearerToken}`;
  const asked = { launchId: "l1", authGeneration: 0, pluginId: "demo", field: "password", sender: SENDER };
  const call = (body = {}, caller = {}) => ({
    authorization,
    body: { ...asked, nonce: randomUUID(), ...body },
    ...caller,
  });
  return { world, service, fill, call, register, authorization };
}

// Where a row has two faults, the earlier refusal must win.
test.each([
  ["INVALID_REQUEST", { nonce: "short" }, { authorization: "Bearer wrong" }, {}],
  ["INSTANCE_UNAVAILABLE", {}, { authorization: "Bearer wrong", origin: ORIGIN }, {}],
  ["INSTANCE_UNAVAILABLE", {}, { authorization: undefined }, {}],
  ["INSTANCE_UNAVAILABLE", { authGeneration: 1 }, {}, {}],
  ["ORIGIN_MISMATCH", { pluginId: "unknown" }, { origin: ORIGIN }, {}],
  ["RULE_UNREVIEWED", { pluginId: "unknown" }, {}, {}],
  ["CREDENTIAL_UNAVAILABLE", { pluginId: "off" }, {}, { tabId: 2 }],
  ["DOCUMENT_MISMATCH", {}, {}, { documentId: "d2", url: `${ORIGIN}/other` }],
  ["DOCUMENT_MISMATCH", {}, {}, { proofNonce: "of another request" }],
  ["PAGE_UNREVIEWED", {}, {}, { url: `${ORIGIN}/other`, focusedSelector: null }],
  ["PAGE_UNREVIEWED", { sender: { ...SENDER, frameId: 3 } }, {}, {}],
  ["FIELD_NOT_FOCUSED", {}, {}, { focusedSelector: "#account" }],
])("%s for %j from %j with a document of %j", async (reason, body, caller, seen) => {
  const { service, fill, call } = playedLaunch(seen);
  expect(await service.requestFill(call(body, caller))).toMatchObject({ reason });
  expect(await service.requestSummary(call(body, caller))).toMatchObject({ reason });
  expect(fill).not.toHaveBeenCalled();
});

test("a request is filled once, also when its replay comes at once, and a summary has no password", async () => {
  const { service, call } = playedLaunch();
  const once = call();
  expect(
    await Promise.all([service.requestFill(once), service.requestFill(once), service.requestSummary(call())]),
  ).toEqual([
    { status: "filled" },
    { status: "denied", reason: "REPLAYED_REQUEST" },
    { status: "available", pluginId: "demo", displayName: "Demo", account: "acme" },
  ]);
});

test.each<[string, (launch: ReturnType<typeof playedLaunch>) => unknown]>([
  ["a renewal", ({ service }) => service.renewInstance("l1")],
  ["a close", ({ service }) => service.revokeInstance("l1")],
  ["the store's next launch", ({ register }) => register("l2")],
  ["a logout", ({ world }) => Object.assign(world, { isSignedIn: false })],
  ["five minutes", ({ world }) => Object.assign(world, { now: 301_000 })],
])("a fill under way stops after %s", async (_, interrupt) => {
  const launch = playedLaunch();
  launch.fill.mockImplementation(async (order) => {
    interrupt(launch);
    return order.isCurrent();
  });
  expect(await launch.service.requestFill(launch.call())).toMatchObject({ reason: "INSTANCE_UNAVAILABLE" });
  expect(launch.fill).toHaveResolvedWith(false);
});

test("a store's own login goes only to that store's launch, 512 times for each token", () => {
  const { service, authorization } = playedLaunch();
  const request = (rest = {}) => ({ ...SCOPE, extensionId, authorization, nonce: randomUUID(), ...rest });
  for (const wrong of [
    { storeId: "s2" },
    { storeId: "" },
    { companyId: "c2" },
    { extensionId: "x" },
    { origin: ORIGIN },
  ]) {
    expect(service.authorizeRuntimeRequest(request(wrong)).status).toBe("denied");
  }
  const last = request();
  expect(service.isRuntimeRequestCurrent(last)).toBe(false);
  for (let count = 1; count < 512; count++) service.authorizeRuntimeRequest(request());
  expect(service.authorizeRuntimeRequest(last).status).toBe("authorized");
  expect(service.authorizeRuntimeRequest(request())).toMatchObject({ reason: "REPLAYED_REQUEST" });
  expect(service.isRuntimeRequestCurrent(last)).toBe(true);
  service.renewInstance("l1");
  expect(service.isRuntimeRequestCurrent(last)).toBe(false);
});
