import type { ComponentType } from "react";
import { create } from "zustand";
import type { ChatSlots } from "./ChatSlots.ts";
import type { PluginSlots } from "./PluginSlots.ts";
import type { SignedInSlots } from "./SignedInSlots.ts";
import type { WorkbenchSlots } from "./WorkbenchSlots.ts";

/** What the shell shows or calls of the layers above it. */
export interface ShellSlots extends WorkbenchSlots, ChatSlots, Partial<SignedInSlots> {
  plugins: PluginSlots;
  /** Alone in a window whose address asks for it. */
  TrafficMonitorWindow: ComponentType;
  UpdateUiRoot: ComponentType;
}

// The page's entry fills them before anything is drawn or called. Only the signed-in window's come later.
export const useShellSlots = create<ShellSlots>(() => ({}) as ShellSlots);

export const shellSlots = useShellSlots.getState;

/** For the page's entry. */
export function fillShellSlots(slots: ShellSlots): void {
  useShellSlots.setState(slots);
}
