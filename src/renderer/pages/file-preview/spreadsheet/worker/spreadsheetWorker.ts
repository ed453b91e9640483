/*
 * Keeps one parsed spreadsheet in memory and serves pieces of it to whoever posts messages. A load
 * request fetches and parses a file into `sheets`, then answers with each sheet's name and size;
 * later range and text requests read from there. Text goes back through the port that came with
 * its request, ranges and errors through the worker's own channel.
 */
import { fetchFile, reasonOf, UnreadableFileError } from "#shared/files/unreadable.ts";
import { readSheets, type Sheet } from "#shared/spreadsheet/readSheets.ts";
import type { SpreadsheetWorkerRequest, SpreadsheetWorkerResponse, TextRequest } from "../sheetMessages.ts";
import { cellsIn } from "./cellsIn.ts";
import { textIn } from "./textIn.ts";

let sheets: Sheet[] | undefined;
let loading = new AbortController();

addEventListener("message", async ({ data: request, ports: [port] }: MessageEvent<SpreadsheetWorkerRequest>) => {
  try {
    if (request.type === "load") await load(request.url);
    else if (request.type === "text") port?.postMessage(textOf(request));
    else if (sheets) {
      const { id, sheet, range } = request;
      answer({ type: "range", id, sheet, cells: cellsIn(sheets[sheet], range) });
    }
  } catch (error) {
    answer({ type: "error", reason: reasonOf(error) });
  }
});

function textOf({ sheet: index, range }: TextRequest): string | undefined {
  const sheet = sheets?.[index];
  try {
    return sheet && textIn(sheet, range);
  } catch {
    // It would be longer than any text can be. The preview can go on.
    return undefined;
  }
}

async function load(url: string): Promise<void> {
  // A load still under way keeps its own `signal` from below, so it sees this abort even after
  // `loading` is replaced.
  loading.abort();
  loading = new AbortController();
  const { signal } = loading;
  sheets = undefined;
  try {
    const bytes = await fetchFile(url, signal);
    const read = await readSheets(bytes).catch((error) => {
      throw new UnreadableFileError(reasonOf(error, bytes));
    });
    // Parsing isn't given the signal, so a load replaced meanwhile must stop here or it would
    // overwrite the newer `sheets`.
    if (signal.aborted) return;
    sheets = read;
    answer({ type: "loaded", sheets: read.map(({ name, rows, columns }) => ({ name, rows, columns })) });
  } catch (error) {
    // A newer file has taken its place.
    if (!signal.aborted) throw error;
  }
}

function answer(response: SpreadsheetWorkerResponse): void {
  postMessage(response);
}
