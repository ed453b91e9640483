export function formatBytes(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  return bytes < 1024 ** 2 ? `${(bytes / 1024).toFixed(1)} KB` : `${(bytes / 1024 ** 2).toFixed(1)} MB`;
}

/** Local time, as in "09:05:30". */
export function formatLogTime(time: number): string {
  return new Date(time).toTimeString().slice(0, 8);
}
