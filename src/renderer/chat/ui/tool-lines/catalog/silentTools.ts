import { withoutToolPrefix } from "../../../runtime/tools/toolNames.ts";
import { SILENT_TOOL_LINES } from "./processLineCatalog.ts";

/** The tools whose calls get no chip, spelled exactly. */
export const SILENT_TOOLS: ReadonlySet<string> = new Set(Object.keys(SILENT_TOOL_LINES));

const lowerCasedNames = new Set([...SILENT_TOOLS].map((name) => name.toLowerCase()));

/** In any letter case, with or without a leading "tool_". */
export function isSilentTool(name: unknown): boolean {
  if (typeof name !== "string") return false;
  const lowerCased = name.toLowerCase();
  return lowerCasedNames.has(lowerCased) || lowerCasedNames.has(withoutToolPrefix(lowerCased));
}
