/*
 * Checks the pure tab-state functions on states written as one-line sketches: `stateOf` builds the
 * start, the function under test changes it, and `sketchOf` turns the result into text to compare.
 * A function that answers null, because nothing changes, shows up as undefined in the expected
 * column. Several tests also run `validateTabsState`, since a sketch leaves out page keys and the
 * tabs' own `pinned` flags.
 */
import { range } from "es-toolkit";
import { expect, test } from "vitest";
import { pinTabInState, reorderTabsInState, unpinTabInState } from "./arrangeTabs.ts";
import {
  closeGroupInState,
  closeOtherTabsInGroupInState,
  closeOtherTabsInState,
  closeTabInState,
} from "./closeTabs.ts";
import { activateTabInState, putTab } from "./editTabs.ts";
import { migrateTabsState } from "./migrateTabsState.ts";
import { openTabInState } from "./openTabInState.ts";
import { makeTabInput, open, originOf, sketchOf, stateOf } from "./tabsState.fixture.ts";
import { validateTabsState } from "./validateTabsState.ts";
import type { WorkspaceOrigin, WorkspaceTab, WorkspaceTabsState } from "./WorkspaceTabsState.ts";

const CLOSERS = {
  tab: closeTabInState,
  others: closeOtherTabsInState,
  "others in the group": closeOtherTabsInGroupInState,
  group: closeGroupInState,
};

// Closing the active tab hands the front to a neighbour in its own group first: without c, "a b c*
// #x d" goes to b, not to d. Only when the group is gone does a tab of another group take over, as
// c does after b in "a #x b* #y c d". Pinned tabs count as a zone of their own. An undefined
// result means there was nothing to close.
test.each<[keyof typeof CLOSERS, string, string, string | undefined]>([
  ["tab", "b", "a b* c", "#ai a c*"],
  ["tab", "c", "a b c* #x d", "#ai a b* #x d"],
  ["tab", "b", "a #x b* #y c d", "#ai a #y c* d"],
  ["tab", "d", "a #x b c #y d*", "#ai a #x b c*"],
  ["tab", "c", "^a ^b c*", "^a* ^b #ai"],
  ["tab", "b", "^a ^b* c", "^a* #ai c"],
  ["tab", "a", "^a* #x b c", "#x b* c"],
  ["tab", "a", "a b*", "#ai b*"],
  ["tab", "a", "a*", ""],
  ["others", "b", "^a b c* #x d", "^a #ai b*"],
  ["others", "a", "^a ^b c* #x d", "^a* #ai"],
  ["others in the group", "b", "^a b c #x d*", "^a #ai b* #x d"],
  ["others in the group", "a", "^a b", undefined],
  ["group", "ai", "^a b* c #x d e", "^a #ai #x d* e"],
  ["group", "ai", "^a* #x d", undefined],
])("closing %s (%s) of %j leaves %j", (what, id, before, after) => {
  // The time 2 is later than the 1 that `stateOf` stamps on its tabs.
  const truth = CLOSERS[what](stateOf(before), id, 2)?.truth;
  expect(sketchOf(truth)).toBe(after);
  // Lets the rows through in which nothing was closed and there is no state to validate.
  expect(!truth || validateTabsState(truth)).toBe(true);
});

// The place is found by the neighbours that are left: without c, b still lands between a and d,
// but without a and c it goes to the end, behind d.
test.each([
  [[], "#ai a b c d"],
  [["c"], "#ai a b d"],
  [["a", "c"], "#ai d b"],
])("an unpinned tab finds its place again after %j were closed", (closed, after) => {
  // Each close works on the result of the one before. The fallback keeps the state when a close
  // changes nothing.
  const state = closed.reduce((it, id) => closeTabInState(it, id, 2)?.truth ?? it, stateOf("a ^b c d"));
  expect(sketchOf(unpinTabInState(state, "b", 3))).toBe(after);
});

test("a tab is moved only within its zone, and pinned only once", () => {
  const state = stateOf("^p ^q a b #x c");
  expect(sketchOf(reorderTabsInState(state, "a", "b", "after"))).toBe("^p ^q #ai b a #x c");
  expect(sketchOf(reorderTabsInState(state, "q", "p", "before"))).toBe("^q ^p #ai a b #x c");
  // Null is the refusal: a and c are in different groups, p is pinned and a is not, and p is
  // pinned already.
  expect([
    reorderTabsInState(state, "a", "c", "after"),
    reorderTabsInState(state, "p", "a", "after"),
    pinTabInState(state, "p", 2),
  ]).toEqual([null, null, null]);
});

const business = (appCode: string) => ({ type: "business", appCode, fallbackName: "", fallbackIcon: null }) as const;

