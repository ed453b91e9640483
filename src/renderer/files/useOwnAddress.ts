import { createContext, use, useState } from "react";

/** The name of a text, say: its pictures stay as they were when it was first shown. */
export const PicturesOf = createContext<string | undefined>(undefined);

/**
 * The window keeps a picture by its address and doesn't ask for it again: a chart that was made anew would stay the old
 * one. So each that shows a file's picture has an address of its own for it.
 */
export function useOwnAddress(address: string | undefined): string | undefined {
  const [shownAt] = useState(() => String(Date.now()));
  const owner = use(PicturesOf) ?? shownAt;
  return address && `${address}${address.includes("?") ? "&" : "?"}for=${encodeURIComponent(owner)}`;
}
