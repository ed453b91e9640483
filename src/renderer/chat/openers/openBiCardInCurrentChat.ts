/*
 * Offers the card to the assistant panel as pending input, then waits for the first outcome: the
 * composer's answer, a change of chat, other input in its place, or the timeout.
 */
import { type BiDashboardReference, checked, NewBiDashboardReference } from "@korvane/protocol";
import {
  captureBiChatTarget,
  isBiChatTargetCurrent,
  shouldCreateBiChat,
} from "../../workbench/assistant/biChatTarget.ts";
import { useAssistantPanelStore } from "../../workbench/assistant/useAssistantPanelStore.ts";
import { useWorkbenchLayoutBoundStore } from "../../workbench/layout/useWorkbenchLayoutBoundStore.ts";
import type { ComposerInput } from "./PendingInput.ts";

const HANDOFF_TIMEOUT_MS = 4000;

/** Puts a board's card into the composer on screen, and tells whether it arrived. Rejects only for a faulty card. */
export async function openBiCardInCurrentChat(
  card: BiDashboardReference,
  isStillValid = () => true,
  target = captureBiChatTarget(),
): Promise<boolean> {
  const panel = useAssistantPanelStore.getState;
  // Input that is already waiting is not pushed aside for a card.
  if (!isStillValid() || !isBiChatTargetCurrent(target) || panel().pendingInput) return false;
  const biDashboard = checked(NewBiDashboardReference, card);
  const layout = useWorkbenchLayoutBoundStore.getState();
  // Decided before the assistant is shown, since it depends on whether it was visible.
  const newSession = shouldCreateBiChat(panel(), layout.layoutState.assistant.visible);
  layout.setAssistantVisible(true);

  return new Promise((resolve) => {
    let isFinished = false;
    const input: ComposerInput = {
      dispatch: "focus",
      content: [],
      biDashboard,
      canApply: () => !isFinished && isStillValid() && isBiChatTargetCurrent(expected),
      onApplyResult: finish,
    };
    panel().openWithInput({ newSession, pendingInput: input });
    // Captured anew, because opening may have moved the panel to another session.
    const expected = captureBiChatTarget();
    const timer = setTimeout(() => finish(false), HANDOFF_TIMEOUT_MS);
    const stopWatching = useAssistantPanelStore.subscribe(({ pendingInput }) => {
      // A null input alone is no failure: the composer may have taken it and still owe its result.
      if (!isBiChatTargetCurrent(expected) || (pendingInput && pendingInput !== input)) finish(false);
    });

    function finish(applied: boolean) {
      isFinished = true;
      clearTimeout(timer);
      stopWatching();
      // Takes back only its own input, never a successor's.
      if (panel().pendingInput === input) panel().consumePendingInput();
      resolve(applied);
    }
  });
}
