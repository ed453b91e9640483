/**
 * Writes a byte count as B, whole KB or MB with one decimal: 1536 becomes "2 KB", 1572864 "1.5
 * MB".
 */
const KIBIBYTE = 1024;
const MEBIBYTE = KIBIBYTE * 1024;

export function formatByteSize(bytes: number): string {
  if (bytes < KIBIBYTE) return `${bytes} B`;
  if (bytes < MEBIBYTE) return `${Math.round(bytes / KIBIBYTE)} KB`;
  return `${(bytes / MEBIBYTE).toFixed(1)} MB`;
}
