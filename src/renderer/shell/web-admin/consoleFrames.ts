// A page of the console loads again when its frame leaves the document, and what was typed in it is gone. So while the
// window's pages are mounted anew, their frames wait aside, in the same document.

/** Pages whose code or data come late take their frames back after the others. */
const LONGEST_WAIT_MS = 5_000;

type Movable = Partial<Record<"moveBefore", (node: Node, child: Node | null) => void>>;

/** By address, which no two frames share. */
const frames = new Map<string, HTMLIFrameElement>();

/** False for an address that has had its frame: it works only once. */
export function hasConsoleFrame(url: string): boolean {
  return frames.has(url);
}

/** Puts the frame with this address into `place`, and makes it if there is none. Returns what puts it aside. */
export function placeConsoleFrame(url: string, place: HTMLElement): { frame: HTMLIFrameElement; putAside(): void } {
  const waiting = frames.get(url);
  const frame = waiting ?? document.createElement("iframe");
  if (waiting) {
    move(frame, place);
  } else {
    frame.src = url;
    frame.allow = "fullscreen; clipboard-write";
    frame.className = "block size-full border-0";
    frame.addEventListener("load", () => Object.assign(frame.dataset, { loaded: "" }));
    place.append(frame);
    frames.set(url, frame);
  }
  return { frame, putAside: () => putAside(url, frame) };
}

function putAside(url: string, frame: HTMLIFrameElement): void {
  const waitingRoom = document.createElement("div");
  waitingRoom.hidden = true;
  document.body.append(waitingRoom);
  const isKept = move(frame, waitingRoom);
  const leave = () => {
    if (isKept && frame.parentElement !== waitingRoom) return waitingRoom.remove();
    waitingRoom.remove();
    frames.delete(url);
  };
  if (isKept) setTimeout(leave, LONGEST_WAIT_MS);
  else leave();
}

/** False where the browser can't move a frame without loading it again. */
function move(frame: HTMLIFrameElement, place: HTMLElement): boolean {
  const { moveBefore } = place as Movable;
  if (!moveBefore || !frame.isConnected) return false;
  moveBefore.call(place, frame, null);
  return true;
}
