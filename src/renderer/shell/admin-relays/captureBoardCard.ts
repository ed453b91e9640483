/*
 * Gets a card from a board in an iframe through two message round trips: the first asks for its
 * capabilities and yields a registration id, the second asks for the card under that id. Between
 * the two, the frame's recorded registration is picked up, and its identity later tells whether
 * the board has been reloaded or replaced. Each request has its own id, listener and timer, which
 * are removed when it settles. Failures in the exchange surface as a `BoardCardError` whose code
 * names the reason.
 */
import { BI_HANDOFF_VERSION, type BiHandoffFailure, BoardUrl, check } from "@korvane/protocol";
import { getBoardRegistration } from "./boardFrames.ts";
import { capableRegistrationOf, readBoardMessage } from "./boardMessages.ts";

export interface ShownBoard {
  frame: HTMLIFrameElement;
  iframeUrl: string;
  boardUrl: string;
  /** Whether the page still shows this board. */
  isCurrent(): boolean;
  signal?: AbortSignal;
}

export interface BoardRequest extends ShownBoard {
  type: "KORVANE_BI_REQUEST_CAPABILITIES" | "KORVANE_BI_REQUEST_BOARD_CARD";
  responseType: "KORVANE_BI_CAPABILITIES" | "KORVANE_BI_BOARD_CARD_RESULT";
  registrationId?: string;
}

export class BoardCardError extends Error {
  override readonly name = "BoardCardError";

  constructor(readonly code: BiHandoffFailure) {
    super(code);
  }
}

const ANSWER_TIMEOUT_MS = 10_000;

/** Asks a framed board for a card of itself. The card holds while the returned `isCurrent` does. */
export async function captureBoardCard(board: ShownBoard) {
  if (!check(BoardUrl, board.boardUrl).ok) throw new BoardCardError("invalid_card");
  const registrationId = await askForRegistrationId(board);

  // The chat relay has listened for longer, and so has recorded the same answer by now.
  const registration = getBoardRegistration(board.frame.contentWindow);
  // Compares the registration object itself, because `registerBoard` stores a new one at each
  // change. A frame without a registration fails as well, since undefined never equals the id that
  // was received.
  const isCurrent = () =>
    board.isCurrent() &&
    registration?.registrationId === registrationId &&
    getBoardRegistration(board.frame.contentWindow) === registration;
  if (!isCurrent()) throw new BoardCardError("stale_board");

  const responseType = "KORVANE_BI_BOARD_CARD_RESULT";
  const request = { ...board, isCurrent, registrationId, type: "KORVANE_BI_REQUEST_BOARD_CARD", responseType } as const;
  const result = readBoardMessage(responseType, await requestFromBoardFrame(request));
  if (!result) throw new BoardCardError("invalid_card");
  if (!result.ok) throw new BoardCardError(result.code);
  const { board: source, scope } = result.biDashboard.context;
  // The answer must repeat the id, name the same board and cover the whole of it. A card of a
  // single metric is refused here even when the board is the right one.
  if (result.registrationId !== registrationId || source.url !== board.boardUrl || scope !== "board") {
    throw new BoardCardError("stale_board");
  }
  return { card: result.biDashboard, isCurrent };
}

async function askForRegistrationId(board: ShownBoard): Promise<string> {
  const responseType = "KORVANE_BI_CAPABILITIES";
  const data = await requestFromBoardFrame({ ...board, type: "KORVANE_BI_REQUEST_CAPABILITIES", responseType });
  const answer = readBoardMessage(responseType, data);
  // An unreadable answer, one for another board and one that lacks a required capability all end
  // as "unsupported".
  const registrationId = answer?.boardUrl === board.boardUrl && capableRegistrationOf(answer);
  if (!registrationId) throw new BoardCardError("unsupported");
  return registrationId;
}

/** Resolves with the unchecked answer. Fails with a `BoardCardError`. */
export function requestFromBoardFrame(request: BoardRequest): Promise<unknown> {
  const { frame, iframeUrl, boardUrl, registrationId, type, responseType, isCurrent, signal } = request;
  const target = frame.contentWindow;
  const origin = URL.parse(iframeUrl)?.origin;
  const requestId = crypto.randomUUID();
  // Stays a no-op when the promise fails before the timer and listeners exist, so `finally` can
  // call it in every case.
  let stopWaiting = () => {};

  return new Promise((resolve, reject) => {
    const fail = (code: BiHandoffFailure) => reject(new BoardCardError(code));
    if (!target || !origin) return fail("unavailable");
    // A signal that is already aborted fires no further event, so the listener below would never
    // hear of it.
    if (signal?.aborted) return fail("stale_board");

    const onAbort = () => fail("stale_board");
    const onMessage = ({ source, origin: sender, data }: MessageEvent) => {
      // Messages from other windows, origins or requests are passed over and the wait goes on. The
      // optional access covers null data; past that comparison `data` is known to hold the id.
      if (source !== target || sender !== origin || data?.requestId !== requestId || data.type !== responseType) return;
      // The page may have moved on while the board was answering, so a matching answer can still
      // come too late.
      if (isCurrent() && frame.contentWindow === target) resolve(data);
      else fail("stale_board");
    };
    // A board from before the handoff existed answers nothing at all.
    const timeoutCode = type === "KORVANE_BI_REQUEST_CAPABILITIES" ? "unsupported" : "timeout";
    const timer = setTimeout(() => fail(timeoutCode), ANSWER_TIMEOUT_MS);
    addEventListener("message", onMessage);
    signal?.addEventListener("abort", onAbort);
    stopWaiting = () => {
      clearTimeout(timer);
      removeEventListener("message", onMessage);
      signal?.removeEventListener("abort", onAbort);
    };
    try {
      const message = { type, version: BI_HANDOFF_VERSION, requestId, boardUrl };
      // With the origin given, the browser drops the message if the frame has meanwhile gone to
      // another site.
      target.postMessage(registrationId ? { ...message, registrationId } : message, origin);
    } catch {
      fail("unavailable");
    }
  }).finally(() => stopWaiting());
}
