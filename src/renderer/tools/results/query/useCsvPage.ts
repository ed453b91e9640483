/*
 * Loads a query's CSV file page by page for a React component. The reader that serves single pages
 * is tried first; if it is missing, fails or gives nothing, the whole text is read and the page is
 * cut from it here. Each answer is stored with the page it was asked for, and comparing that with
 * the current page tells whether one is still loading.
 */
import { useEffect, useState } from "react";
import type { CsvPage } from "#shared/files/filePreview.ts";
import { csvFieldsOf, parseCsvText } from "#shared/files/parseCsvText.ts";
import { useReadCsvPage, useReadLocalText } from "../../../chat/runtime/ChatProvider.tsx";

const PAGE_SIZE = 100;

/** One page of a query's file. The page before stays while the next loads; there is none when the file can't be read. */
export function useCsvPage(path: string, page: number) {
  const readCsvPage = useReadCsvPage();
  const readLocalText = useReadLocalText();
  const canRead = Boolean(path && (readCsvPage || readLocalText));
  const [answer, setAnswer] = useState<{ page: number; loaded: CsvPage | undefined }>();
  useEffect(() => {
    if (!canRead) return;
    // Cleared when the path or page changes, so a slow answer for an earlier page can't replace a
    // later one.
    let isWanted = true;
    async function read(): Promise<CsvPage | undefined> {
      // Failures aren't shown: the other reader stands in, and then the preview rows do.
      const paged = await readCsvPage?.(path, { page, pageSize: PAGE_SIZE }).catch(() => undefined);
      if (paged) return paged;
      const text = await readLocalText?.(path).catch(() => undefined);
      // The row count and page total of a truncated text would be too low.
      return text && !text.truncated ? paginateCsvText(text.content, page) : undefined;
    }
    // A missing page is stored as well, or isLoading would stay true after a failure.
    void read().then((loaded) => isWanted && setAnswer({ page, loaded }));
    return () => {
      isWanted = false;
    };
  }, [canRead, path, page, readCsvPage, readLocalText]);
  return { canRead, loaded: answer?.loaded, isLoading: canRead && answer?.page !== page };
}

/**
 * At least 1: 0 rows and 100 rows both give 1 page, 101 give 2.
 */
export const pageCountOf = (rowCount: number) => Math.max(1, Math.ceil(rowCount / PAGE_SIZE));

function paginateCsvText(text: string, askedPage: number): CsvPage {
  const [header, ...records] = parseCsvText(text);
  const fields = csvFieldsOf(header);
  const totalPages = pageCountOf(records.length);
  // Asked for page 5 of 230 rows, this settles on page 3, which holds rows 201 to 230.
  const page = Math.min(askedPage, totalPages);
  const rows = records
    .slice((page - 1) * PAGE_SIZE, page * PAGE_SIZE)
    .map((cells) => Object.fromEntries(fields.map((field, index) => [field, cells[index] ?? null])));
  return { fields, rows, totalRows: records.length, page, pageSize: PAGE_SIZE, totalPages };
}
