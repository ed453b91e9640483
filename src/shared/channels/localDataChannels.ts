/*
 * Types the requests for data kept on this device: plans, project folders, chat drafts, favorites
 * and the saved workspace session. Most draft and session requests carry their scope inside the
 * request object, so the context that was meant travels with the data. No events are declared, so
 * a page has to ask again to see a change.
 */
import type { AppContext } from "@korvane/protocol";
import type { ChatComposerDraft } from "../localData/chatComposerDraft.ts";
import type {
  DraftAssociation,
  FavoriteEntry,
  PendingDraftEntry,
  ProjectFolderEntry,
  UnreadableDraft,
  UnreadableDraftBackupEntry,
} from "../localData/storedEntries.ts";
import type { Request } from "./channelKinds.ts";

/** A request whose one argument names the account and company that it is meant for. */
type Scoped<Fields, Answer = void> = Request<[request: { scope: AppContext } & Fields], Answer>;

/**
 * Project history takes the account and company as two plain strings, so swapping them still
 * compiles. Loading a session takes the bare context, while saving one wraps it as scope beside
 * the snapshot. Discarding a pending draft or backing up an unreadable one names a revision as
 * well as a key, so the request refers to one state of that draft. The session snapshot is unknown
 * both ways, and whoever loads it has to check its shape.
 */
export interface LocalDataChannels {
  "plan-document:read": Request<[sessionId: string], { markdown: string }>;
  "plan-document:write": Request<[sessionId: string, markdown: string]>;
  "chat:project-history:list": Request<[accountId: string, companyId: string], ProjectFolderEntry[]>;
  "chat:project-history:record": Request<[accountId: string, companyId: string, path: string, name: string]>;
  "chat:draft:load": Scoped<{ draftKey: string }, ChatComposerDraft | null>;
  "chat:draft:save": Scoped<{ draftKey: string; draft: ChatComposerDraft }>;
  "chat:draft:clear": Scoped<{ draftKey: string }>;
  "chat:draft:associate": Scoped<{ pendingKey: string; sessionKey: string }, DraftAssociation>;
  "chat:draft:list-pending": Scoped<object, PendingDraftEntry[]>;
  "chat:draft:discard-pending": Scoped<{ draftKey: string; revision: string }>;
  "chat:draft:inspect-unreadable": Scoped<{ draftKey: string }, UnreadableDraft | null>;
  "chat:draft:backup-unreadable": Scoped<{ draftKey: string; revision: string }>;
  "chat:draft:list-unreadable-backups": Scoped<object, UnreadableDraftBackupEntry[]>;
  "chat:draft:read-unreadable-backup": Scoped<{ id: string }, string | null>;
  "chat:draft:delete-unreadable-backup": Scoped<{ id: string }>;
  /** Answers the paths that are no longer readable files. */
  "chat:draft:check-attachments": Scoped<{ draftKey: string; expectedPaths: string[] }, string[]>;
  "favorites:list": Request<[itemType?: string], FavoriteEntry[]>;
  "favorites:add": Request<[itemType: string, itemId: string, data: unknown]>;
  "favorites:remove": Request<[itemType: string, itemId: string]>;
  "favorites:is-favorite": Request<[itemType: string, itemId: string], boolean>;
  "workspace:load-session": Request<[scope: AppContext], unknown>;
  "workspace:save-session": Scoped<{ snapshot: unknown }>;
}
