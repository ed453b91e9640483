import type { Translate } from "../../../../i18n/i18n.ts";
import {
  type ExecutionStatusKind,
  formatElapsedDuration,
  getExecutionStatusLabel,
} from "../../tool-lines/executionStatusLabel.ts";

/** "Processing 12s", or "Processing" where no duration is known. */
export function statusText(t: Translate<"chat">, kind: ExecutionStatusKind, elapsedMs?: number): string {
  const label = getExecutionStatusLabel({ kind, elapsedMs });
  if (!("durationMs" in label)) return t(label.key);
  if (label.durationMs === undefined) return t(`${label.key}NoDuration`);
  return t(label.key, { duration: formatElapsedDuration(label.durationMs) });
}