// " erp " is trimmed, while ".erp" fails on its first character and 129 letters are one more than
// the 128 allowed. In the last row no tab is active either, and `resolveTabGroup` spreads the
// result of `activeGroup` last, so its diagnostic replaces the one about the code.
test.each<[WorkspaceOrigin, string, string, string?]>([
  [{ type: "ai", entry: "nav" }, "#x a*", "ai"],
  [{ type: "ai", entry: "chat" }, "#x a*", "business:x"],
  [{ type: "ai", entry: "chat" }, "#x a", "ai", "workspace_origin_active_group_missing"],
  [{ type: "file", openedBy: "direct-local" }, "#x a*", "ai"],
  [{ type: "file", openedBy: "chat" }, "#x a*", "business:x"],
  [business(" erp "), "#x a*", "business:erp"],
  [business(".erp"), "#x a*", "business:x", "workspace_origin_app_code_missing"],
  [business("e".repeat(129)), "#x a", "ai", "workspace_origin_active_group_missing"],
])("from %j, beside %j, a tab opens in %s", (origin, before, groupKey, diagnostic?) => {
  const outcome = open(stateOf(before), makeTabInput("b", { origin }));
  // Had the tab been reused, this would give false, which matches neither a diagnostic nor
  // undefined, so the row would fail.
  expect([outcome.tab.groupKey, outcome.kind === "created" && outcome.resolution.diagnostic]).toEqual([
    groupKey,
    diagnostic,
  ]);
});

// The capital A shows that the title came from the new input. `activate` leaves the tab in x,
// while `navigate` moves it to the group of the new origin, opens that group if it was collapsed
// and raises the refresh key. A pinned tab stays pinned through this, and x remains in the last
// row because c still belongs to it.
test.each([
  ["activate", "#x- a #y b", "#x- A* #y b", 0],
  ["navigate", "#x a #y- b", "#y b A*", 1],
  ["navigate", "#x ^a ^c", "^A* ^c #x #y", 1],
] as const)("opened again to %s, the tab in %j gives %j", (reuse, before, after, refreshKey) => {
  const { tab, truth } = open(stateOf(before), makeTabInput("a", { title: "A", origin: originOf("y") }), { reuse });
  expect([sketchOf(truth), tab.refreshKey, validateTabsState(truth)]).toEqual([after, refreshKey, true]);
});

test("at the limit only a page that is open already opens", () => {
  // Both places are taken. Each request starts from this same state, so the answer for "a" can't
  // influence the one for "c".
  const request = { truth: stateOf("a b"), now: 2, activate: true, maxTabs: 2, newTabId: "new" };
  const kinds = ["a", "c"].map((id) => openTabInState({ ...request, input: makeTabInput(id) }).kind);
  expect(kinds).toEqual(["reused", "tab-limit"]);
});

test("of 70 pages, the 64 that were last in front stay mounted", () => {
  const ids = range(70).map((index) => `t${index}`);
  // Activated from the back: t69 comes first, at time 10, and t0 last, at 79. The 64 latest are
  // therefore t0 to t63, and t64 to t69 are no longer mounted.
  const state = ids
    .toReversed()
    .reduce((it, id, time) => activateTabInState(it, id, 10 + time), stateOf(ids.join(" ")));
  expect(ids.filter((id) => state.tabsById[id]?.mounted)).toEqual(ids.slice(0, 64));
});

/**
 * Overwrites fields of single tabs and leaves the lists as they were, so that a state can
 * contradict itself. The cast admits values that the type forbids, as stored data may hold them.
 */
function withTabs(sketch: string, changes: Record<string, object>): WorkspaceTabsState {
  const start = stateOf(sketch);
  return Object.entries(changes).reduce(
    (it, [id, fields]) => putTab(it, { ...it.tabsById[id], ...fields } as WorkspaceTab),
    start,
  );
}

// Two tabs that turn out to be the same page become one, which is active if either was. A `home`
// tab is dropped and no other tab takes its place in front, while an unknown kind is kept. The
// last three rows are rejected as a whole: a pinned tab missing from the pinned list, a title that
// isn't text, and a page key used twice.
test.each([
  ["a b* c", { a: { kind: "plugins" }, b: { kind: "plugins" } }, "#ai App Store* c"],
  ["a #x b*", { a: { kind: "appstore" }, b: { kind: "plugins" } }, "#ai a*"],
  ["a* #x b", { a: { kind: "home" } }, "#x b"],
  ["a b", { a: { kind: "from-a-later-version" } }, "#ai a b"],
  ["a b", { a: { pinned: true } }, undefined],
  ["a b", { a: { title: { not: "a text" } } }, undefined],
  ["a b", { a: { pageKey: "same" }, b: { pageKey: "same" } }, undefined],
])("stored as %j with %j, tabs come back as %j", (sketch, changes, after) => {
  expect(sketchOf(migrateTabsState(withTabs(sketch, changes)))).toBe(after);
});

test("after a restore only the active tab is mounted, and an application's id has become its code", () => {
  const restored = migrateTabsState(withTabs("a b*", { a: { kind: "appstore-detail", payload: { appId: "erp" } } }));
  expect(restored?.tabsById).toMatchObject({
    a: { mounted: false, payload: { appCode: "erp" } },
    b: { mounted: true },
  });
});
