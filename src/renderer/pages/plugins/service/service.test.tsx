/*
 * Checks the plugin services against a scripted page, where the mocked "control" bridge gives the
 * agent's answers and sign-in is switched by hand. The first two tests exercise plain logic: how a
 * status is chosen, and how flows stay apart by plugin name. The others go through the service,
 * the query cache and the sync store together, and look at what happens when the company changes
 * while a request is out. The order of sign-in, call and answer is what those tests are about, so
 * their lines can't be moved freely.
 */
import type { PluginRecord } from "@korvane/protocol";
import { QueryClientProvider } from "@tanstack/react-query";
import { renderHook, waitFor } from "@testing-library/react";
import { beforeEach, expect, test } from "vitest";
import { queryClient } from "../../../shell/operations/queryClient.ts";
import { ACME, BETA, beSignedIn, scriptPage } from "../../../shell/scriptedPage.fixture.tsx";
import { useAppStateStore } from "../../../shell/state/useAppStateStore.ts";
import { usePluginList } from "./pluginQueries.ts";
import { pluginQueryKeys } from "./pluginQueryKeys.ts";
import { makePlugin } from "./pluginRecords.fixture.ts";
import { resolvePluginDisplayStatus } from "./pluginStatus.ts";
import { pluginsService } from "./pluginsService.ts";
import { syncPluginUserProfile } from "./syncPluginUserProfile.ts";
import { type PluginFlow, usePluginInstallFlowStore } from "./usePluginInstallFlowStore.ts";
import { usePluginSyncStatusStore } from "./usePluginSyncStatusStore.ts";

/**
 * With stateSetAt null the agent hasn't been told yet, so its list can't be held against this
 * flow.
 */
const installing: PluginFlow = { kind: "install", sessionId: null, sessionStatus: null, stateSetAt: null };
/**
 * The getter itself, not its result: a zustand update replaces the state object, so each check has
 * to call it again to see the latest flows.
 */
const flows = usePluginInstallFlowStore.getState;
/**
 * Leaves out the keys, so a test can compare states without knowing how a key is built.
 */
const syncStates = () => Object.values(usePluginSyncStatusStore.getState().states);

// Both stores live as long as the module, so a flow or a failure from one test would otherwise
// show up in the next.
beforeEach(() => {
  flows().reset();
  usePluginSyncStatusStore.getState().reset();
});

// The rows fix which source wins when the record and a flow disagree. An unpublished plugin, a
// pending authorization and a failed update beat a running flow, while the flow beats
// "install_failed" and "installed". An update is offered only when upToDate is false, not when it
// is absent. "constructor" is a name that plain objects inherit, so a bare lookup by state would
// find something there.
test.each<[string, Partial<PluginRecord>, Partial<Parameters<typeof resolvePluginDisplayStatus>[0]>]>([
  ["coming-soon", { isPublish: 0, state: "installing" }, { flow: installing }],
  ["pending-auth", { state: "pending_auth" }, { flow: installing }],
  ["update-failed", { state: "update_failed" }, { flow: installing }],
  ["installing", { state: "install_failed" }, { flow: installing }],
  ["installing", { state: "installed" }, { flow: installing }],
  ["update-available", { state: "updated" }, { updateResult: { supported: true, upToDate: false } }],
  ["installed", { state: "updated" }, { updateResult: { supported: true } }],
  ["install-failed", { state: "install_failed" }, {}],
  ["not-installed", { state: "constructor" }, {}],
])("reads %s for %j with %j", (status, fields, more) => {
  expect(resolvePluginDisplayStatus({ plugin: makePlugin(fields), ...more })).toBe(status);
});

// Binding "s2" changes nothing because "s1" is already bound, and the status for "gmail" is
// dropped because no flow was started for it. Neither call may create or overwrite an entry.
test("two plugins are set up side by side, and each keeps to its own session", () => {
  flows().start("lark", "install");
  flows().start("dingtalk", "update");
  flows().bindSession("lark", "s1");
  flows().bindSession("lark", "s2");
  flows().syncSessionStatus("dingtalk", "in_progress");
  flows().syncSessionStatus("gmail", "in_progress");
  expect(flows().flows).toMatchObject({
    lark: { kind: "install", sessionId: "s1", sessionStatus: null },
    dingtalk: { kind: "update", sessionId: null, sessionStatus: "in_progress" },
  });
  flows().markCompleted("lark");
  expect(Object.keys(flows().flows)).toEqual(["dingtalk"]);
});

test("the list is asked for only once the agent serves the company, and a refusal keeps its code", async () => {
  const { bridge } = scriptPage();
  bridge("control").mockResolvedValue({ ok: false, error: { code: "NOT_FOUND", message: "Unknown plugin" } });
  await expect(pluginsService.getPluginHealth("gmail")).rejects.toMatchObject({
    name: "ControlError",
    code: "NOT_FOUND",
  });

  // The refused health call above is still on record, so it is cleared before the list's calls are
  // compared with an empty array.
  bridge("control")
    .mockClear()
    .mockResolvedValue({ ok: true, data: [makePlugin()] });
  beSignedIn(ACME);
  const { result } = renderHook(() => usePluginList(), {
    wrapper: ({ children }) => <QueryClientProvider client={queryClient}>{children}</QueryClientProvider>,
  });
  // Signed in, but the context isn't ready: the query must rest without a single call. Setting the
  // context ready is then enough to start it.
  expect([result.current.fetchStatus, bridge("control").mock.calls]).toEqual(["idle", []]);
  useAppStateStore.getState().setContextReady(true);
  await waitFor(() => expect(result.current.data).toEqual([makePlugin()]));
});

test("an account read for a company that the user has left is neither shown nor complained about", async () => {
  const { bridge, toasts } = scriptPage();
  const answer = Promise.withResolvers();
  bridge("control").mockReturnValue(answer.promise);
  beSignedIn(ACME);
  // The function runs up to its first await right here, so its lease belongs to ACME. The answer
  // is held back until BETA is signed in, which makes the lease out of date when the answer
  // arrives.
  const sync = syncPluginUserProfile({ pluginName: "lark", queryClient });
  beSignedIn(BETA);
  answer.resolve({ ok: true, data: { name: "lark", userName: "Ann", email: "", avatarUrl: "" } });
  await sync;
  expect(queryClient.getQueryData(pluginQueryKeys.userProfile("a1", "c1", "lark"))).toBeUndefined();

  // The company changes inside the call, so the lease has lapsed by the time the error is caught.
  // The caller still gets the error, but no warning is shown.
  bridge("control").mockImplementation(async () => {
    beSignedIn(ACME);
    throw new Error("Gone");
  });
  await expect(syncPluginUserProfile({ pluginName: "lark", queryClient })).rejects.toThrow("Gone");
  expect(toasts).toEqual([]);
});

// A message of blanks counts as none and gets the general text, with a warning. One that matches
// "authorization invalid" in any case is kept as it is, without a warning.
test.each([
  ["  ", "Unable to sync account info. Please try again.", 1],
  ["Lark Authorization invalid", "Lark Authorization invalid", 0],
])("a failed sync that says %j is kept as %j, with %i warning", async (message, errorMessage, warnings) => {
  const { bridge, toasts } = scriptPage();
  bridge("control").mockResolvedValue({ ok: false, error: { code: "INVALID_STATE", message } });
  beSignedIn(ACME);
  await expect(syncPluginUserProfile({ pluginName: "lark", queryClient })).rejects.toThrow();
  expect([syncStates(), toasts.length]).toEqual([[{ status: "failed", errorMessage }], warnings]);
});
