/*
 * Renders the detail page for `lark` against a scripted bridge and checks which status, texts and
 * buttons follow from the agent's answers and the install flow. `openLark` sets up the answers,
 * signs in and renders. A test then changes the returned `answers`, or calls `agentSays` to have
 * the plugin list read again. The stores and the query client live at module level, so they
 * outlast a single render.
 */
import type { PluginRecord } from "@korvane/protocol";
import { QueryClientProvider } from "@tanstack/react-query";
import { act, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { beforeEach, expect, test } from "vitest";
import { queryClient } from "../../../shell/operations/queryClient.ts";
import { ACME, beSignedIn, scriptPage } from "../../../shell/scriptedPage.fixture.tsx";
import { useAppStateStore } from "../../../shell/state/useAppStateStore.ts";
import { reloadPlugins } from "../service/pluginQueries.ts";
import { makePlugin } from "../service/pluginRecords.fixture.ts";
import { usePluginInstallFlowStore } from "../service/usePluginInstallFlowStore.ts";
import { usePluginSyncStatusStore } from "../service/usePluginSyncStatusStore.ts";
import { PluginDetailPage } from "./PluginDetailPage.tsx";

const flows = usePluginInstallFlowStore.getState;

// Without these resets, a flow started in one test would still decide the status shown in the
// next.
beforeEach(() => {
  flows().reset();
  usePluginSyncStatusStore.getState().reset();
});

/** Lark's tab, with whatever the agent answers to each action. An `Error` refuses. */
function openLark(fields: Partial<PluginRecord>, answers: Record<string, unknown> = {}) {
  const page = scriptPage();
  // Keyed by action alone, except that the skill list has its own key, because plugins and skills
  // both use the action `list`. The test's own answers are spread last and so win over the
  // defaults.
  const all: Record<string, unknown> = {
    list: [makePlugin(fields)],
    skills: [],
    checkUpdate: { supported: true, upToDate: true },
    checkHealth: { healthy: true, cliOk: true, skillsOk: true },
    getUserProfile: { userName: "Ann", email: "", avatarUrl: "" },
    setUserProfile: { name: "lark", userName: "Ann", email: "", avatarUrl: "" },
    ...answers,
  };
  page.bridge("control").mockImplementation(async ({ resource, action }) => {
    // Looked up at the time of each call, so a later change to `answers` takes effect. The `await`
    // lets an answer be a promise that the test settles when it likes.
    const data = await all[resource === "skill" && action === "list" ? "skills" : action];
    return data instanceof Error
      ? { ok: false, error: { code: "INVALID_STATE", message: data.message } }
      : { ok: true, data };
  });
  beSignedIn(ACME);
  useAppStateStore.getState().setContextReady(true);
  const { container } = render(
    <QueryClientProvider client={queryClient}>
      <PluginDetailPage pluginId="lark" />
    </QueryClientProvider>,
  );
  return {
    ...page,
    answers: all,
    status: () => container.querySelector("[data-status]")?.getAttribute("data-status"),
    async agentSays(state: string) {
      // The list's answer has to change before the reload asks for it. Waiting until nothing is
      // fetching keeps the assertions that follow from seeing the old list.
      all.list = [makePlugin({ ...fields, state })];
      await act(async () => reloadPlugins(ACME));
      await waitFor(() => expect(queryClient.isFetching()).toBe(0));
    },
  };
}

// The same "installed" means two things here: before the flow's state is set it is the old state
// and must not end the flow; after "pending_auth" has been listed it is the result and clears the
// flow.
test('a new authorization starts from "installed", and ends with the list that shows this again', async () => {
  const { status, agentSays } = openLark({});
  await screen.findByText("Reconnect");
  act(() => flows().start("lark", "reauthorize"));
  expect(status()).toBe("pending-auth");
  await agentSays("installed");
  expect(status()).toBe("pending-auth");
  act(() => flows().markStateSet("lark"));
  await agentSays("pending_auth");
  expect([status(), flows().flows.lark?.kind]).toEqual(["pending-auth", "reauthorize"]);
  await agentSays("installed");
  expect([status(), flows().flows]).toEqual(["installed", {}]);
});

// The session is already "completed", so the click must go beyond reopening it: the `get` request
// shows that a new chat is being prepared.
test("an authorization whose chat is through is asked for in a new one", async () => {
  const { bridge } = openLark({ state: "pending_auth" });
  flows().start("lark", "install");
  flows().bindSession("lark", "s1");
  flows().syncSessionStatus("lark", "completed");
  fireEvent.click(await screen.findByText(/^Go to Chat/));
  await waitFor(() => expect(bridge("control")).toHaveBeenCalledWith(expect.objectContaining({ action: "get" })));
});

test("a plugin that is switched off offers no tool and no skills, but its account and its removal", async () => {
  // The tool has a name, so only `enabled: false` can hide it. An `updateTime` of 0 is formatted
  // as an empty string, which drops "Installed at".
  openLark(
    { enabled: false, cliName: "Lark CLI", updateTime: 0 },
    { checkUpdate: { supported: true, upToDate: false } },
  );
  await screen.findByText("Connected");
  for (const shown of ["Skills (0)", "Uninstall", "Update", "A new version is available"]) screen.getByText(shown);
  for (const hidden of ["Lark CLI", "Installed at"]) expect(screen.queryByText(hidden)).toBeNull();
});

test("an account that can't be read says why, and can be read again", async () => {
  const { answers } = openLark({}, { setUserProfile: new Error("No network") });
  await screen.findByText("No network");
  // This is the same object that the bridge reads, so "Sync again" gets the new answer without
  // another render.
  answers.setUserProfile = { name: "lark", userName: "Bo", email: "", avatarUrl: "" };
  fireEvent.click(screen.getByText("Sync again"));
  await screen.findByText("Bo");
});

test("the question about an uninstall stays until the plugin is gone", async () => {
  // Left pending, this holds the uninstall in progress while Cancel and Escape are tried; neither
  // may close the dialog.
  const removal = Promise.withResolvers();
  const { agentSays } = openLark({}, { setEnabled: removal.promise });
  fireEvent.click(await screen.findByText("Uninstall"));
  fireEvent.click(screen.getByText("Confirm uninstall"));
  fireEvent.click(await screen.findByText("Cancel"));
  fireEvent.keyDown(screen.getByRole("dialog"), { key: "Escape" });
  screen.getByText("Uninstalling...");
  await act(async () => removal.resolve(null));
  await agentSays("not_installed");
  await screen.findByText("Install");
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
});

test("a double click on Install doesn't cancel it", async () => {
  openLark({ state: "not_installed" });
  await screen.findByText("Install");
  act(() => flows().start("lark", "install"));
  // `detail: 2` is the browser's click count for the second half of a double click. Cancel appears
  // both in the header and in the banner, and index 0 is the header's, first in document order.
  await act(async () => fireEvent.click(screen.getAllByText("Cancel install")[0] as Element, { detail: 2 }));
  expect(flows().flows.lark?.kind).toBe("install");
});
