export interface SessionListFilters {
  keyword?: string;
  archived?: boolean;
}

/** Nothing builds a chat key by hand. */
export const chatQueryKeys = {
  all: ["chat"],
  sessionLists: ["chat", "sessions"],
  sessionList: (filters?: SessionListFilters) => ["chat", "sessions", normalizeSessionListFilters(filters)] as const,
  session: (sessionId: string) => ["chat", "session", sessionId] as const,
  snapshot: (sessionId: string) => ["chat", "snapshot", sessionId] as const,
  /** A page on its way into the snapshot. */
  olderTurns: (sessionId: string, beforeTurnId: string) => ["chat", "older-turns", sessionId, beforeTurnId] as const,
  recommendation: (sessionId: string) => ["chat", "recommendation", sessionId] as const,
  contextStrip: (sessionId: string) => ["chat", "context-strip", sessionId] as const,
  skills: ["chat", "skills"],
  turnActions: (sessionId: string, turnId: string) => ["chat", "turn-actions", sessionId, turnId] as const,
} as const;

/** A search passes archived sessions over, unless it asks for them. */
export function normalizeSessionListFilters(filters: SessionListFilters = {}): SessionListFilters {
  const keyword = filters.keyword?.trim();
  const archived = filters.archived ?? (keyword ? false : undefined);
  return { ...(keyword && { keyword }), ...(archived !== undefined && { archived }) };
}
