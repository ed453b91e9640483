/*
 * Draws the workbench as one row of five grid columns: navigation, workspace, divider, assistant
 * and history. `Columns` takes the widths from `useWorkbenchLayout`, calls the renderers for the
 * content, and hands the navigation's width on to the title row, the divider and a CSS variable on
 * the document's root. Clicks go through `useActionsOnScreen` to the actions of the layout store.
 * The divider and the launcher share `containerRef`, the frame around the title row and the grid.
 */
import { type CSSProperties, type ReactNode, useLayoutEffect, useMemo, useRef } from "react";
import { useTexts } from "../../i18n/useTranslation.ts";
import { workbenchRegionTexts } from "../../i18n/workbenchRegionTexts.ts";
import { cn } from "../../ui-kit/cn.ts";
import { writeIn } from "../assistant/writeIn.ts";
import type { LayoutPreset, WorkbenchLayout } from "../layout/computeWorkbenchLayout.ts";
import { useWorkbenchLayout } from "../layout/useWorkbenchLayout.ts";
import { useWorkbenchLayoutActions, useWorkbenchLayoutBoundStore } from "../layout/useWorkbenchLayoutBoundStore.ts";
import { useWorkbenchLayoutScope } from "../layout/useWorkbenchLayoutScope.ts";
import { workbenchLayoutMetrics as metrics } from "../layout/workbenchLayoutMetrics.ts";
import type { NavigationToggleProps } from "./chrome/NavigationToggle.tsx";
import { WINDOW_CHROME_HEIGHT, WorkbenchWindowChrome } from "./chrome/WorkbenchWindowChrome.tsx";
import { isMac } from "./chrome/windowState.ts";
import { HistoryHeader } from "./HistoryHeader.tsx";
import { AssistantLauncher } from "./launcher/AssistantLauncher.tsx";
import type { ChatPanelHostProps } from "./regionSlots.ts";
import { SideColumn } from "./SideColumn.tsx";
import { WorkspaceAssistantDivider } from "./WorkspaceAssistantDivider.tsx";

/** No region is told its width, so that a step of the divider draws none of them again. */
export interface RegionRenderers {
  /**
   * `Columns` calls these as plain functions while it renders. A hook belongs in the component
   * that a renderer returns, or it would run as one of `Columns`' own.
   */
  navigation(region: NavigationToggleProps): ReactNode;
  workspace(): ReactNode;
  /**
   * Called for a hidden assistant too, with `visible` false, so the content has to go by the flag.
   */
  assistant(region: Pick<ChatPanelHostProps, "visible" | "historyOpen" | "actions">): ReactNode;
  history(region: { visible: boolean }): ReactNode;
}

interface WorkbenchLayoutGridProps {
  preset?: LayoutPreset;
  renderers: RegionRenderers;
}

const NAVIGATION_WIDTH_VARIABLE = "--korvane-nav-column-width";
/**
 * Set on the workspace's section only while the launcher shows; the content inherits it. The 40 px
 * equal `SIZE` in computeLauncherDockBounds.ts, so change the two together.
 */
const ROOM_FOR_LAUNCHER = { "--launcher-room": "40px" } as CSSProperties;

/**
 * Renders nothing until the store has hydrated. `Columns` mounts only then, so none of its hooks
 * sees the state before that.
 */
export function WorkbenchLayoutGrid(props: WorkbenchLayoutGridProps) {
  useWorkbenchLayoutScope();
  // Or the regions would first be laid out for a window without width, and slide from there.
  return useWorkbenchLayoutBoundStore((store) => store.hasHydrated) && <Columns {...props} />;
}

