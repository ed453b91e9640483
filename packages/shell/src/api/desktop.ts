import type { Events } from "./events.ts";
import type { Rect } from "./windows.ts";

export type NotificationEvents = { click: []; close: []; failed: [error: string] };

export interface Notifications {
  isSupported(): boolean;
  show(options: { title: string; body: string; silent?: boolean }): Events<NotificationEvents> & { close(): void };
}

export interface Desktop {
  /**
   * Opens an http or https address in the user's browser; rejects on failure. A browser may also fail after that has
   * been told as a success: then another way is tried, if the page is still awaited.
   */
  openExternal(url: string, isAwaited?: () => boolean): Promise<void>;
  /** Opens a file or folder in its program. Gives "" or an error text, and never rejects. */
  openPath(path: string): Promise<string>;
  showItemInFolder(path: string): void;
  /** Puts a picture on the clipboard; false when the file is not a readable picture. */
  copyImage(path: string): Promise<boolean>;
}

/** Each answer is null when the platform does not tell. */
export interface Screen {
  cursor(): { x: number; y: number } | null;
  displayAt(point: { x: number; y: number }): { bounds: Rect; workArea: Rect } | null;
}

export type PowerEvents = { suspend: []; resume: [] };

export interface Power extends Events<PowerEvents> {
  /** Keeps the display awake until `stopBlocker` gets the returned id; throws when it can't. */
  startBlocker(): number;
  isBlocking(id: number): boolean;
  stopBlocker(id: number): void;
}

/** Encrypts with a key from the user's keyring. Without a keyring, `encrypt` and `decrypt` reject. */
export interface SecureStorage {
  isAvailable(): Promise<boolean>;
  /** Whether the keyring didn't open when it was last needed. To need it again may ask the person for its password. */
  hasRefused(): boolean;
  encrypt(text: string): Promise<Uint8Array>;
  decrypt(bytes: Uint8Array): Promise<string>;
}

export interface Previews {
  /** Sets who answers the requests for "file-preview://local…" addresses. `frame` is the id of the one that asks. */
  handle(handler: (request: Request, frame: string) => Promise<Response>): void;
  /** Answers with a file: status 200, 206, 403, 404 or 416, and a content type by its extension. */
  fetchFile(path: string, request: Request): Promise<Response>;
  /** Turns a preview address into one that a page can load; any other address stays as it is. */
  loadable(address: string): string;
}
