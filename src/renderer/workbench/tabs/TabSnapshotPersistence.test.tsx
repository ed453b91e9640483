/*
 * Runs the saving and restoring of tabs against a scripted page, fake timers and a Map in place of
 * the database. Each test calls `startWithStored` first, so that the persistence exists before
 * anyone signs in, then drives session, context and tabs through their stores. What is on show and
 * what is stored are compared as sketches of the same form, in which `*` marks the active tab.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { ACME, BETA, beSignedIn, pass, scriptPage } from "../../shell/scriptedPage.fixture.tsx";
import { ANONYMOUS_SESSION } from "../../shell/state/AppState.ts";
import type { SessionScope } from "../../shell/state/sessionScope.ts";
import { useAppStateStore } from "../../shell/state/useAppStateStore.ts";
import { configureTelemetrySinks } from "../../telemetry/trackTelemetryEvent.ts";
import { countRestoredTabs } from "./countRestoredTabs.ts";
import { makeTabInput, sketchOf, stateOf } from "./model/tabsState.fixture.ts";
import { TabSnapshotPersistence } from "./TabSnapshotPersistence.ts";
import { workspaceTabs } from "./useWorkspaceTabsStore.ts";
import { fromSnapshot, toSnapshot } from "./WorkspaceTabsSnapshot.ts";

const setContextReady = (ready: boolean) => useAppStateStore.getState().setContextReady(ready);
const open = (id: string) => workspaceTabs().openTab(makeTabInput(id));
const shown = () => sketchOf(workspaceTabs());

/** A signed-out page, and a database in which Acme has these tabs. */
function startWithStored(sketch: string) {
  scriptPage();
  vi.useFakeTimers();
  const rows = new Map<string, unknown>([[ACME.companyId, toSnapshot(stateOf(sketch), ACME, 1)]]);
  const loadSession = vi.fn(async (scope: SessionScope) => rows.get(scope.companyId) ?? null);
  const saveSession = vi.fn(async ({ scope, snapshot }: { scope: SessionScope; snapshot: unknown }) => {
    // The trip through JSON stores a copy, so later changes to the live snapshot can't reach the
    // row.
    rows.set(scope.companyId, JSON.parse(JSON.stringify(snapshot)));
  });
  const persistence = new TabSnapshotPersistence({ loadSession, saveSession });
  onTestFinished(() => persistence.stop());
  // Read with a scope, so a row whose snapshot belongs to another company shows as empty.
  const stored = (scope = ACME) => sketchOf(fromSnapshot(rows.get(scope.companyId), scope));
  return { rows, loadSession, saveSession, stored };
}

function enter(scope: SessionScope): Promise<void> {
  beSignedIn(scope);
  setContextReady(true);
  return pass();
}

test("changes are saved once things are quiet, again after a failure, and not at all when they cancel out", async () => {
  const { saveSession, stored } = startWithStored("a*");
  await enter(ACME);
  for (const _ of ["collapse", "expand"]) workspaceTabs().toggleGroupCollapsed("ai");
  await pass(10_000);
  open("b");
  await pass(3000);
  // This second change starts the wait again: 6499 ms after b, but only 3499 after c, nothing has
  // been saved.
  open("c");
  await pass(3499);
  expect(saveSession).not.toHaveBeenCalled();

  // The failed save and its repeat make the two calls; the repeat needs no further change.
  saveSession.mockRejectedValueOnce(new Error("A backup is running"));
  await pass(20_000);
  expect([saveSession.mock.calls.length, stored()]).toEqual([2, "#ai a b c*"]);
  open("d");
  // This saves at once, without any time passing.
  dispatchEvent(new Event("beforeunload"));
  expect(stored()).toBe("#ai a b c d*");
});

