import type { ComponentType } from "react";
import { create } from "zustand";
import type { ProjectFolderEntry } from "#shared/localData/storedEntries.ts";
import type { NavigationToggleProps } from "./chrome/NavigationToggle.tsx";

/** What the frame shows in its regions. Each may be lazy: it gets a `Suspense` and an error boundary of its own. */
export interface RegionSlots {
  NavigationSidebar: ComponentType<NavigationSidebarProps>;
  /** Beside the navigation, on analysis pages. It reads the tree and opens its boards itself, and fills 175 px: `h-full`. */
  BoardTreeNav: ComponentType<BoardTreeNavProps>;
  /** Stays mounted while the assistant is hidden. It fills its region: `h-full`. */
  ChatPanelHost: ComponentType<ChatPanelHostProps>;
  /** Stays mounted while the history is hidden. It fills the region below the header: `h-full`. */
  SessionHistoryPanel: ComponentType<SessionHistoryPanelProps>;
}

export interface NavigationSidebarProps extends NavigationToggleProps {
  /** The rail shows its own button to expand, because the window's buttons take that place. */
  showCollapsedToggle: boolean;
  isMac: boolean;
  isMacFullScreen: boolean;
}

export interface BoardTreeNavProps {
  /** The board of the active tab. */
  selectedNodeId: string | null;
  onClose(): void;
  onGoHome(): void;
}

export interface ChatPanelHostProps {
  newSessionKey: number;
  sessionId: string | null;
  /** The name that the user has just given to this session in the history. */
  title?: string;
  visible: boolean;
  historyOpen: boolean;
  actions: { toggleAssistant(): void; toggleAssistantHistory(): void };
  onNewSession(): void;
  onSelectSession(sessionId: string): void;
  /** Tells the user itself when the file can't be opened. */
  onOpenFile(path: string): void;
  onPickFile(): Promise<string | null>;
  onPickFiles(): Promise<string[]>;
  onPickDirectory(): Promise<string | null>;
  projectHistory: ProjectFolderEntry[];
  onProjectUsed(project: { path: string; name: string }): void;
}

export interface SessionHistoryPanelProps {
  currentSessionId: string | null;
  visible: boolean;
  onNewSession(): void;
  onSelectSession(sessionId: string): void;
  onRenameSession(sessionId: string, title: string): void;
  onDeleteSession(sessionId: string): void;
}

// They come together with the frame.
export const useRegionSlots = create<RegionSlots>(() => ({}) as RegionSlots);

/** For whoever loads the signed-in window. */
export function fillRegionSlots(slots: RegionSlots): void {
  useRegionSlots.setState(slots);
}
