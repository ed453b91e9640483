/**
 * Builds the cache keys of all skill data; React Query matches by prefix, so invalidating `list`
 * also reaches each `scopedList`.
 */
export const skillQueryKeys = {
  all: ["skills"],
  list: ["skills", "list"],
  scopedList: (scope: string) => ["skills", "list", scope],
  detail: (name: string, source?: string) => ["skills", "detail", ...(source ? [source] : []), name],
  syncStatus: ["skills", "sync-status"],
  enterpriseAccess: ["skills", "enterprise-access"],
  fileStat: (path: string) => ["skills", "detail-file-stat", path],
  fileText: (path: string) => ["skills", "detail-file", path],
} as const;
