// What the main process and the script in a window's bridge world agree on.
import type { Platform } from "../../api/platform.ts";
import type { PreviewWish } from "../previewWish.ts";

export const BRIDGE_WORLD = "bridge";

/** Globals of that world: two bindings that lead to the main process, and the object that the main process calls. */
export const PIECE_BINDING = "shellPiece";
export const REPORT_BINDING = "shellReport";
export const ENTRANCE = "shellEntrance";

export interface BridgeWorldOptions {
  platform: Platform;
  title?: string;
  /** What a frame posts when somebody presses in it. No page knows it. */
  pressMark: string;
}

/** Ctrl+W or Command+W. */
export interface CloseKey {
  ctrlKey: boolean;
  metaKey: boolean;
}

export interface Entrance {
  receive(piece: string): void;
  nextFrame(): Promise<void>;
  copyImage(base64: string): Promise<boolean>;
  /** As if it was pressed in the page. True when the page has left it alone. */
  pressCloseKey(key: CloseKey): boolean;
  passOnWish(wish: PreviewWish): void;
}

export type Report = { type: "frame-changed"; focused: boolean } | { type: "open-link"; url: string };
