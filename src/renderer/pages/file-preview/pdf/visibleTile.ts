import type { RowViewport } from "../virtual/VirtualPreviewList.tsx";

/** Around each page. */
export const PAGE_MARGIN = 16;

/** A part of a page, in pixels from its corner. */
export interface Tile {
  top: number;
  left: number;
  width: number;
  height: number;
}

/**
 * The part of a page to draw: what is in view and up to half a screen more. It moves by half screens, so that most
 * scrolling draws nothing. None while the page is out of view.
 */
export function visibleTile(page: { width: number; height: number }, viewport: RowViewport): Tile | undefined {
  const top = viewport.top - PAGE_MARGIN;
  if (viewport.width === 0 || top >= page.height || top + viewport.height <= 0) return undefined;
  const left = viewport.left - Math.max(PAGE_MARGIN, (viewport.width - page.width) / 2);
  const [tileTop, height] = snapped(top, viewport.height, page.height);
  const [tileLeft, width] = snapped(left, viewport.width, page.width);
  return width > 0 && height > 0 ? { top: tileTop, left: tileLeft, width, height } : undefined;
}

function snapped(start: number, length: number, pageLength: number): [start: number, length: number] {
  const step = Math.max(1, Math.floor(length / 2));
  const tileStart = Math.floor(Math.max(0, start) / step) * step;
  return [tileStart, Math.min(pageLength - tileStart, length + step)];
}
