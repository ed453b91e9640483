/*
 * Checks the fitted columns at chosen window widths, several of them right at a limit. At 1525 px
 * the open columns fit exactly: 224 + 680 + 1 + 380 + 240. One pixel less and the history goes.
 */
import { expect, test } from "vitest";
import { computeWorkbenchLayout, type LayoutOptions, type LayoutPreset } from "./computeWorkbenchLayout.ts";
import { defaultLayoutState } from "./WorkbenchLayoutState.ts";

/**
 * A case gives only what differs from the defaults; `ratio` and `preset` are taken out, and the
 * rest goes on as the options.
 */
type Given = LayoutOptions & { ratio?: number; preset?: LayoutPreset };

// Navigation, board tree, workspace, divider, assistant, history.
test.each<[number, Given, number[]]>([
  [1920, {}, [224, 0, 931, 1, 524, 240]],
  [1525, {}, [224, 0, 680, 1, 380, 240]],
  [1524, {}, [224, 0, 831, 1, 468, 0]],
  [1440, {}, [224, 0, 778, 1, 437, 0]],
  [1284, {}, [60, 0, 783, 1, 440, 0]],
  [1121, {}, [60, 0, 680, 1, 380, 0]],
  [1000, {}, [60, 0, 940, 0, 0, 0]],
  [1000, { pinnedZone: "assistant" }, [60, 0, 680, 0, 380, 0]],
  [1280, { pinnedZone: "history" }, [60, 0, 680, 0, 380, 240]],
  [1200, { pinnedZone: "navigation", isAnalysisPage: true }, [224, 0, 976, 0, 0, 0]],
  [1200, { pinnedZone: "secondaryNav", isAnalysisPage: true }, [60, 175, 965, 0, 0, 0]],
  [1920, { ratio: 0.1 }, [224, 0, 728, 1, 727, 240]],
  [1920, { ratio: 0.9 }, [224, 0, 1075, 1, 380, 240]],
  [1920, { ratio: Number.NaN }, [224, 0, 931, 1, 524, 240]],
  [1920, { isAnalysisPage: true }, [224, 175, 819, 1, 461, 240]],
  [1920, { isAnalysisPage: true, preset: "workspace-focus" }, [224, 0, 1696, 0, 0, 0]],
  [1440, { preset: "assistant-focus" }, [60, 0, 729, 1, 410, 240]],
])("a window of %i px with %o has the columns %o", (width, { ratio = 0.64, preset, ...options }, columns) => {
  const preference = { ...defaultLayoutState, workspaceAssistantRatio: ratio };
  const layout = computeWorkbenchLayout(preference, width, preset, options);
  const { navigation, secondaryNav, workspace, assistant, history } = layout;
  // The layout has no width for the divider, so its column is derived from the flag.
  const divider = assistant.canResizeWithWorkspace ? 1 : 0;
  expect([navigation.width, secondaryNav.width, workspace.width, divider, assistant.width, history.width]).toEqual(
    columns,
  );
  // The launcher stands in for a closed assistant, but not under the two focus presets.
  expect(layout.showAssistantTag).toBe(assistant.width === 0 && !preset);
  // The fitting must leave the preference alone: at 1000 px the navigation is 60 px wide, yet the
  // state still says "expanded".
  expect(layout.state).toMatchObject({ navigation: { mode: "expanded" }, assistantHistory: { visible: true } });
});
