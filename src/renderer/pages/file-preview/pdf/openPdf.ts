import { GlobalWorkerOptions, getDocument, type PDFDocumentLoadingTask, VerbosityLevel } from "pdfjs-dist";
import workerUrl from "pdfjs-dist/build/pdf.worker.min.mjs?url";

GlobalWorkerOptions.workerSrc = workerUrl;

/** The build puts them beside the pages. */
const libraryFolder = (name: string) => new URL(`pdfjs/${name}/`, document.baseURI).href;

export function openPdf(url: string): PDFDocumentLoadingTask {
  return getDocument({
    url,
    // Without these, Chinese text whose fonts aren't in the file stays blank.
    cMapUrl: libraryFolder("cmaps"),
    standardFontDataUrl: libraryFolder("standard_fonts"),
    wasmUrl: libraryFolder("wasm"),
    iccUrl: libraryFolder("iccs"),
    // Its warnings are about the document, which is nothing for our log.
    verbosity: VerbosityLevel.ERRORS,
    // The content policy forbids it.
    isEvalSupported: false,
  });
}
