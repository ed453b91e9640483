import { type RefObject, useEffect } from "react";
import { isFieldInUse } from "../../../ui-kit/fieldInUse.ts";
import { useLatest } from "../../../ui-kit/useLatest.ts";
import { useAssistantPanelStore } from "../../../workbench/assistant/useAssistantPanelStore.ts";
import { type ComposerInput, type PendingInput, pendingInputOf } from "../../openers/PendingInput.ts";
import { useChatTransport } from "../../runtime/ChatProvider.tsx";
import type { ChatSendPayload } from "../../runtime/requests/ChatSendPayload.ts";
import type { ChatSendOptions } from "../../runtime/session/ChatSendController.ts";
import type { ChatTransport } from "../../runtime/transport/ChatTransport.ts";
import { resolveDefaultModel } from "../../runtime/transport/resolveDefaultModel.ts";
import type { ChatComposerHandle } from "../composer/ChatComposerProps.ts";
import type { ComposerDraftKey } from "../composer/drafts/ComposerDraftStore.ts";

interface InjectedPromptTarget {
  visitKey: number;
  sessionId: string | null;
  composerRef: RefObject<ChatComposerHandle | null>;
  /** The composer's. */
  draftKey: ComposerDraftKey;
  /** The composer shows its stored draft, and what is put in will be stored. */
  isComposerReady: boolean;
  /** The drafts are being saved, as they are before a quit. */
  isFrozen: boolean;
  /** Until then a queued message waits. */
  sendAllowed: boolean;
  /** Throws when the message doesn't go out. */
  send(payload: ChatSendPayload, options: ChatSendOptions): void;
}

/**
 * Takes what other pages have queued for this visit. An input stays in the store until the very step that uses it, so
 * it is used once whatever is mounted anew meanwhile. Nothing waits for a frame: a minimized window gets none.
 */
export function useInjectedPromptDispatch(target: InjectedPromptTarget): void {
  const { visitKey, sessionId, composerRef, isComposerReady, isFrozen, sendAllowed } = target;
  const transport = useChatTransport();
  const latest = useLatest(target);
  const input = useAssistantPanelStore((panel) => (panel.newSessionKey === visitKey ? pendingInputOf(panel) : null));

  useEffect(() => {
    if (input?.dispatch !== "focus" || !isComposerReady || isFrozen || !take(input)) return;
    const applied = fillComposer(composerRef.current, input);
    input.onApplyResult?.(applied);
  }, [input, isComposerReady, isFrozen, composerRef]);

  useEffect(() => {
    if (input?.dispatch !== "send" || !sendAllowed) return;
    let isCurrent = true;
    void withModel(input.payload, transport, sessionId).then((payload) => {
      if (!isCurrent || !take(input)) return;
      try {
        latest.current.send(payload, { requestId: input.requestId });
      } catch (error) {
        console.error("[chat-injected-prompt] local dispatch failed", { sessionId, error });
        input.giveBack(latest.current.draftKey);
      }
    });
    return () => {
      isCurrent = false;
    };
  }, [input, sendAllowed, transport, sessionId, latest]);

  // A message that a quit overtakes is saved with the draft.
  const latestInput = useLatest(input);
  useEffect(() => {
    const overtaken = latestInput.current;
    if (isFrozen && overtaken?.dispatch === "send" && take(overtaken)) overtaken.giveBack(latest.current.draftKey);
  }, [isFrozen, latestInput, latest]);
}

/** False when the input has been withdrawn or replaced since it was drawn. */
function take(input: PendingInput): boolean {
  const panel = useAssistantPanelStore.getState();
  if (panel.pendingInput !== input) return false;
  if (input.dispatch === "send") input.isTaken = true;
  panel.consumePendingInput();
  return true;
}

function fillComposer(composer: ChatComposerHandle | null, input: ComposerInput): boolean {
  const { content, sessionMode, biDashboard, openFilePicker, canApply } = input;
  const logFailure = (error: unknown) => console.error("[chat-injected-prompt] failed to fill the composer", { error });
  if (!composer || canApply?.() === false) return false;
  try {
    // Whoever had to wait for the agent may have gone on to write elsewhere.
    const options = { sessionMode, biDashboard, keepsText: true, leavesFocus: isFieldInUse() };
    const applied = composer.applyContent(content, options);
    if (openFilePicker) composer.pickFile().catch(logFailure);
    return applied;
  } catch (error) {
    logFailure(error);
    return false;
  }
}

async function withModel(payload: ChatSendPayload, transport: ChatTransport, sessionId: string | null) {
  if (payload.modelRef?.trim()) return payload;
  const { modelRef, displayName } = await resolveDefaultModel(transport, sessionId);
  return { ...payload, modelRef: modelRef ?? undefined, modelDisplayName: displayName ?? undefined };
}
