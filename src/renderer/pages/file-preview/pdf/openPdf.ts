import { GlobalWorkerOptions, getDocument, type PDFDocumentLoadingTask } from "pdfjs-dist";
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
    // The content policy forbids both. Scans are decoded by scripts instead.
    useWasm: false,
    isEvalSupported: false,
  });
}
