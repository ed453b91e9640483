/*
 * Answers the extension's questions about a browser's pages and takes in what it reports about the
 * active page and its tabs. Each route first requires its handler, then reads its parameters or
 * body. Listing pages is bound by a deadline, while reading the content of one page isn't.
 * Unexpected errors are logged here and reach the extension as a fixed message.
 */
import { NativeTabsSnapshot, RuntimePage } from "@korvane/protocol";
import { raceWithSignal } from "#shared/failures/raceWithSignal.ts";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import { json, OK, Refusal, requireHandler } from "../answers.ts";
import type { BrowserServerParts } from "../BrowserServerParts.ts";
import type { Registered } from "../Registrations.ts";
import { get, post } from "../Route.ts";

/** A browser's pages: what the extension asks about them, and what it sees of them itself. */
export function pageRoutes(
  { logBrowserMode, pagesRequestTimeoutMs = 3000 }: BrowserServerParts,
  { handlers, lastActivePageByStore }: Registered,
) {
  return {
    list: get(async (request) => {
      const listPages = requireHandler(handlers.pages, "pages");
      const [storeId] = request.requireParams("storeId");
      const deadline = AbortSignal.timeout(pagesRequestTimeoutMs);
      try {
        // The deadline ends the waiting but not the handler's work. A list or an error that comes
        // after it is dropped.
        return json({ pages: await raceWithSignal(listPages(storeId), deadline) });
      } catch (error) {
        // Asks the signal and not the error, so whatever is thrown once the time is up counts as a
        // timeout and isn't logged.
        if (deadline.aborted) throw new Refusal(504, "pages request timed out");
        logBrowserMode("error", "[browser-server] /pages failed", summarizeError(error));
        throw new Refusal(500, "failed to fetch pages");
      }
    }),

    content: get(async (request) => {
      const readPage = requireHandler(handlers.pageContent, "page content");
      const [storeId, pageId] = request.requireParams("storeId", "pageId");
      try {
        return json(await readPage({ storeId, pageId }));
      } catch (error) {
        const failure = summarizeError(error);
        // A page may close between the listing and this request, so its absence is an ordinary 404
        // without a log line.
        if (failure.errorCode === "PAGE_NOT_FOUND") throw new Refusal(404, "page not found");
        logBrowserMode("error", "[browser-server] /pages/content failed", failure);
        throw new Refusal(500, "failed to fetch page content");
      }
    }),

    active: post(async (request) => {
      const setActivePage = requireHandler(handlers.activePage, "active page");
      const page = await request.readRecord(RuntimePage, "storeId and pageId required");
      // Repeated reports of the same page write one log line, but the handler below is called for
      // each of them.
      if (lastActivePageByStore.get(page.storeId) !== page.pageId) {
        lastActivePageByStore.set(page.storeId, page.pageId);
        logBrowserMode("log", "[browser-server] active page changed", page);
      }
      setActivePage(page);
      return OK;
    }),

    tabsSnapshot: post(async (request) => {
      const setSnapshot = requireHandler(handlers.nativeTabsSnapshot, "native tabs snapshot");
      const invalid = "valid storeId and tabs required";
      setSnapshot(await request.readRecord(NativeTabsSnapshot, invalid, invalid));
      return OK;
    }),
  };
}
