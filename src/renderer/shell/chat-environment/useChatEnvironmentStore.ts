import type { ToolPresentationSnapshot } from "@korvane/protocol";
import { create } from "zustand";

interface ChatEnvironmentState {
  /** Of the agent's context; null until one is known. */
  generation: number | null;
  /** Without it, the tool views use their built-in presentation. */
  toolPresentation: { snapshot: ToolPresentationSnapshot; snapshotGeneration: number } | null;
}

export const useChatEnvironmentStore = create<ChatEnvironmentState>(() => ({
  generation: null,
  toolPresentation: null,
}));
