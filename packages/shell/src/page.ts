import { FILE_PREVIEW_ORIGIN } from "@korvane/protocol";
import { PREVIEW_ORIGIN_META } from "./chromium/previewOriginMeta.ts";

/**
 * The same address as this page can load it: for src, fetch, viewers and workers (translate before posting).
 * Records keep the original, since the translation holds for one launch only. Other addresses come back unchanged.
 */
export function loadable(address: string): string {
  const rest = address.slice(FILE_PREVIEW_ORIGIN.length);
  if (!address.startsWith(FILE_PREVIEW_ORIGIN) || !/^([/?#]|$)/.test(rest)) return address;
  const origin = document.querySelector(`meta[name="${PREVIEW_ORIGIN_META}"]`)?.getAttribute("content");
  return origin ? origin + rest : address;
}
