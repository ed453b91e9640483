import type { BiDashboardReference, ChatSessionMode, ToolPresentationSnapshot } from "@korvane/protocol";
import type { QueryKey } from "@tanstack/react-query";
import type { ReactNode } from "react";
import type { localFiles } from "../chat-environment/localFiles.ts";
import type { ContextLease } from "../operations/contextLease.ts";

export interface ChatSlots {
  /** Missing until the composer's code is loaded, which is when there can be drafts. */
  getComposerDraftStore?(): { freeze(): () => void; flushAll(): Promise<void> } | undefined;
  chatQueryKeys: { all: QueryKey; sessionLists: QueryKey };
  openChat(options: OpenChatOptions): void;
  /** Hands the card to the chat that the assistant shows at the moment of the call; true when it was added. */
  openBiCardInCurrentChat(card: BiDashboardReference, isCurrent: () => boolean): Promise<boolean>;
}

export type ChatEnvironment = typeof localFiles & {
  toolPresentationSnapshot?: ToolPresentationSnapshot;
  modelCatalogScope: string;
  modelCatalogEnabled: boolean;
  children: ReactNode;
};

/** Text that isn't ours doesn't count as the user's word. A skill without slug or name goes by its id. */
export type ChatContentItem =
  | { type: "text"; value: string; isOurs?: boolean }
  | { type: "skill"; skillId: string; slug?: string; name?: string; source?: string };

/** With neither `newSession` nor `sessionId`, the content goes to the chat that is shown. */
export interface OpenChatOptions {
  sessionId?: string;
  newSession?: boolean;
  analysisSessionKey?: string;
  content?: ChatContentItem[];
  /** "focus", the default, fills the composer; "send" sends at once. */
  dispatch?: "focus" | "send";
  sessionMode?: ChatSessionMode;
  modelRef?: string;
  /** The agent's events about what was sent carry it. */
  requestId?: string;
  biDashboard?: BiDashboardReference;
  /** Never sends, whatever `dispatch` says. */
  openFilePicker?: boolean;
  /** Nothing happens once it is no longer current. */
  contextLease?: ContextLease;
  /** Called once if what was to be sent doesn't go out. */
  onSendFailed?(): void;
}
