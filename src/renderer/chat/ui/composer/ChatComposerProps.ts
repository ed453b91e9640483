import type { AuthorizationPreference, ChatRequestData, ChatSessionMode, ChatTurnMode } from "@korvane/protocol";
import type { ReactNode, Ref, RefObject } from "react";
import type { ChatContentItem } from "../../../shell/slots/ChatSlots.ts";
import type { ChatSendPayload } from "../../runtime/requests/ChatSendPayload.ts";
import type { AttachmentOptions } from "./attachments/AttachmentList.ts";
import type { ChatEditorOptions, GivenContent, SendOptions } from "./editor/ChatEditor.ts";
import type { FileReferenceItem } from "./pickers/fileReferences.ts";
import type { SkillSource } from "./pickers/SkillChoice.ts";
import type { ComposerSkill } from "./pickers/skillSources.ts";
import type { SelectedProject } from "./withProjectBinding.ts";

type Picked<Value> = Promise<Value | null | undefined>;

/** `desktopComposerFiles` has all that concerns local files but `onOpenFile`. */
export interface ChatComposerProps
  extends AttachmentOptions,
    SkillSource,
    Pick<ChatEditorOptions, "canSend" | "beforeSend" | "onSend" | "onDraftChange"> {
  ref?: Ref<ChatComposerHandle>;
  /**
   * On the home page the box is taller, its lists open below it, and it never offers Stop. In a form it is one field
   * among others: nothing is sent from it, Enter starts a new line, and the host reads it through `getPayload`.
   */
  variant?: "chat" | "home" | "form";
  /** In place of the chat's own words. */
  placeholder?: string;
  editable?: boolean;
  /** By a card that asks something first. Half a message stays in view beneath it. */
  isCovered?: boolean;
  /** Why nobody can write here, now or later. */
  lockedReason?: string;
  canStop?: boolean;
  onStop?(): void;

  skills?: readonly ComposerSkill[];
  sessionFiles?: readonly FileReferenceItem[];
  listProjectFiles?(projectPath: string, query: string): Promise<FileReferenceItem[]>;

  onPickFile?(): Picked<string>;
  /** Preferred to `onPickFile`. */
  onPickFiles?(): Picked<string[]>;
  onOpenFile?(path: string): void;

  onPickDirectory?(): Picked<string>;
  /** Told after every message that went out with a project. */
  onProjectUsed?(project: SelectedProject): void;
  /** Selected whenever it changes. Null, or a project without path or name, clears the selection. */
  initialProject?: Partial<SelectedProject> | null;

  extraData?: ChatRequestData;
  modelRef?: string | null;
  modelDisplayName?: string | null;
  authorizationPreference?: AuthorizationPreference;
  authorizationControl?: ReactNode;
  /** After the plus. */
  leftActions?: ReactNode;
  rightActions?: ReactNode | ((context: RightActionsContext) => ReactNode);

  /** Shown once. Handing it in again, or one that the composer has reported itself, undoes no typing. */
  restoreDraft?: ChatSendPayload | null;
  /** Says that what stands here would be lost with the page. */
  isUnsaved?: boolean;
  /** With `onRequestedModeChange` the host holds the mode, else the composer does. */
  requestedMode?: ChatTurnMode;
  onRequestedModeChange?(mode: "plan" | undefined): void;
}

export interface RightActionsContext {
  requestedMode: ChatTurnMode | undefined;
  /** The message box. */
  composerRef: RefObject<HTMLElement | null>;
  /** The row at its lower edge. */
  toolbarRef: RefObject<HTMLElement | null>;
}

export interface ChatComposerHandle {
  /** Replaces the text or is added to it. The session mode goes with the next message only. False when nothing was changed. */
  applyContent(items: readonly ChatContentItem[], options?: GivenContent & { sessionMode?: ChatSessionMode }): boolean;
  /** Replaces text and attachments with a message's, and reports that as the draft. */
  restorePayload(payload: ChatSendPayload): void;
  pickFile(): Promise<void>;
  addDroppedFiles(files: readonly File[]): void;
  /** False when the message was held back, and stays. */
  submit(options?: SendOptions): boolean;
  getPayload(): ChatSendPayload;
  focus(): void;
}
