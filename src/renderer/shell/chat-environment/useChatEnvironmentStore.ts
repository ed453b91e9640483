import type { ToolPresentationSnapshot } from "@korvane/protocol";
import { create } from "zustand";

interface ChatEnvironmentState {
  /** Of the agent's context; null until one is known. */
  generation: number | null;
  /** How often the agent has begun to serve the signed-in company to this page. */
  arrivals: number;
  /** Without it, the tool views use their built-in presentation. */
  toolPresentation: { snapshot: ToolPresentationSnapshot; snapshotGeneration: number } | null;
}

export const useChatEnvironmentStore = create<ChatEnvironmentState>(() => ({
  generation: null,
  arrivals: 0,
  toolPresentation: null,
}));
