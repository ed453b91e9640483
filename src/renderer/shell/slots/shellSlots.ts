import type { ComponentType } from "react";
import { create } from "zustand";
import type { ChatSlots } from "./ChatSlots.ts";
import type { PluginSlots } from "./PluginSlots.ts";
import type { WorkbenchSlots } from "./WorkbenchSlots.ts";

/** What the shell shows or calls of the layers above it. Whatever is missing is passed over. */
export interface ShellSlots extends Partial<WorkbenchSlots>, Partial<ChatSlots> {
  plugins?: PluginSlots;
  /** What is told and asked of the stores' browsers on every page. */
  BrowserNotices?: ComponentType;
  /** Alone in a window whose address asks for it. */
  TrafficMonitorWindow?: ComponentType;
  UpdateUiRoot?: ComponentType;
}

export const useShellSlots = create<ShellSlots>(() => ({}));

export const shellSlots = useShellSlots.getState;

/** For the page's entry. Slots whose code loads lazily may be filled later, once it is there. */
export function fillShellSlots(slots: ShellSlots): void {
  useShellSlots.setState(slots);
}
