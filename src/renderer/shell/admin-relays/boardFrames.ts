import { BoardUrl, ifValid } from "@korvane/protocol";

export interface BoardFrameFields {
  /** The frame may show no other board than `boardUrl`. */
  fixed?: boolean;
  boardUrl?: string;
  /** The board's node in the analysis tree. */
  nodeId?: string;
}

/** Replaced as a whole at every change, so that work in progress can tell by its identity whether it still holds. */
export interface BoardFrameRegistration extends BoardFrameFields {
  mountToken: symbol;
  /** Given by the board when it announces itself, anew at each of its loads. */
  registrationId?: string;
}

const registrations = new WeakMap<MessageEventSource, BoardFrameRegistration>();
/** Of frames that outlived their page: their boards won't announce themselves again. */
const ended = new WeakMap<MessageEventSource, BoardFrameRegistration>();

/** Only a registered frame can hand cards to the chat. Returns the function that ends this registration. */
export function registerBoardFrame({ contentWindow }: HTMLIFrameElement, fields: BoardFrameFields): () => void {
  if (!contentWindow) return () => {};
  const mountToken = Symbol("board frame");
  const earlier = ended.get(contentWindow);
  const registrationId = earlier?.boardUrl === fields.boardUrl ? earlier?.registrationId : undefined;
  registrations.set(contentWindow, { ...fields, mountToken, ...(registrationId && { registrationId }) });
  return () => {
    const last = registrations.get(contentWindow);
    if (last?.mountToken !== mountToken) return;
    registrations.delete(contentWindow);
    ended.set(contentWindow, last);
  };
}

export function getBoardRegistration(source: MessageEventSource | null): BoardFrameRegistration | undefined {
  return source ? registrations.get(source) : undefined;
}

/** False for an unknown frame, and for one that is fixed to another board. */
export function registerBoard(source: MessageEventSource, boardUrl: string, registrationId: string): boolean {
  const known = registrations.get(source);
  if (!known || (known.fixed && known.boardUrl !== boardUrl)) return false;
  if (known.boardUrl !== boardUrl || known.registrationId !== registrationId) {
    registrations.set(source, { ...known, boardUrl, registrationId });
  }
  return true;
}

export function clearBoardRegistration(source: MessageEventSource): void {
  const known = registrations.get(source);
  if (known) registrations.set(source, { ...known, registrationId: undefined });
}

/** The board's one address on the given base; null for a path that names no board. */
export function toCanonicalBoardUrl(path: string, base: string): string | null {
  const pathname = URL.parse(path, base)?.pathname.replace(/^\/+/, "/");
  return ifValid(BoardUrl, pathname && URL.parse(pathname, base)?.href) ?? null;
}
