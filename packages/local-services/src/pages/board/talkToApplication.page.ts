/*
 * Runs in the board's page and talks to the window around it by messages. It announces the board
 * once, then answers requests for the capabilities or for a card. A registration id made at each
 * load ties a card request to the page as it is now.
 */
import type { BoardFrameSetup } from "./BoardFrameSetup.ts";

/** Registers the board with the window that frames it, and answers its questions: so it hands the board's card over. */
export default function talkToApplication(): void {
  const board = document.querySelector("main");
  // In a page without a frame, parent is the window itself, and the title stays visible.
  if (!board || parent === window) return;
  // The application shows the title above the frame.
  for (const title of board.querySelectorAll("h1")) title.hidden = true;
  const setup: BoardFrameSetup = JSON.parse(board.dataset.setup ?? "");
  if (setup.manner === "silent") return;

  const { title, modules, capabilities } = setup;
  // Query and fragment are left out, and a card request must name the address in just this form.
  const boardUrl = location.origin + location.pathname;
  const registrationId = crypto.randomUUID();
  // An answer repeats the id of its question; an announcement gets a fresh one.
  const post = (type: string, fields: object, requestId: string = crypto.randomUUID()) =>
    parent.postMessage({ type, version: 2, requestId, ...fields }, setup.applicationOrigin);
  const tellCapabilities = (requestId?: string) =>
    post("KORVANE_BI_CAPABILITIES", { boardUrl, registrationId, capabilities }, requestId);
  const card = () => {
    const captured = { capturedAt: new Date().toISOString(), dataRevision: 1, filterEntries: [], modules };
    const context = { version: 1, scope: "board", board: { url: boardUrl }, ...captured };
    const biDashboard = { placeholderId: crypto.randomUUID(), title, locatorType: "url", locator: boardUrl, context };
    return { registrationId, biDashboard };
  };

  addEventListener("message", ({ source, origin, data }) => {
    if (source !== parent || origin !== setup.applicationOrigin) return;
    if (data?.type === "KORVANE_BI_REQUEST_CAPABILITIES") tellCapabilities(data.requestId);
    if (data?.type !== "KORVANE_BI_REQUEST_BOARD_CARD") return;
    const isCurrent = data.registrationId === registrationId && data.boardUrl === boardUrl;
    // Being stale comes before loading: a request with the id of an earlier load gets
    // "stale_board" in either manner.
    const code = !isCurrent ? "stale_board" : setup.manner === "loading" ? "not_ready" : undefined;
    post("KORVANE_BI_BOARD_CARD_RESULT", code ? { ok: false, code } : { ok: true, ...card() }, data.requestId);
  });
  // The listener is in place by now, so a question prompted by this announcement isn't missed.
  tellCapabilities();
}