function Columns({ preset, renderers }: WorkbenchLayoutGridProps) {
  const names = useTexts(workbenchRegionTexts);
  const containerRef = useRef<HTMLDivElement>(null);
  const layout = useWorkbenchLayout(preset);
  const { navigation, assistant, history } = layout;
  const { toggleNavigation, openAssistant, chatActions } = useActionsOnScreen(layout);
  // The navigation and the board tree share the first grid column. With widths of 224 and 175 it
  // is 399 px wide.
  const navigationWidth = navigation.width + layout.secondaryNav.width;
  // Without a divider its column stays, at 0 px. The row needs the same five tracks each time,
  // because CSS can't slide between track lists of different lengths.
  const dividerWidth = assistant.canResizeWithWorkspace ? metrics.workspaceAssistantDividerWidth : 0;
  // The title row gets this spread, so its memo compares the mode and the callback, not an object
  // that is new at each render.
  const toggle = { mode: navigation.mode, onToggleMode: toggleNavigation };
  usePublishedNavigationWidth(navigationWidth);

  return (
    <div ref={containerRef} className="surface-frame relative flex h-screen flex-col overflow-clip">
      {!isMac() && <WorkbenchWindowChrome navigationWidth={navigationWidth} {...toggle} />}
      <div
        data-slot="workbench-grid"
        className="grid min-h-0 flex-1 grid-rows-[100%] duration-200 ease-out in-[.workbench-resizing]:duration-0 transition-[grid-template-columns] motion-reduce:transition-none"
        style={{
          // The workspace gets the rest: its computed width, or less where the row would be wider than the window.
          gridTemplateColumns: `${navigationWidth}px minmax(0, 1fr) ${dividerWidth}px ${assistant.width}px ${history.width}px`,
        }}
      >
        <aside aria-label={names("navigation")} className="min-w-0 overflow-x-clip">
          {renderers.navigation(toggle)}
        </aside>
        <section
          aria-label={names("workspace")}
          className="isolate min-w-0 overflow-clip border-l"
          style={layout.showAssistantTag ? ROOM_FOR_LAUNCHER : undefined}
        >
          {renderers.workspace()}
        </section>
        <div className="relative bg-border">
          {assistant.canResizeWithWorkspace && (
            <WorkspaceAssistantDivider
              containerRef={containerRef}
              navigationWidth={navigationWidth}
              assistantHistoryWidth={history.width}
            />
          )}
        </div>
        <SideColumn
          label={names("assistant")}
          width={assistant.width}
          minWidth={metrics.assistantMinWidth}
          className={cn(layout.isNarrowFallback && "border-l")}
        >
          {renderers.assistant({ visible: assistant.visible, historyOpen: history.visible, actions: chatActions })}
        </SideColumn>
        <SideColumn
          label={names("assistantHistory")}
          width={history.width}
          minWidth={metrics.assistantHistoryWidth}
          className="flex flex-col border-l"
        >
          <HistoryHeader visible={history.visible} onToggle={chatActions.toggleAssistantHistory} />
          <div className="min-h-0 flex-1">{renderers.history({ visible: history.visible })}</div>
        </SideColumn>
      </div>
      <AssistantLauncher
        containerRef={containerRef}
        visible={layout.showAssistantTag}
        topInset={isMac() ? 0 : WINDOW_CHROME_HEIGHT}
        onOpen={openAssistant}
      />
    </div>
  );
}

/** The preference may say "shown" of a column that the window has no room for. The buttons go by what the user sees. */
function useActionsOnScreen({ state, navigation, assistant, history }: WorkbenchLayout) {
  const { setNavigationMode, setAssistantVisible, setAssistantHistoryVisible } = useWorkbenchLayoutActions();
  const preferredMode = state.navigation.mode;
  // The user wants the navigation expanded, but the fitting has collapsed it. A click would store
  // "collapsed", which is already on screen, so the callback is left out and `NavigationToggle`
  // draws nothing.
  const isTooNarrow = preferredMode === "expanded" && navigation.mode === "collapsed";
  // A step of the divider changes none of the dependencies below. The callbacks then stay the
  // same, and the memoized title row and launcher needn't render again.
  return useMemo(
    () => ({
      toggleNavigation: isTooNarrow
        ? undefined
        : () => setNavigationMode(preferredMode === "expanded" ? "collapsed" : "expanded"),
      openAssistant() {
        setAssistantVisible(true);
        writeIn("chat");
      },
      chatActions: {
        // Negates what is on screen. If the assistant is wanted but the window has no room for it,
        // this passes true; negating the preference would pass false and hide it for good.
        toggleAssistant: () => setAssistantVisible(!assistant.visible),
        toggleAssistantHistory: () => setAssistantHistoryVisible(!history.visible),
      },
    }),
    [
      isTooNarrow,
      preferredMode,
      assistant.visible,
      history.visible,
      setNavigationMode,
      setAssistantVisible,
      setAssistantHistoryVisible,
    ],
  );
}

/** The mask of a company switch begins there. */
function usePublishedNavigationWidth(width: number): void {
  // A layout effect runs before the browser paints, so the variable and the grid change in the
  // same frame. The cleanup also runs before each new width, and on unmount it leaves no old value
  // on the root.
  useLayoutEffect(() => {
    const { style } = document.documentElement;
    style.setProperty(NAVIGATION_WIDTH_VARIABLE, `${width}px`);
    return () => void style.removeProperty(NAVIGATION_WIDTH_VARIABLE);
  }, [width]);
}
