/**
 * Formats a byte count in steps of 1024; whole bytes stay undivided, and MB also serves for larger
 * sizes.
 */
const KIBIBYTE = 1024;
const MEBIBYTE = KIBIBYTE * 1024;

/** As in "1023 B", "1.5 KB" and "2.0 MB". */
export function formatByteSize(bytes: number, { kilobyteDecimals = 1 } = {}): string {
  if (bytes < KIBIBYTE) return `${bytes} B`;
  if (bytes < MEBIBYTE) return `${(bytes / KIBIBYTE).toFixed(kilobyteDecimals)} KB`;
  return `${(bytes / MEBIBYTE).toFixed(1)} MB`;
}
