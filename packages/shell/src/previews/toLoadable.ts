import { FILE_PREVIEW_ORIGIN } from "@korvane/protocol";

/** Moves a preview address to the origin under which pages load previews; any other address stays as it is. */
export function toLoadable(address: string, previewOrigin: string): string {
  const rest = address.slice(FILE_PREVIEW_ORIGIN.length);
  return address.startsWith(FILE_PREVIEW_ORIGIN) && /^($|[/?#])/.test(rest) ? previewOrigin + rest : address;
}
