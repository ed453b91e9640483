/*
 * Runs the real layout store against `localStorage`, with fake timers standing in for the write
 * delay. The cases cover how stored text is read back, how many writes a drag causes, and which
 * company a late change belongs to.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { useWorkbenchLayoutBoundStore } from "./useWorkbenchLayoutBoundStore.ts";
import { defaultLayoutState } from "./WorkbenchLayoutState.ts";

const layout = useWorkbenchLayoutBoundStore.getState;
const scope = { accountId: "ann", companyId: "north" };
const KEY = "korvane.workbench-layout.ann.north";

beforeEach(() => {
  vi.useFakeTimers();
  localStorage.clear();
  // The store outlives each test. Without this reset `hasHydrated` would stay true, and
  // `initialize` with the same scope would return before reading the stored text.
  useWorkbenchLayoutBoundStore.setState(useWorkbenchLayoutBoundStore.getInitialState());
});
afterEach(() => {
  // A pending write lives in the debounced function, not in the store. Left there, the flush in
  // the next test's `initialize` would put it into that test's storage.
  vi.runAllTimers();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const stored = (changes: object) => JSON.stringify({ ...defaultLayoutState, ...changes });

// One invalid field, here the mode "wide", discards the whole record, so the valid rail mode
// beside it is lost too. A missing field or a ratio out of range is repaired alone.
test.each([
  ["{", {}],
  [stored({ navigation: { mode: "wide" }, railMode: "business" }), {}],
  [stored({ railMode: undefined, workspaceAssistantRatio: 2, more: 1 }), { workspaceAssistantRatio: 0.9 }],
  [stored({ assistant: { visible: false } }), { assistant: { visible: false }, assistantHistory: { visible: false } }],
])("the stored text %s is read as the defaults with %o", (text, changes) => {
  localStorage.setItem(KEY, text);
  layout().initialize(scope);
  expect(layout().layoutState).toEqual({ ...defaultLayoutState, ...changes });
});

test("a drag is one write, and a narrow window none", () => {
  const write = vi.spyOn(Storage.prototype, "setItem");
  layout().initialize(scope);
  layout().setViewportWidth(960);
  vi.runAllTimers();
  for (const workspaceWidth of [900, 700, 0]) {
    layout().resizeWorkspaceAssistant({ workspaceWidth, assistantWidth: workspaceWidth && 1400 - workspaceWidth });
    // One millisecond short of the delay, so each step restarts the wait. The last measurable step
    // gives 700 / (700 + 700) = 0.5, and the step with two zero widths leaves that ratio alone.
    vi.advanceTimersByTime(179);
  }
  vi.advanceTimersByTime(1);
  expect(write.mock.calls).toEqual([[KEY, stored({ workspaceAssistantRatio: 0.5 })]]);
});

test("a change right before a company switch stays with the old company", () => {
  layout().initialize(scope);
  layout().toggleNavigationMode();
  layout().initialize({ ...scope, companyId: "south" });
  expect(layout().layoutState).toEqual(defaultLayoutState);
  layout().setRailMode("business");
  layout().initialize(scope);
  expect(layout().layoutState).toEqual({ ...defaultLayoutState, navigation: { mode: "collapsed" } });
});
