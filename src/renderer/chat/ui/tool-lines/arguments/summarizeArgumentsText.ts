import { isPlainObject } from "@korvane/protocol";
import { parseJson } from "../../../runtime/tools/toolArguments.ts";

/** One line for the arguments of any tool: their first text, or else how they begin. */
export function summarizeArgumentsText(text: string | undefined): string {
  const parsed = parseJson(text);
  if (!text || parsed === null || (Array.isArray(parsed) && parsed.length === 0)) return "";
  if (typeof parsed === "string") return parsed;
  if (isPlainObject(parsed)) return Object.values(parsed).find((value) => typeof value === "string") ?? "";
  return text.slice(0, 120);
}
