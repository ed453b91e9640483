import { isEqual, omit, once } from "es-toolkit";
import { translate } from "../../i18n/i18n.ts";
import type { OpenChatOptions } from "../../shell/slots/ChatSlots.ts";
import { getSessionScope } from "../../shell/state/sessionScope.ts";
import { toast } from "../../ui-kit/feedback/toast.ts";
import { shownSessionId, useAssistantPanelStore } from "../../workbench/assistant/useAssistantPanelStore.ts";
import { writeIn } from "../../workbench/assistant/writeIn.ts";
import { useWorkbenchLayoutBoundStore } from "../../workbench/layout/useWorkbenchLayoutBoundStore.ts";
import type { ChatSendPayload } from "../runtime/requests/ChatSendPayload.ts";
import { draftKeyOf } from "../ui/composer/drafts/ComposerDraftStore.ts";
import { getComposerDraftStore } from "../ui/composer/drafts/getComposerDraftStore.ts";
import { buildInjectedPromptPayload } from "./buildInjectedPromptPayload.ts";
import type { PendingInput, QueuedMessage } from "./PendingInput.ts";

export interface OpenChatRequest extends OpenChatOptions {
  /** A whole message, as a composer makes it. It is sent, and the options for content are passed over. */
  payload?: ChatSendPayload;
}

/** Longer than the slowest double click, and too short to ask for the same thing again on purpose. */
const SAME_PRESS_MS = 1000;

/** What an opener asked for last. */
interface Wish {
  request: OpenChatRequest;
  input: PendingInput;
  visitKey: number;
  at: number;
  withdraw(): void;
}

let latestWish: Wish | undefined;

/**
 * Shows the assistant, and hands the chosen chat something to put into its composer or to send. Returns the function
 * that withdraws a message, for as long as it hasn't left. A wish that is on its way already isn't granted twice.
 */
export function openChat(request: OpenChatRequest = {}): () => void {
  const { sessionId, newSession, analysisSessionKey, contextLease } = request;
  if (contextLease?.isCurrent() === false) {
    request.onSendFailed?.();
    return () => {};
  }
  useWorkbenchLayoutBoundStore.getState().setAssistantVisible(true);
  writeIn("chat");
  if (latestWish && isOnItsWay(latestWish, request)) return latestWish.withdraw;
  const input = inputOf(request);
  const panel = useAssistantPanelStore.getState;
  panel().openWithInput({ sessionId, newSession, analysisSessionKey, pendingInput: input });
  const withdraw = input?.dispatch === "send" ? watchUntilTaken(input) : () => {};
  if (input) latestWish = { request, input, visitKey: panel().newSessionKey, at: performance.now(), withdraw };
  return withdraw;
}

/** True for the second click of a double click, and for as long as the chat hasn't taken what the first one asked for. */
function isOnItsWay({ request, input, visitKey, at }: Wish, again: OpenChatRequest): boolean {
  const { pendingInput, newSessionKey } = useAssistantPanelStore.getState();
  if (newSessionKey !== visitKey || !isEqual(subjectOf(request), subjectOf(again))) return false;
  return pendingInput === input || performance.now() - at < SAME_PRESS_MS;
}

/** Openers choose between a new session and the one on show by what the assistant shows at that moment. */
function subjectOf(request: OpenChatRequest): object {
  return omit(request, ["newSession", "analysisSessionKey", "contextLease", "onSendFailed"]);
}

function inputOf(request: OpenChatRequest): PendingInput | null {
  const { payload, content = [], dispatch, sessionMode, modelRef, biDashboard, openFilePicker } = request;
  if (payload) return queuedMessage(payload, request);
  if (content.length === 0 && !biDashboard && !openFilePicker) return null;
  const input = { content, sessionMode, biDashboard };
  return dispatch === "send" && !openFilePicker
    ? queuedMessage({ ...buildInjectedPromptPayload(input), ...(modelRef && { modelRef }) }, request)
    : { ...input, dispatch: "focus", openFilePicker };
}

function queuedMessage(payload: ChatSendPayload, { requestId, onSendFailed }: OpenChatRequest): QueuedMessage {
  const scope = getSessionScope();
  const giveBack = once((draftKey = draftKeyOf(shownSessionId(useAssistantPanelStore.getState()))) => {
    if (scope) getComposerDraftStore()?.giveBack(scope, draftKey, payload);
    toast.warning(translate("somethingWentWrong"));
    try {
      onSendFailed?.();
    } catch (error) {
      console.error("[chat-injected-prompt] recovery callback failed", { error });
    }
  });
  return { dispatch: "send", payload, requestId, isTaken: false, giveBack };
}

/** A message is for one chat. It isn't sent to another that the user turns to, nor lost when it has to make way. */
function watchUntilTaken(message: QueuedMessage): () => void {
  const panel = useAssistantPanelStore.getState;
  const visitKey = panel().newSessionKey;
  const stop = useAssistantPanelStore.subscribe(({ pendingInput, newSessionKey, consumePendingInput }) => {
    if (pendingInput === message && newSessionKey === visitKey) return;
    stop();
    if (message.isTaken) return;
    if (pendingInput === message) consumePendingInput();
    message.giveBack();
  });
  return () => {
    stop();
    if (panel().pendingInput === message) panel().consumePendingInput();
  };
}
