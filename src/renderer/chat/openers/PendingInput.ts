import type { BiDashboardReference, ChatSessionMode } from "@korvane/protocol";
import type { ChatContentItem } from "../../shell/slots/ChatSlots.ts";
import type { AssistantPanelState } from "../../workbench/assistant/useAssistantPanelStore.ts";
import type { ChatSendPayload } from "../runtime/requests/ChatSendPayload.ts";
import type { ComposerDraftKey } from "../ui/composer/drafts/ComposerDraftStore.ts";

/** What an opener leaves in the assistant panel's store, until the conversation on screen takes it. */
export type PendingInput = ComposerInput | QueuedMessage;

export interface InputContent {
  content: ChatContentItem[];
  sessionMode?: ChatSessionMode;
  biDashboard?: BiDashboardReference;
}

/** Goes into the composer. Sending it stays the user's act. */
export interface ComposerInput extends InputContent {
  dispatch: "focus";
  openFilePicker?: boolean;
  canApply?(): boolean;
  onApplyResult?(applied: boolean): void;
}

/** Is sent at once. */
export interface QueuedMessage {
  dispatch: "send";
  payload: ChatSendPayload;
  requestId?: string;
  /** Set by the conversation that takes it, which from then on either sends it or gives it back. */
  isTaken: boolean;
  /** Tells the sender that it wasn't sent, and leaves it in a composer: by default in the one on show, as its own session may be gone. */
  giveBack(draftKey?: ComposerDraftKey): void;
}

/** Only the openers put anything there. */
export const pendingInputOf = ({ pendingInput }: AssistantPanelState) => pendingInput as PendingInput | null;
