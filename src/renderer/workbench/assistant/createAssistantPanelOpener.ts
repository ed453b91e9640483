/*
 * Builds the opener that brings up the assistant panel with a chat in it: a "conversation" target
 * selects its session, and any other kind asks for a new one.
 */
import type { AssistantTarget } from "../../shell/state/ShellRoute.ts";
import { useWorkbenchLayoutBoundStore } from "../layout/useWorkbenchLayoutBoundStore.ts";
import type { Opener } from "../links/createShellNavigator.ts";
import { useAssistantPanelStore } from "./useAssistantPanelStore.ts";

export function createAssistantPanelOpener(): Opener<AssistantTarget> {
  return {
    async open(target) {
      const { selectSession, startNewSession } = useAssistantPanelStore.getState();
      // Comes first because both calls below also try to put the cursor into the chat.
      useWorkbenchLayoutBoundStore.getState().setAssistantVisible(true);
      if (target.kind === "conversation") selectSession(target.sessionId);
      else startNewSession();
      return { ok: true, channel: "assistant" };
    },
  };
}
