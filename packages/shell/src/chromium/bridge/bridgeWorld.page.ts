/*
 * Sets up the bridge's side of a page before any page code runs. Text from the main process enters
 * in pieces, is joined, split into lines and passed through the inbox to the connection; outgoing
 * lines are cut into pieces for one binding, while reports go as JSON through another. What the
 * bridge script exposes reaches the page's world over a wire that is handed over on request. The
 * script is loaded last, since it is given the connection's functions and `expose`.
 */
import type { BridgeScript } from "../../api/bridge.ts";
import { BridgeConnection } from "../../messaging/BridgeConnection.ts";
import { PREVIEW_WISH } from "../previewWish.ts";
import {
  type BridgeWorldOptions,
  ENTRANCE,
  type Entrance,
  PIECE_BINDING,
  REPORT_BINDING,
  type Report,
} from "./bridgeWorldTerms.ts";
import { copyImage } from "./copyImage.page.ts";
import { guardPage } from "./guardPage.page.ts";
import { Inbox } from "./Inbox.page.ts";
import { joinPieces, LINE_END, sendInPieces } from "./pieces.ts";
import { WIRE_GIVEN, WIRE_WANTED, WorldWire } from "./WorldWire.page.ts";

type Bindings = Record<typeof PIECE_BINDING | typeof REPORT_BINDING, (payload: string) => void>;

/** A minimized window gets no frames at all. */
const LONGEST_FRAME_MS = 1000;

/** Runs in a world of its own before any page code: connects to the main process, then runs the bridge script. */
export default function startBridgeWorld(
  { platform, title, pressMark }: BridgeWorldOptions,
  pauseForFilePath: (file: File) => string,
  loadScript: () => BridgeScript,
): void {
  const world = window as unknown as Bindings & Record<typeof ENTRANCE, Entrance>;
  const report = (what: Report) => world[REPORT_BINDING](JSON.stringify(what));
  const connection = new BridgeConnection((line) => sendInPieces(line, (piece) => world[PIECE_BINDING](piece)));
  const inbox = new Inbox((line) => connection.receive(line));
  world[ENTRANCE] = {
    receive: joinPieces((text) => inbox.add(text.split(LINE_END))),
    nextFrame,
    copyImage,
    // `dispatchEvent` answers false once a listener has called `preventDefault`, which needs
    // `cancelable`. So true means that the page left the key alone.
    pressCloseKey: (modifiers) =>
      (document.activeElement ?? document).dispatchEvent(
        new KeyboardEvent("keydown", { ...modifiers, key: "w", code: "KeyW", bubbles: true, cancelable: true }),
      ),
    passOnWish: (detail) => void document.dispatchEvent(new CustomEvent(PREVIEW_WISH, { detail })),
  };

  // Being registered before any page code and capturing, this runs ahead of the page's own
  // listeners, so they never get to see the mark.
  addEventListener("message", (event) => event.data === pressMark && tellFrameOfPress(event), { capture: true });
  const openLink = (url: string) => report({ type: "open-link", url });
  guardPage(openLink);
  const reportFrame = () => report({ type: "frame-changed", focused: document.hasFocus() });
  for (const event of ["focus", "blur", "resize", "visibilitychange"]) addEventListener(event, reportFrame);
  if (title !== undefined) addEventListener("DOMContentLoaded", () => Object.assign(document, { title }));

  const expose = offerWire();
  expose("open", (address?: unknown) => {
    const url = address ? URL.parse(String(address), document.baseURI) : null;
    if (url) openLink(url.href);
    return null;
  });
  const { request, send, listen } = connection;
  // The call stands at a breakpoint until the path is filled in. Messages that come meanwhile are
  // held, or they would be handled in the middle of the page's event handler. Anything but a
  // `File` gives "" without a stop.
  const getFilePath = (file: File) => (file instanceof File ? inbox.holdDuring(() => pauseForFilePath(file)) : "");
  loadScript()({ platform, expose, request, send, listen, getFilePath });
}

/** However deep in it the press was, the page hears of it by this event. The embedded page can't fake one. */
function tellFrameOfPress(event: MessageEvent): void {
  event.stopImmediatePropagation();
  let pressed = event.source as Window;
  // Only frames directly in this document can be found by the query below. For a press in a frame
  // within a frame, this climbs from the inner window to the outer one.
  while (pressed.parent !== window) pressed = pressed.parent;
  const frame = [...document.querySelectorAll("iframe")].find(({ contentWindow }) => contentWindow === pressed);
  frame?.dispatchEvent(new Event("press-inside", { bubbles: true }));
}

/** Returns `expose`. The page's world starts after this one, so what is exposed at once waits for it. */
function offerWire(): (name: string, api: object) => void {
  const element = document.createElement("i");
  const wire = new WorldWire(element, "bridge");
  let early: [string, object][] | undefined = [];
  const handOver = () => {
    // Must come before the loop: the page's end starts to listen on the element during this
    // synchronous dispatch, and anything exposed earlier would reach nobody.
    document.dispatchEvent(new MouseEvent(WIRE_GIVEN, { relatedTarget: element }));
    for (const [name, api] of early ?? []) wire.expose(name, api);
    early = undefined;
  };
  document.addEventListener(WIRE_WANTED, handOver, { once: true });
  return (name, api) => {
    if (early) early.push([name, api]);
    else wire.expose(name, api);
  };
}

function nextFrame(): Promise<void> {
  return new Promise((resolve) => {
    requestAnimationFrame(() => resolve());
    setTimeout(resolve, LONGEST_FRAME_MS);
  });
}
