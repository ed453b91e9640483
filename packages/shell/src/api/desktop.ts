import type { Events } from "./events.ts";
import type { Rect } from "./windows.ts";

export interface Notifications {
  isSupported(): boolean;
  show(o: {
    title: string;
    body: string;
    silent?: boolean;
  }): Events<{ click: []; close: []; failed: [error: string] }> & { close(): void };
}

export interface Desktop {
  /** Http and https; rejects on failure. */
  openExternal(url: string): Promise<void>;
  /** "" or an error text, never rejects. */
  openPath(path: string): Promise<string>;
  showItemInFolder(path: string): void;
  /** False = not a readable picture. */
  copyImage(path: string): Promise<boolean>;
}
/** Null = unknown. */
export interface Screen {
  cursor(): { x: number; y: number } | null;
  displayAt(p: { x: number; y: number }): { bounds: Rect; workArea: Rect } | null;
}

export interface Power extends Events<{ suspend: []; resume: [] }> {
  /** Keeps the display awake. */
  startBlocker(): number;
  isBlocking(id: number): boolean;
  stopBlocker(id: number): void;
}

export interface SecureStorage {
  isAvailable(): Promise<boolean>;
  encrypt(text: string): Promise<Uint8Array>;
  decrypt(bytes: Uint8Array): Promise<string>;
}

export interface Previews {
  /** Sees "file-preview://local…" addresses. */
  handle(handler: (request: Request) => Promise<Response>): void;
  /** 200, 206, 403, 404, 416; type by extension. */
  fetchFile(path: string, request: Request): Promise<Response>;
  /** The same address as a page can load it. */
  loadable(address: string): string;
}
