import { createContext, use } from "react";

export interface PreviewScrollPosition {
  /** The first visible row; in wrapped text, that row's offset in the source. */
  index: number;
  /** Pixels scrolled into that row. */
  offset: number;
  left: number;
}

/** Where the reader is in one version of a file, under a key for each thing that scrolls. */
export type PreviewPositionCache = Map<string, PreviewScrollPosition>;

export const PreviewPositionContext = createContext<PreviewPositionCache | undefined>(undefined);

/** There is none outside a file tab. */
export function usePreviewPositionCache(): PreviewPositionCache | undefined {
  return use(PreviewPositionContext);
}
