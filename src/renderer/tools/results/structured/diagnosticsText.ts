/*
 * Turns a tool's output into indented JSON for copying. JSON text is parsed first; the value is
 * then copied recursively, with long parts cut and members masked by their key, and only that copy
 * is serialized.
 */
import { parseJson } from "../../../chat/runtime/tools/toolArguments.ts";

const MAX_TEXT_LENGTH = 20_000;
const MAX_DEPTH = 12;
const MAX_ENTRIES = 200;
/**
 * Matches anywhere in a key, so accessToken, API_KEY and private-key all count. Without the g
 * flag, test keeps no position between calls.
 */
const SECRET_KEY = /token|secret|password|authorization|cookie|credential|(?:api|private|access)[-_]?key/i;

/** A tool's output as JSON that may be passed on: without secrets, and of bounded size. */
export function diagnosticsText(output: unknown): string {
  // An output that was stored as JSON text has keys, too.
  const value = typeof output === "string" ? (parseJson(output) ?? output) : output;
  // For undefined, JSON.stringify would return undefined instead of a text.
  return JSON.stringify(sanitizeForDiagnostics(value, []) ?? null, null, 2);
}

function sanitizeForDiagnostics(value: unknown, ancestors: readonly object[]): unknown {
  // JSON.stringify throws on a bigint.
  if (typeof value === "bigint") return String(value);
  if (typeof value === "string")
    return value.length > MAX_TEXT_LENGTH ? `${value.slice(0, MAX_TEXT_LENGTH)}… [已截断]` : value;
  if (value === null || typeof value !== "object") return value;
  if (ancestors.length >= MAX_DEPTH) return "[已省略：嵌套层级过深]";
  // Only ancestors count, so an object that two siblings share is written out twice.
  if (ancestors.includes(value)) return "[循环引用]";

  const path = [...ancestors, value];
  if (Array.isArray(value)) {
    // Cut before the recursion, so dropped items cost no work: 250 items give 200 and a note about
    // 50.
    const items = value.slice(0, MAX_ENTRIES).map((item) => sanitizeForDiagnostics(item, path));
    return value.length > MAX_ENTRIES ? [...items, `… [已省略 ${value.length - MAX_ENTRIES} 项]`] : items;
  }
  const entries = Object.entries(value);
  const kept = entries
    .slice(0, MAX_ENTRIES)
    .map(([key, member]) => [key, SECRET_KEY.test(key) ? "[已脱敏]" : sanitizeForDiagnostics(member, path)]);
  if (entries.length > MAX_ENTRIES) kept.push(["…", `[已省略 ${entries.length - MAX_ENTRIES} 个字段]`]);
  return Object.fromEntries(kept);
}
