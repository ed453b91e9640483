/*
 * Receives window messages, lets through those from frames that show the console, and routes them
 * by type. A board's capabilities set or clear the frame's registration, and a card handoff is
 * checked against that registration, run through the deduper and answered. Opening a chat, a card
 * or a console page also requires a recent press in the sending frame. The registrations and the
 * last press are kept by other modules, while the deduper lives as long as one start of the relay.
 */
import { BI_HANDOFF_VERSION, type BiHandoffMessage, check, isPlainObject } from "@korvane/protocol";
import { shellSlots } from "../slots/shellSlots.ts";
import { stopAll } from "../stopAll.ts";
import { webAdminOrigin } from "../web-admin/webAdminHandoff.ts";
import {
  type BoardFrameRegistration,
  clearBoardRegistration,
  getBoardRegistration,
  registerBoard,
} from "./boardFrames.ts";
import { capableRegistrationOf, readBoardMessage } from "./boardMessages.ts";
import { createCardHandoffDeduper, type HandoffOutcome } from "./createCardHandoffDeduper.ts";
import { followPresses, wasJustPressed } from "./framePresses.ts";
import { openAdminTarget } from "./openAdminTarget.ts";
import { InjectedChatRequest, openInjectedChat } from "./openInjectedChat.ts";

type CardHandoff = Extract<BiHandoffMessage, { type: "KORVANE_ADMIN_OPEN_CHAT" }>;

/** Hears the console's pages in our frames: boards that announce themselves, hand over cards, and open chats. */
export function startAdminChatRelay(): () => void {
  const deduper = createCardHandoffDeduper();

  function onMessage({ origin, source, data }: MessageEvent<unknown>): void {
    const sender = origin === webAdminOrigin() && adminFrameWindow(source);
    if (!sender || !isPlainObject(data)) return;
    if (data.type === "KORVANE_BI_CAPABILITIES") onCapabilities(sender, data);
    else if (data.type === "KORVANE_ADMIN_OPEN_CHAT") onOpenChat(sender, data);
    else if (data.type === "KORVANE_BI_OPEN_ADMIN_TARGET" && typeof data.url === "string" && wasJustPressed(sender)) {
      openAdminTarget(data.url, data.openInBrowser === true);
    }
  }

  function onCapabilities(sender: Window, data: unknown): void {
    const answer = readBoardMessage("KORVANE_BI_CAPABILITIES", data);
    if (!answer) return;
    const registrationId = capableRegistrationOf(answer);
    // The result is not needed: if the board is refused, the record stays as it was, and handoffs
    // for that board fail the comparison in `onCardHandoff`.
    if (registrationId) return void registerBoard(sender, answer.boardUrl, registrationId);
    // The frame stays known but loses its id, so its handoffs count as stale until it announces
    // itself again. The remembered outcomes go with the id.
    clearBoardRegistration(sender);
    deduper.clearSource(sender);
  }

  function onOpenChat(sender: Window, data: Record<string, unknown>): void {
    const handoff = readBoardMessage("KORVANE_ADMIN_OPEN_CHAT", data);
    // Two kinds of message share this type. The card handoff is tried first, and what isn't one
    // may still be a plain chat request.
    if (handoff) return void onCardHandoff(sender, handoff);
    const request = check(InjectedChatRequest, data);
    if (request.ok) {
      if (wasJustPressed(sender)) openInjectedChat(request.value);
      else console.warn("[erp-chat-relay] ignored a chat that nobody has pressed for");
      return;
    }

    console.warn("[erp-chat-relay] ignored malformed Admin relay message");
    // A board waits for the result of its handoff, so even a malformed one is answered if it has
    // the handoff version and a usable id. Plain chat requests get no answer.
    if (data.version === BI_HANDOFF_VERSION && typeof data.requestId === "string" && data.requestId) {
      answerHandoff(sender, data.requestId, { ok: false, code: "invalid_card" });
    }
  }

  async function onCardHandoff(sender: Window, handoff: CardHandoff): Promise<void> {
    const { requestId, registrationId, biDashboard } = handoff;
    const registration = getBoardRegistration(sender);
    // Compared before the deduper is asked, so a repeat that arrives after the board has changed
    // is told so instead of getting the earlier outcome.
    if (registration?.registrationId === registrationId && registration.boardUrl === biDashboard.context.board.url) {
      answerHandoff(
        sender,
        requestId,
        await deduper.run(sender, handoff, () => handOver(sender, registration, handoff)),
      );
    } else {
      console.warn("[bi-chat-relay] rejected stale board card", { requestId });
      answerHandoff(sender, requestId, { ok: false, code: "stale_board" });
    }
  }

  addEventListener("message", onMessage);
  return stopAll(followPresses(), () => removeEventListener("message", onMessage));
}

/** The source, if it is a frame of this document that we pointed at the console. */
function adminFrameWindow(source: MessageEventSource | null): Window | null {
  const frame = [...document.querySelectorAll("iframe")].find(({ contentWindow }) => contentWindow === source);
  return frame && URL.parse(frame.src)?.origin === webAdminOrigin() ? frame.contentWindow : null;
}

async function handOver(
  sender: Window,
  registration: BoardFrameRegistration,
  handoff: CardHandoff,
): Promise<HandoffOutcome> {
  const { requestId, biDashboard } = handoff;
  // Tested inside the deduped run, so a repeat gets the first outcome even when the press has
  // expired by then. A refusal is kept in the same way: a later press helps only with a new
  // request id.
  if (!wasJustPressed(sender)) return { ok: false, code: "unavailable" };
  const { scope } = biDashboard.context;
  const { nodeId } = registration;
  // The frame's node in the analysis tree takes the place of the card's own locator. A metric card
  // keeps its own, as the node stands for the whole board.
  const card =
    nodeId && scope !== "metric" ? { ...biDashboard, locatorType: "nodeId" as const, locator: nodeId } : biDashboard;
  // Holds while the frame is in the document at the console's origin and its registration is the
  // same object. It goes along with the card and is asked again afterwards, to tell a changed
  // board from a card that wasn't added.
  const isCurrent = () => adminFrameWindow(sender) !== null && getBoardRegistration(sender) === registration;
  try {
    const added = await shellSlots().openBiCardInCurrentChat(card, isCurrent);
    console.info("[bi-chat-relay] card handoff finished", { requestId, added, scope });
    return added ? { ok: true } : { ok: false, code: isCurrent() ? "unavailable" : "stale_board" };
  } catch (error) {
    console.warn("[bi-chat-relay] card handoff failed", { requestId });
    // The deduper turns this into an "invalid_card" outcome, so the board still gets an answer.
    throw error;
  }
}

function answerHandoff(sender: Window, requestId: string, outcome: HandoffOutcome): void {
  const answer = { type: "KORVANE_BI_CARD_HANDOFF_RESULT", version: BI_HANDOFF_VERSION, requestId, ...outcome };
  sender.postMessage(answer, webAdminOrigin());
}
