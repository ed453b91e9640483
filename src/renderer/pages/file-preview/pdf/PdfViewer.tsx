/*
 * Opens a PDF by its URL and shows its pages in a virtual list, with a placeholder before that and
 * a failure with its reason if it goes wrong. Each opened document gets one render queue for all
 * its pages, so the limit on simultaneous drawing holds for the whole document. Pages report back
 * when they are loaded, which the list learns through `readyPages`, and an error from a single
 * page replaces the whole list by the failure.
 */
import { loadable } from "@korvane/shell/page";
import type { PDFDocumentProxy } from "pdfjs-dist";
import { useEffect, useState } from "react";
import type { UnreadableReason } from "#shared/files/unreadable.ts";
import { FilePreviewFailure } from "../FilePreviewFailure.tsx";
import { OpeningPreview } from "../OpeningPreview.tsx";
import type { ViewerProps } from "../ViewerProps.ts";
import { VirtualPreviewList } from "../virtual/VirtualPreviewList.tsx";
import { createPdfRenderQueue, type ScheduleRender } from "./createPdfRenderQueue.ts";
import { openPdf } from "./openPdf.ts";
import { PdfPage } from "./PdfPage.tsx";

type OpenedPdf =
  | { state: "opening" }
  | { state: "open"; document: PDFDocumentProxy; schedule: ScheduleRender }
  | { state: "failed"; reason: UnreadableReason };

/** By the names of the library's errors. */
const REASONS: Record<string, UnreadableReason> = {
  PasswordException: "protected",
  ResponseException: "unavailable",
};

/** Of a page that isn't known yet, with the space below it. */
const PAGE_HEIGHT = 1016;

export function PdfViewer({ stat }: ViewerProps) {
  const [pdf, setPdf] = useState<OpenedPdf>({ state: "opening" });
  // Page numbers, which count from 1, while the list counts from 0. Each addition makes a new set,
  // since React would take the same one for no change.
  const [readyPages, setReadyPages] = useState<ReadonlySet<number>>(new Set());
  const url = loadable(stat.previewUrl);

  function fail(error: unknown): void {
    console.warn("[file-preview] a PDF can't be shown", error);
    // `Object` allows even a thrown `null` to be asked for its name; what has no entry counts as
    // damaged.
    setPdf({ state: "failed", reason: REASONS[Object(error).name] ?? "damaged" });
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: `fail` only sets the state
  useEffect(() => {
    let isWanted = true;
    const loading = openPdf(url);
    loading.promise.then(
      (document) => isWanted && setPdf({ state: "open", document, schedule: createPdfRenderQueue() }),
      (error) => isWanted && fail(error),
    );
    return () => {
      isWanted = false;
      // Ends the document too, if it is already open. Opening that is broken off this way rejects,
      // and `isWanted` keeps that from being shown as a failure.
      loading.destroy().catch(() => {});
    };
  }, [url]);

  if (pdf.state === "failed") return <FilePreviewFailure path={stat.resolvedPath} reason={pdf.reason} />;
  if (pdf.state === "opening") return <OpeningPreview />;
  const { document, schedule } = pdf;
  return (
    <VirtualPreviewList
      count={document.numPages}
      estimateSize={() => PAGE_HEIGHT}
      overscan={1}
      positionKey="pdf"
      followsViewport
      isItemReady={(index) => readyPages.has(index + 1)}
      className="h-full bg-muted py-4"
      renderItem={({ index }, viewport) => (
        <PdfPage
          document={document}
          pageNumber={index + 1}
          viewport={viewport}
          schedule={schedule}
          onReady={(number) => setReadyPages((last) => new Set(last).add(number))}
          onError={fail}
        />
      )}
    />
  );
}
