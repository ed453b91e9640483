/*
 * Turns the preference and the window's width into the widths on screen. It first decides which
 * zones are open, by `fitLayoutZones` or, for a focus preset, by `fitFocusPreset`. The open zones
 * give the fixed widths, and `workspaceShare` divides what is left between workspace and
 * assistant. The functions are pure, and the preference comes back normalized but not fitted, so a
 * wider window can show the closed zones again.
 */
import { clamp } from "es-toolkit";
import { type NavigationMode, normalizeLayoutState, type WorkbenchLayoutState } from "./WorkbenchLayoutState.ts";
import { workbenchLayoutMetrics as metrics } from "./workbenchLayoutMetrics.ts";

export type LayoutPreset = "standard" | "workspace-focus" | "assistant-focus";

/** What a narrow window gives up, in this order. The navigation only collapses. */
const ZONES = ["history", "navigation", "secondaryNav", "assistant"] as const;
export type LayoutZone = (typeof ZONES)[number];
type OpenZones = Record<LayoutZone, boolean>;

export interface LayoutOptions {
  isAnalysisPage?: boolean;
  analysisPanelVisible?: boolean;
  /** The zone that the user touched last. The fitting spares it. */
  pinnedZone?: LayoutZone | null;
}

/** What is on screen. */
export interface WorkbenchLayout {
  preset: LayoutPreset;
  /** The preference, not fitted. */
  state: WorkbenchLayoutState;
  navigation: { width: number; visible: true; mode: NavigationMode };
  secondaryNav: { width: number; visible: boolean };
  workspace: { width: number; visible: true };
  assistant: { width: number; visible: boolean; showHistory: boolean; canResizeWithWorkspace: boolean };
  history: { width: number; visible: boolean };
  /** The launcher shows. */
  showAssistantTag: boolean;
  /** The assistant is shown although the row is then wider than the window. */
  isNarrowFallback: boolean;
}

const DIVIDER_WIDTH = metrics.workspaceAssistantDividerWidth;
/**
 * The least that workspace and assistant need side by side, without the divider: 680 + 380 = 1060
 * px by the tests.
 */
const MIN_SHARED_WIDTH = metrics.workspaceMinWidth + metrics.assistantMinWidth;

export function computeWorkbenchLayout(
  preference: WorkbenchLayoutState,
  viewportWidth: number,
  preset: LayoutPreset = "standard",
  { isAnalysisPage = false, analysisPanelVisible = true, pinnedZone = null }: LayoutOptions = {},
): WorkbenchLayout {
  const state = normalizeLayoutState(preference);
  const wanted: OpenZones = {
    history: state.assistantHistory.visible,
    navigation: state.navigation.mode === "expanded",
    secondaryNav: isAnalysisPage && analysisPanelVisible,
    assistant: state.assistant.visible,
  };
  const open =
    preset === "standard"
      ? fitLayoutZones(wanted, viewportWidth, pinnedZone)
      : fitFocusPreset(wanted, viewportWidth, preset);
  const fixed = fixedWidths(open);
  const space = Math.max(viewportWidth - fixed.total, 0);
  // Happens when the assistant was spared or a preset demands it. At 1000 px with the assistant
  // pinned, 940 px are left for 1061, so both columns get their minimum and the divider can't be
  // dragged.
  const isNarrowFallback = open.assistant && space - DIVIDER_WIDTH < MIN_SHARED_WIDTH;
  const shared = isNarrowFallback ? MIN_SHARED_WIDTH : space - DIVIDER_WIDTH;
  // The assistant later gets `shared - workspaceWidth`, so rounding the one never costs the pair a
  // pixel.
  const workspaceWidth = open.assistant ? workspaceShare(shared, state.workspaceAssistantRatio) : space;

  return {
    preset,
    state,
    navigation: { width: fixed.navigation, visible: true, mode: open.navigation ? "expanded" : "collapsed" },
    secondaryNav: { width: fixed.secondaryNav, visible: open.secondaryNav },
    workspace: { width: workspaceWidth, visible: true },
    assistant: {
      width: open.assistant ? shared - workspaceWidth : 0,
      visible: open.assistant,
      showHistory: open.history,
      canResizeWithWorkspace: open.assistant && !isNarrowFallback,
    },
    history: { width: fixed.history, visible: open.history },
    showAssistantTag: !open.assistant && preset === "standard",
    isNarrowFallback,
  };
}

/**
 * Closes one zone after another until the rest fits. At 1284 px the history goes first, but 1285
 * px are still needed, so the navigation collapses; then 1121 are enough and the assistant stays.
 * If a pinned zone is spared, the result may still be too wide.
 */
function fitLayoutZones(wanted: OpenZones, viewportWidth: number, pinnedZone: LayoutZone | null): OpenZones {
  // A copy, since the loop writes to it.
  const open = { ...wanted };
  for (const zone of ZONES) {
    if (requiredWidth(open) <= viewportWidth) break;
    // The history can't stay without the assistant, and whoever closes it wants to see the chat.
    const isSpared = zone === pinnedZone || (zone === "assistant" && pinnedZone === "history");
    if (!isSpared) open[zone] = false;
  }
  return open;
}

/**
 * The preset decides on the assistant and the history, whatever the user prefers, and closes the
 * board tree. Only the navigation gives way: at 1440 px "assistant-focus" would need 1525, so it
 * collapses. Pinned zones play no part here.
 */
function fitFocusPreset(wanted: OpenZones, viewportWidth: number, preset: LayoutPreset): OpenZones {
  const showsAssistant = preset === "assistant-focus";
  const open = { ...wanted, secondaryNav: false, assistant: showsAssistant, history: showsAssistant };
  return { ...open, navigation: open.navigation && requiredWidth(open) <= viewportWidth };
}

/**
 * The narrowest window that holds these zones. Without the assistant the divider goes too, and the
 * workspace needs just its own minimum.
 */
function requiredWidth(open: OpenZones): number {
  return fixedWidths(open).total + (open.assistant ? MIN_SHARED_WIDTH + DIVIDER_WIDTH : metrics.workspaceMinWidth);
}

function fixedWidths(open: OpenZones) {
  // Closed means collapsed here: the navigation keeps its narrow width, while the other zones go
  // down to 0.
  const navigation = open.navigation ? metrics.navigationExpandedWidth : metrics.navigationCollapsedWidth;
  const secondaryNav = open.secondaryNav ? metrics.secondaryNavWidth : 0;
  const history = open.history ? metrics.assistantHistoryWidth : 0;
  return { navigation, secondaryNav, history, total: navigation + secondaryNav + history };
}

/**
 * The ratio applies within limits. With 1455 px to share, 0.1 is raised to half, 727.5, rounded to
 * 728; 0.9 is held at 1075, which leaves the assistant its 380.
 */
function workspaceShare(shared: number, ratio: number): number {
  // In a wide window the assistant may outgrow its maximum, up to half of the shared space.
  const widestAssistant = Math.max(metrics.assistantMaxWidth, shared / 2);
  const narrowest = Math.max(metrics.workspaceMinWidth, shared - widestAssistant);
  return Math.round(clamp(shared * ratio, narrowest, shared - metrics.assistantMinWidth));
}
