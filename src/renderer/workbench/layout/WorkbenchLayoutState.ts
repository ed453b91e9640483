/*
 * Defines the stored preference for the columns and the pure functions that change it. Each
 * reducer goes through `changed`, which merges the new part and normalizes the result, so the
 * rules stand in `normalizeLayoutState` alone. The toggles call the setters with the opposite of
 * the stored value.
 */
import { z } from "@korvane/protocol";
import { clamp } from "es-toolkit";
import { workbenchLayoutMetrics } from "./workbenchLayoutMetrics.ts";

const { defaultRatio, minRatio, maxRatio } = workbenchLayoutMetrics;

/** How the user likes the columns, whatever the window has room for. */
export const WorkbenchLayoutState = z.object({
  railMode: z.enum(["ai", "business"]).default("ai"),
  navigation: z.object({ mode: z.enum(["expanded", "collapsed"]) }),
  /** The workspace's share of the space that it shares with the assistant. */
  workspaceAssistantRatio: z.number(),
  assistant: z.object({ visible: z.boolean() }),
  assistantHistory: z.object({ visible: z.boolean() }),
});
/**
 * The schema and the type share a name: as a value it parses, as a type it describes the result.
 */
export type WorkbenchLayoutState = z.infer<typeof WorkbenchLayoutState>;
export type RailMode = WorkbenchLayoutState["railMode"];
export type NavigationMode = WorkbenchLayoutState["navigation"]["mode"];

export interface SharedWidths {
  workspaceWidth: number;
  assistantWidth: number;
}

export const defaultLayoutState: WorkbenchLayoutState = {
  railMode: "ai",
  navigation: { mode: "expanded" },
  workspaceAssistantRatio: defaultRatio,
  assistant: { visible: true },
  assistantHistory: { visible: true },
};

/**
 * Keeps two rules: the ratio lies within its limits, and the history is never visible without the
 * assistant.
 */
export function normalizeLayoutState(state: WorkbenchLayoutState): WorkbenchLayoutState {
  // NaN would pass through a clamp, so it has to be replaced first. An infinite ratio gives the
  // default too, not a limit.
  const ratio = Number.isFinite(state.workspaceAssistantRatio) ? state.workspaceAssistantRatio : defaultRatio;
  return {
    ...state,
    workspaceAssistantRatio: clamp(ratio, minRatio, maxRatio),
    assistantHistory: { visible: state.assistant.visible && state.assistantHistory.visible },
  };
}

type State = WorkbenchLayoutState;

/** Each gives a normalized state. */
export const layoutReducers = {
  setRailMode: (state: State, railMode: RailMode): State => changed(state, { railMode }),
  setNavigationMode: (state: State, mode: NavigationMode): State => changed(state, { navigation: { mode } }),
  toggleNavigationMode: (state: State): State =>
    layoutReducers.setNavigationMode(state, state.navigation.mode === "expanded" ? "collapsed" : "expanded"),
  // Hiding the assistant also clears the history's flag. Showing it again doesn't bring the
  // history back.
  setAssistantVisible: (state: State, visible: boolean): State => changed(state, { assistant: { visible } }),
  toggleAssistant: (state: State): State => layoutReducers.setAssistantVisible(state, !state.assistant.visible),
  // While the assistant is hidden, a true is normalized back to false.
  setAssistantHistoryVisible: (state: State, visible: boolean): State =>
    changed(state, { assistantHistory: { visible } }),
  toggleAssistantHistory: (state: State): State =>
    layoutReducers.setAssistantHistoryVisible(state, !state.assistantHistory.visible),
  resizeWorkspaceAssistant(state: State, { workspaceWidth, assistantWidth }: SharedWidths): State {
    const shared = workspaceWidth + assistantWidth;
    // Widths of 680 and 380 give 680 / 1060, about 0.64. Without any width there is no ratio to
    // take, and the state stays as it is.
    return shared > 0 ? changed(state, { workspaceAssistantRatio: workspaceWidth / shared }) : state;
  },
};

/**
 * The merge is shallow: a nested object such as `navigation` is replaced whole, so a change must
 * carry all of its fields.
 */
function changed(state: State, changes: Partial<State>): State {
  return normalizeLayoutState({ ...state, ...changes });
}
