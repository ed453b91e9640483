import { PREVIEW_ORIGIN_META } from "./chromium/previewOriginMeta.ts";
import { toLoadable } from "./previews/toLoadable.ts";

/**
 * The same address as this page can load it: for src, fetch, viewers and workers (translate before posting).
 * Records keep the original, since the translation holds for one launch only. Other addresses come back unchanged.
 */
export function loadable(address: string): string {
  const origin = document.querySelector(`meta[name="${PREVIEW_ORIGIN_META}"]`)?.getAttribute("content");
  return origin ? toLoadable(address, origin) : address;
}
