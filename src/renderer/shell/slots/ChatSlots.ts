import type { BiDashboardReference } from "@korvane/protocol";
import type { QueryKey } from "@tanstack/react-query";
import type { ContextLease } from "../operations/contextLease.ts";

export interface ChatSlots {
  getComposerDraftStore(): { freeze(): () => void; flushAll(): Promise<void> } | undefined;
  chatQueryKeys: { all: QueryKey };
  openChat(options: OpenChatOptions): void;
  /** Hands the card to the chat that the assistant shows at the moment of the call; true when it was added. */
  openBiCardInCurrentChat(card: BiDashboardReference, isCurrent: () => boolean): Promise<boolean>;
}

export interface OpenChatOptions {
  sessionId?: string;
  newSession?: boolean;
  analysisSessionKey?: string;
  content?: ({ type: "text"; value: string } | { type: "skill"; skillId: string })[];
  dispatch?: "focus";
  openFilePicker?: boolean;
  contextLease?: ContextLease;
}
