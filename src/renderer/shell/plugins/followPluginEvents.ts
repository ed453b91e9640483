import { acquireContextLease } from "../operations/contextLease.ts";
import { queryClient } from "../operations/queryClient.ts";
import { handlePluginEvent } from "./handlePluginEvent.ts";

/** Events of any other agent context than the present, ready one are dropped. */
export function followPluginEvents(): () => void {
  return window.agentAPI.onPluginEvent(({ event, contextLifecycleGeneration }) => {
    const contextLease = acquireContextLease();
    if (contextLease?.contextLifecycleGeneration !== contextLifecycleGeneration) return;
    void handlePluginEvent({ event, queryClient, contextLease });
  });
}
