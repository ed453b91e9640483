/*
 * Shows one PDF page as a white sheet of the page's size, on which just a tile around the viewport
 * is drawn. Until the page is loaded, a sheet of assumed size holds its place. Page size and
 * viewport give the tile, and a changed tile puts a new drawing into the queue that the pages
 * share. The canvases are added and removed by hand, so React knows nothing of them and the sheet
 * must have no children of its own.
 */
import type { PDFDocumentProxy, PDFPageProxy, RenderTask } from "pdfjs-dist";
import { useEffect, useRef, useState } from "react";
import { useLatest } from "../../../ui-kit/useLatest.ts";
import type { RowViewport } from "../virtual/VirtualPreviewList.tsx";
import type { ScheduleRender } from "./createPdfRenderQueue.ts";
import { PAGE_MARGIN, type Tile, visibleTile } from "./visibleTile.ts";

interface PdfPageProps {
  document: PDFDocumentProxy;
  /** Counted from 1. */
  pageNumber: number;
  viewport: RowViewport;
  schedule: ScheduleRender;
  onReady(pageNumber: number): void;
  onError(error: unknown): void;
}

/** Pixels for one unit of the document. */
const SCALE = 1.5;
/**
 * With the 16 pixels below the sheet this makes the 1016 that `PdfViewer` estimates for a page, so
 * change both together.
 */
const HEIGHT_UNTIL_KNOWN = 1000;

export function PdfPage({ document, pageNumber, viewport, schedule, onReady, onError }: PdfPageProps) {
  const page = usePage(document, pageNumber, onReady, onError);
  const size = page
    ? sizeOf(page)
    : { width: Math.max(1, viewport.width - 2 * PAGE_MARGIN), height: HEIGHT_UNTIL_KNOWN };
  const tile = page && visibleTile(size, viewport);
  const paperRef = useTilePainter(page, tile, schedule, onError);
  return (
    <div className="flex px-4 pb-4" style={{ minWidth: size.width + 2 * PAGE_MARGIN }}>
      <div ref={paperRef} className="relative mx-auto shrink-0 overflow-hidden bg-white shadow-sm" style={size} />
    </div>
  );
}

/** Whole pixels: a page that began between two would be blurred. */
function sizeOf(page: PDFPageProxy): { width: number; height: number } {
  const { width, height } = page.getViewport({ scale: SCALE });
  return { width: Math.round(width), height: Math.round(height) };
}

function usePage(
  document: PDFDocumentProxy,
  pageNumber: number,
  onReady: PdfPageProps["onReady"],
  onError: PdfPageProps["onError"],
): PDFPageProxy | undefined {
  const [page, setPage] = useState<PDFPageProxy>();
  // The viewer passes new callbacks with each render. As dependencies of the effect they would
  // load the page again each time.
  const listeners = useLatest({ onReady, onError });
  useEffect(() => {
    let isWanted = true;
    const loading = document.getPage(pageNumber);
    loading.then(
      (loaded) => {
        if (!isWanted) return;
        setPage(loaded);
        listeners.current.onReady(pageNumber);
      },
      (error) => isWanted && listeners.current.onError(error),
    );
    return () => {
      isWanted = false;
      // A scan holds its pictures until then.
      loading.then((loaded) => loaded.cleanup()).catch(() => {});
    };
  }, [document, pageNumber, listeners]);
  return page;
}

/** Keeps the tile drawn in the element that gets the ref. The last one stays until the next is finished. */
function useTilePainter(
  page: PDFPageProxy | undefined,
  tile: Tile | undefined,
  schedule: ScheduleRender,
  onError: PdfPageProps["onError"],
) {
  const paperRef = useRef<HTMLDivElement>(null);
  const reportError = useLatest(onError);
  const pixelRatio = window.devicePixelRatio || 1;
  // Taken apart because `visibleTile` makes a new object on each render, which as a dependency
  // would restart the drawing even when the tile hasn't moved.
  const { top, left, width, height } = tile ?? {};

  useEffect(() => {
    const paper = paperRef.current;
    if (!page || !paper || !width || !height || top === undefined || left === undefined) return;
    const canvas = window.document.createElement("canvas");
    let isWanted = true;
    let rendering: RenderTask | undefined;
    const takeBack = schedule(async () => {
      // Rounded up, so that no edge is cut off, and divided back for the style, so that one canvas
      // pixel stays one screen pixel: 333 at a ratio of 1.25 gives 417 pixels, shown 333.6 wide.
      canvas.width = Math.ceil(width * pixelRatio);
      canvas.height = Math.ceil(height * pixelRatio);
      canvas.style.cssText = `position: absolute; top: ${top}px; left: ${left}px; width: ${canvas.width / pixelRatio}px`;
      try {
        // The viewport is that of the whole page; the transform moves the tile's corner to the
        // canvas's. With `left` 400 and a ratio of 2, everything shifts 800 pixels to the left.
        rendering = page.render({
          canvas,
          viewport: page.getViewport({ scale: SCALE * pixelRatio }),
          transform: [1, 0, 0, 1, -left * pixelRatio, -top * pixelRatio],
        });
        await rendering.promise;
        if (!isWanted) return release(canvas);
        for (const old of paper.querySelectorAll("canvas")) release(old);
        paper.append(canvas);
      } catch (error) {
        release(canvas);
        // A cancelled rendering rejects as well, which is no failure of the page.
        if (isWanted) reportError.current(error);
      }
    });
    return () => {
      isWanted = false;
      // A job that still waits is taken back, one that has begun is cancelled; the call that
      // doesn't apply does nothing.
      takeBack();
      rendering?.cancel();
    };
  }, [page, top, left, width, height, pixelRatio, schedule, reportError]);

  const isVisible = tile !== undefined;
  // Separate from the drawing, since its cleanup must run when the page leaves the view, not when
  // the tile moves: otherwise the sheet would be blank until the next tile is finished.
  useEffect(() => {
    const paper = paperRef.current;
    if (!paper || !isVisible) return;
    return () => {
      for (const canvas of paper.querySelectorAll("canvas")) release(canvas);
    };
  }, [isVisible]);
  return paperRef;
}

/** Its memory is free at once, not when it happens to be collected. */
function release(canvas: HTMLCanvasElement): void {
  canvas.remove();
  canvas.width = 0;
  canvas.height = 0;
}
