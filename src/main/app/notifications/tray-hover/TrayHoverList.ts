import type { Rect, Shell, Tray, TrayEvents } from "@korvane/shell";
import type { Logger } from "#shared/logging/Logger.ts";
import type { InboxEntry } from "../InboxNotificationService.ts";
import {
  type Display,
  type HoverAnchor,
  insetsOf,
  placeTrayHoverWindow,
  trayHoverSize,
} from "./placeTrayHoverWindow.ts";
import { TrayHoverWindow } from "./TrayHoverWindow.ts";

export interface TrayHoverContent {
  entries: InboxEntry[];
  emptyLabel: string;
}

export interface TrayHoverListParts {
  shell: Shell;
  tray: Tray;
  /** The path of the hover page's bridge script. */
  bridge: string;
  log: Logger;
}

interface Showing {
  anchor: HoverAnchor;
  display: Display;
  bounds: Rect;
  cursorCheck: NodeJS.Timeout;
  leftAt?: number;
}

type Point = Pick<Rect, "x" | "y">;

const CURSOR_CHECK_MS = 100;
const HIDE_DELAY_MS = 500;
/** How far the cursor may stray from where it was, when the list is anchored there. */
const CURSOR_LEEWAY = 16;

/** The unread messages, shown on Windows while the mouse rests on the tray icon or on the list itself. */
export class TrayHoverList {
  private content: TrayHoverContent = { entries: [], emptyLabel: "" };
  private revision = 0;
  private window: TrayHoverWindow | undefined;
  private showing: Showing | undefined;
  /** After a click the list stays away until the mouse has left the icon. */
  private isSuppressed = false;

  private readonly trayListeners: [keyof TrayEvents, () => void][] = [
    ["mouse-enter", () => this.show()],
    ["mouse-leave", () => this.allowAgain()],
    ["click", () => this.hideForContextMenu()],
    ["right-click", () => this.hide()],
  ];

  constructor(private readonly parts: TrayHoverListParts) {
    for (const [event, listener] of this.trayListeners) parts.tray.on(event, listener);
  }

  update(content: TrayHoverContent): void {
    this.content = content;
    this.revision++;
    if (this.parts.tray.isDestroyed()) this.hide();
    if (this.showing) this.showing.bounds = this.place(this.showing.anchor, this.showing.display);
    this.sendContent();
  }

  hide(): void {
    if (!this.showing) return;
    clearInterval(this.showing.cursorCheck);
    this.showing = undefined;
    this.window?.hide();
  }

  hideForContextMenu(): void {
    this.isSuppressed = true;
    this.hide();
  }

  dispose(): void {
    this.hide();
    for (const [event, listener] of this.trayListeners) this.parts.tray.off(event, listener);
    this.window?.destroy();
  }

  private allowAgain(): void {
    this.isSuppressed = false;
  }

  private show(): void {
    const { shell, tray } = this.parts;
    const cursor = shell.screen.cursor();
    const display = cursor && shell.screen.displayAt(cursor);
    if (this.isSuppressed || tray.isDestroyed() || !display) return;

    if (!this.window || this.window.isDestroyed()) {
      this.window = new TrayHoverWindow({
        ...this.parts,
        onOpen: (index, revision) => this.open(index, revision),
        onDismissed: () => this.hide(),
      });
    }
    clearInterval(this.showing?.cursorCheck);
    const anchor = anchorFor(cursor, tray.bounds(), display);
    const cursorCheck = setInterval(() => this.checkCursor(), CURSOR_CHECK_MS);
    this.showing = { anchor, display, bounds: this.place(anchor, display), cursorCheck };
    this.sendContent();
    this.window.show();
  }

  private place(anchor: HoverAnchor, display: Display): Rect {
    const bounds = placeTrayHoverWindow(anchor, display, trayHoverSize(this.content.entries.length, display.workArea));
    this.window?.setBounds(bounds);
    return bounds;
  }

  private sendContent(): void {
    const { entries, emptyLabel } = this.content;
    this.window?.send({ messages: entries.map(({ label }) => label), emptyLabel, revision: this.revision });
  }

  /** An index means something only in the list that the user saw. */
  private open(index: unknown, revision: unknown): void {
    const entry = typeof index === "number" ? this.content.entries[index] : undefined;
    if (!this.showing || revision !== this.revision || !entry) return;
    this.hide();
    entry.open();
  }

  private checkCursor(): void {
    const { showing } = this;
    if (!showing) return;
    const cursor = this.parts.shell.screen.cursor();
    const stays = cursor && [showing.bounds, keepAliveArea(showing.anchor)].some((area) => holdsPoint(area, cursor));
    showing.leftAt = stays ? undefined : (showing.leftAt ?? Date.now());
    const hasLeft = showing.leftAt !== undefined && Date.now() - showing.leftAt >= HIDE_DELAY_MS;
    if (hasLeft || this.parts.tray.isDestroyed()) this.hide();
  }
}

/** For an icon in the overflow area, Windows tells a place where it isn't. */
function anchorFor(cursor: Point, icon: Rect, display: Display): HoverAnchor {
  const isCredible = icon.width > 1 && icon.height > 1 && holdsPoint(icon, cursor) && holds(display.bounds, icon);
  return isCredible ? { mode: "tray", rect: icon } : { mode: "cursor", rect: squareAround(cursor, 0) };
}

function keepAliveArea({ mode, rect }: HoverAnchor): Rect {
  return mode === "tray" ? rect : squareAround(rect, CURSOR_LEEWAY);
}

function squareAround({ x, y }: Point, margin: number): Rect {
  return { x: x - margin, y: y - margin, width: 2 * margin + 1, height: 2 * margin + 1 };
}

function holdsPoint(area: Rect, point: Point): boolean {
  return holds(area, squareAround(point, 0));
}

function holds(outer: Rect, inner: Rect): boolean {
  return Object.values(insetsOf(inner, outer)).every((inset) => inset >= 0);
}
