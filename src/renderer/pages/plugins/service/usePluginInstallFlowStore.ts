import type { ChatSessionStatus, PluginRecord } from "@korvane/protocol";
import { omit } from "es-toolkit";
import { useEffect } from "react";
import { create } from "zustand";

export type PluginFlowKind = "install" | "update" | "reauthorize";

/** A chat in which the agent sets a plugin up. */
export interface PluginFlow {
  kind: PluginFlowKind;
  sessionId: string | null;
  sessionStatus: ChatSessionStatus | null;
  /** When the agent was told. Its list says nothing of this flow before that. */
  stateSetAt: number | null;
}

interface PluginInstallFlowStore {
  /** By the plugin's name: each may be set up in a chat of its own. */
  flows: Record<string, PluginFlow>;
  start(pluginName: string, kind: PluginFlowKind): void;
  markStateSet(pluginName: string): void;
  /** A flow never moves to another session. */
  bindSession(pluginName: string, sessionId: string): void;
  syncSessionStatus(pluginName: string, status: ChatSessionStatus): void;
  markCompleted(pluginName: string): void;
  reset(): void;
}

/** The shell empties it when the company or the agent's context changes. */
export const usePluginInstallFlowStore = create<PluginInstallFlowStore>((set, get) => {
  function change(pluginName: string, changes: Partial<PluginFlow>): void {
    const flow = get().flows[pluginName];
    if (flow) set(({ flows }) => ({ flows: { ...flows, [pluginName]: { ...flow, ...changes } } }));
  }

  return {
    flows: {},
    start(pluginName, kind) {
      const flow = { kind, sessionId: null, sessionStatus: null, stateSetAt: null };
      set(({ flows }) => ({ flows: { ...flows, [pluginName]: flow } }));
    },
    markStateSet: (pluginName) => change(pluginName, { stateSetAt: Date.now() }),
    bindSession(pluginName, sessionId) {
      if (!get().flows[pluginName]?.sessionId) change(pluginName, { sessionId });
    },
    syncSessionStatus: (pluginName, sessionStatus) => change(pluginName, { sessionStatus }),
    markCompleted: (pluginName) => set(({ flows }) => ({ flows: omit(flows, [pluginName]) })),
    reset: () => set({ flows: {} }),
  };
});

/** The plugin's flow, until the agent's list shows that it has come to an end. */
export function usePluginFlow({ name, state }: PluginRecord, listReadAt: number): PluginFlow | undefined {
  const flow = usePluginInstallFlowStore(({ flows }) => flows[name]);
  const isUnderWay = ["installing", "pending_auth", "updating"].includes(state);
  // What was read before the flow began says nothing of it: a new authorization starts from "installed".
  const isOver = !isUnderWay && flow != null && flow.stateSetAt !== null && listReadAt > flow.stateSetAt;

  useEffect(() => {
    if (isOver) usePluginInstallFlowStore.getState().markCompleted(name);
  }, [isOver, name]);

  return isOver ? undefined : flow;
}
