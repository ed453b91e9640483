import { PREVIEW_ORIGIN_META } from "./chromium/previewOriginMeta.ts";
import { PREVIEW_WISH, type PreviewWish } from "./chromium/previewWish.ts";
import { toLoadable } from "./previews/toLoadable.ts";

export type { PreviewWish };

/**
 * The same address as this page can load it: for src, fetch, viewers and workers (translate before posting).
 * Records keep the original, since the translation holds for one launch only. Other addresses come back unchanged.
 */
export function loadable(address: string): string {
  const origin = document.querySelector(`meta[name="${PREVIEW_ORIGIN_META}"]`)?.getAttribute("content");
  return origin ? toLoadable(address, origin) : address;
}

/** Tells what previewed documents in this window want from elsewhere, until the returned function is called. */
export function onPreviewWish(listener: (wish: PreviewWish) => void): () => void {
  const hear = (event: Event) => listener((event as CustomEvent<PreviewWish>).detail);
  document.addEventListener(PREVIEW_WISH, hear);
  return () => document.removeEventListener(PREVIEW_WISH, hear);
}
