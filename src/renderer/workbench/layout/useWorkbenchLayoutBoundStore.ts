/*
 * Holds the layout that the user prefers, together with the window's width and the column pinned
 * in it. An action runs a reducer on `layoutState`, may pin a column, and schedules a debounced
 * write under the current storage key. `initialize` sets that key and loads the record that
 * belongs to it, so changes made before it are replaced by what it reads.
 */
import { create } from "zustand";
import type { SessionScope } from "../../shell/state/sessionScope.ts";
import type { LayoutZone } from "./computeWorkbenchLayout.ts";
import { layoutStorageKey, readLayout, writeLayoutSoon } from "./storedLayout.ts";
import {
  defaultLayoutState,
  layoutReducers,
  type NavigationMode,
  type RailMode,
  type SharedWidths,
  type WorkbenchLayoutState,
} from "./WorkbenchLayoutState.ts";

/** They change the preference. What the window has room for is told by `useWorkbenchLayout`. */
export interface WorkbenchLayoutActions {
  setRailMode(mode: RailMode): void;
  toggleNavigationMode(): void;
  setNavigationMode(mode: NavigationMode): void;
  setAssistantVisible(visible: boolean): void;
  toggleAssistant(): void;
  setAssistantHistoryVisible(visible: boolean): void;
  toggleAssistantHistory(): void;
  setAnalysisPanelVisible(visible: boolean): void;
  toggleAnalysisPanel(): void;
}

interface WorkbenchLayoutStore extends WorkbenchLayoutActions {
  layoutState: WorkbenchLayoutState;
  viewportWidth: number;
  /**
   * True after the first `initialize`, also when nobody is signed in.
   */
  hasHydrated: boolean;
  /** Null while nobody is signed in: changes then stay in memory. */
  persistenceScopeKey: string | null;
  /**
   * Lies outside `layoutState`, so it isn't stored, and `initialize` leaves it as it is when the
   * company changes.
   */
  analysisPanelVisible: boolean;
  /** A column that the user opened in a narrow window stays until the window's width changes. */
  pinnedZone: LayoutZone | null;
  initialize(scope: SessionScope | null): void;
  setViewportWidth(width: number): void;
  resizeWorkspaceAssistant(widths: SharedWidths): void;
}

export const useWorkbenchLayoutBoundStore = create<WorkbenchLayoutStore>((set, get) => {
  // Makes a store action from a reducer and keeps the reducer's extra parameters as the action's
  // own. With a `zone`, the action pins that column, whether it shows or hides it.
  function actionOf<Args extends unknown[]>(
    reduce: (state: WorkbenchLayoutState, ...args: Args) => WorkbenchLayoutState,
    zone?: LayoutZone,
  ) {
    return (...args: Args) => {
      const { layoutState, persistenceScopeKey, pinnedZone } = get();
      const next = reduce(layoutState, ...args);
      // Actions without a zone, such as `setRailMode` and the divider's resize, keep the column
      // that is already pinned.
      set({ layoutState: next, pinnedZone: zone ?? pinnedZone });
      if (persistenceScopeKey) writeLayoutSoon(persistenceScopeKey, next);
    };
  }

  return {
    layoutState: defaultLayoutState,
    viewportWidth: 0,
    hasHydrated: false,
    persistenceScopeKey: null,
    analysisPanelVisible: true,
    pinnedZone: null,

    initialize(scope) {
      const key = layoutStorageKey(scope);
      // The key is null both at the start and while signed out. Without `hasHydrated`, a first
      // call with no scope would look like a repetition and never mark the store as loaded.
      if (get().hasHydrated && key === get().persistenceScopeKey) return;
      // The debounced function remembers only its latest arguments. A change under the new key
      // would push out one still waiting under the old key, so that one is written first.
      writeLayoutSoon.flush();
      set({ layoutState: readLayout(key), hasHydrated: true, persistenceScopeKey: key });
    },
    // A width of 0 or less falls back to the window's own. The pin is dropped even if the width is
    // the same as before, so callers should call this only for a real change.
    setViewportWidth: (width) => set({ viewportWidth: width > 0 ? width : window.innerWidth, pinnedZone: null }),
    setAnalysisPanelVisible: (analysisPanelVisible) => set({ analysisPanelVisible, pinnedZone: "secondaryNav" }),
    // Goes through the setter so that toggling pins the column as well.
    toggleAnalysisPanel: () => get().setAnalysisPanelVisible(!get().analysisPanelVisible),
    setRailMode: actionOf(layoutReducers.setRailMode),
    toggleNavigationMode: actionOf(layoutReducers.toggleNavigationMode, "navigation"),
    setNavigationMode: actionOf(layoutReducers.setNavigationMode, "navigation"),
    setAssistantVisible: actionOf(layoutReducers.setAssistantVisible, "assistant"),
    toggleAssistant: actionOf(layoutReducers.toggleAssistant, "assistant"),
    setAssistantHistoryVisible: actionOf(layoutReducers.setAssistantHistoryVisible, "history"),
    toggleAssistantHistory: actionOf(layoutReducers.toggleAssistantHistory, "history"),
    resizeWorkspaceAssistant: actionOf(layoutReducers.resizeWorkspaceAssistant),
  };
});

/** The actions never change, so this draws nothing again. */
export function useWorkbenchLayoutActions(): WorkbenchLayoutActions {
  // This object also carries the data fields with their first values, which go stale. The return
  // type hides them, so read data through the store's hook instead.
  return useWorkbenchLayoutBoundStore.getInitialState();
}
