import type { ToolPresentationSnapshot } from "@korvane/protocol";
import { createContext, use } from "react";

export const emptyToolPresentation: ToolPresentationSnapshot = { schemaVersion: 1, entries: [] };

/** How the agent wants its tool calls shown. Until something provides it, the built-in catalogs alone hold. */
export const ToolPresentationContext = createContext<ToolPresentationSnapshot | null | undefined>(undefined);

export function useToolPresentationSnapshot(): ToolPresentationSnapshot {
  return use(ToolPresentationContext) ?? emptyToolPresentation;
}