test("restoring, opening and closing are counted as the catalog wants them", async () => {
  startWithStored("a b*");
  const events: string[] = [];
  configureTelemetrySinks({
    sink: ({ name, properties: { tab_instance_id, source, view_reason, close_source, was_active } }) =>
      events.push([name, tab_instance_id, source ?? view_reason ?? close_source, was_active].join(" ").trim()),
  });
  await enter(ACME);
  for (const id of ["a", "a"]) workspaceTabs().activateTab(id);
  // A file preview opened in the background appears nowhere in the expected events, neither as
  // opened nor as closed.
  workspaceTabs().openTab(makeTabInput("file", { kind: "file-preview" }), { activate: false });
  workspaceTabs().openTab(makeTabInput("c"), { telemetrySource: "nav" });
  workspaceTabs().closeOtherTabs("a");
  expect(events).toEqual([
    "tab_open a restore",
    "tab_open b restore",
    "tab_view b open_existing",
    "tab_view a switch",
    "tab_open c nav",
    "tab_view c open_new",
    "tab_close b close_others false",
    "tab_close c close_others true",
  ]);
});

test("a tab that is opened while the snapshot loads outlives the restore, and isn't there twice", async () => {
  const { stored } = startWithStored("^a #x b*");
  // `enter` would wait for the load; here b and inbox have to be opened before its answer.
  beSignedIn(ACME);
  const count = countRestoredTabs();
  setContextReady(true);
  // Despite its own id and title this counts as the snapshot's tab b, and the capital B in the
  // result shows which of the two was kept.
  workspaceTabs().openTab(makeTabInput("b", { id: "other", title: "B" }));
  open("inbox");
  await pass();
  expect([shown(), stored(), await count]).toEqual(["^a #ai inbox* #x B", "^a #ai inbox* #x B", 3]);
});

test("a load that fails is tried four times, and nothing is written until one has succeeded", async () => {
  const { rows, loadSession, saveSession, stored } = startWithStored("a* b");
  loadSession.mockRejectedValue(new Error("The database is locked"));
  await enter(ACME);
  await pass(3499);
  // Three attempts fall within 3499 ms and the fourth comes at 3500. After that `hydrated` is true
  // although nothing was restored.
  expect([loadSession.mock.calls.length, workspaceTabs().hydrated]).toEqual([3, false]);
  await pass(1);
  expect([loadSession.mock.calls.length, workspaceTabs().hydrated, shown()]).toEqual([4, true, ""]);

  open("c");
  await pass(60_000);
  dispatchEvent(new Event("beforeunload"));
  // A save here would replace the stored a and b with c alone.
  expect(saveSession).not.toHaveBeenCalled();
  loadSession.mockResolvedValue(rows.get(ACME.companyId) ?? null);
  open("d");
  await pass(3500);
  expect(stored()).toBe("#ai a b c d*");
});

test("no tab of one company shows in another, not even from a late answer", async () => {
  const { rows, loadSession, stored } = startWithStored("a*");
  // Beta's row now holds Acme's snapshot, so the company has to be checked inside the snapshot and
  // not just by the row's key.
  rows.set(BETA.companyId, rows.get(ACME.companyId));
  await enter(ACME);
  open("b");
  beSignedIn(BETA);
  expect([stored(), shown(), workspaceTabs().hydrated]).toEqual(["#ai a b*", "", false]);

  // Answered only after the switch to Beta, when Acme's tabs must no longer appear.
  const late = Promise.withResolvers<object>();
  loadSession.mockReturnValueOnce(late.promise);
  await enter(ACME);
  await enter(BETA);
  late.resolve(Object(rows.get(ACME.companyId)));
  await pass(10_000);
  expect([shown(), stored(BETA), stored()]).toEqual(["", "", "#ai a b*"]);

  open("c");
  useAppStateStore.getState().setSession(ANONYMOUS_SESSION);
  // Signed out, `hydrated` is true at once, with no load to wait for.
  expect([shown(), workspaceTabs().hydrated]).toEqual(["", true]);
});

test("what is done while the agent is away stays done when it is back", async () => {
  const { stored } = startWithStored("a* b");
  await enter(ACME);
  setContextReady(false);
  // The snapshot loaded at the start still has a; merging it in as after a first load would bring
  // the closed tab back.
  workspaceTabs().closeTab("a");
  open("c");
  await enter(ACME);
  expect([shown(), stored()]).toEqual(["#ai b c*", "#ai b c*"]);
});
