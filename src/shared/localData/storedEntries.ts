export interface ProjectFolderEntry {
  path: string;
  name: string;
  lastUsed: number;
}

export interface FavoriteEntry {
  id: number;
  itemType: string;
  itemId: string;
  data: unknown;
  createdAt: number;
}

/** A revision is the SHA-256 of the stored text: whoever removes a draft names the one they saw. */
export interface PendingDraftEntry {
  draftKey: string;
  updatedAt: number;
  revision: string;
}

export interface UnreadableDraft {
  raw: string;
  revision: string;
}

export interface UnreadableDraftBackupEntry {
  id: string;
  draftKey: string;
  backedUpAt: number;
}

export type DraftAssociation = "moved" | "missing" | "conflict";
