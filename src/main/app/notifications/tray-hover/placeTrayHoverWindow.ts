import type { Rect } from "@korvane/shell";
import { TRAY_HOVER_FRAME_HEIGHT, TRAY_HOVER_ROW_HEIGHT } from "#shared/trayHover.ts";

export interface Display {
  bounds: Rect;
  workArea: Rect;
}

/** What the list stands beside: the tray icon, or the cursor where the icon's place isn't known. */
export interface HoverAnchor {
  mode: "tray" | "cursor";
  rect: Rect;
}

type Size = Pick<Rect, "width" | "height">;
type Edge = (typeof EDGES)[number];

/** The order settles ties. */
const EDGES = ["top", "bottom", "left", "right"] as const;
const OPPOSITE = { top: "bottom", bottom: "top", left: "right", right: "left" } as const;
const SPACING = { tray: { gap: 7, offset: 5 }, cursor: { gap: 16, offset: 16 } };
const MAX_WIDTH = 462;
const MAX_HEIGHT = 707;

export function trayHoverSize(messageCount: number, workArea: Rect): Size {
  return {
    width: Math.min(MAX_WIDTH, Math.max(1, Math.floor((workArea.width * 9) / 10))),
    height: Math.min(MAX_HEIGHT, Math.max(1, Math.floor((workArea.height * 7) / 10)), heightOfRows(messageCount)),
  };
}

/** Beside the anchor, away from the taskbar, and wholly inside the work area. */
export function placeTrayHoverWindow({ mode, rect: anchor }: HoverAnchor, display: Display, wanted: Size): Rect {
  const { workArea } = display;
  const { gap, offset } = SPACING[mode];
  const size = { width: Math.min(wanted.width, workArea.width), height: Math.min(wanted.height, workArea.height) };
  const distances = insetsOf(anchor, workArea);
  const spaceAwayFrom = (edge: Edge) => Math.max(0, distances[OPPOSITE[edge]] - gap);

  const taskbar = taskbarEdge(anchor, display);
  const extent = taskbar === "top" || taskbar === "bottom" ? "height" : "width";
  const isCramped = spaceAwayFrom(taskbar) < Math.min(size[extent], heightOfRows(1));
  const edge = isCramped && spaceAwayFrom(OPPOSITE[taskbar]) > spaceAwayFrom(taskbar) ? OPPOSITE[taskbar] : taskbar;
  size[extent] = Math.min(size[extent], Math.max(1, spaceAwayFrom(edge)));

  const { x, y } = {
    top: { x: anchor.x - offset, y: anchor.y + anchor.height + gap },
    bottom: { x: anchor.x - offset, y: anchor.y - gap - size.height },
    left: { x: anchor.x + anchor.width + gap, y: anchor.y - offset },
    right: { x: anchor.x - gap - size.width, y: anchor.y - offset },
  }[edge];
  const clamp = (value: number, least: number, room: number) =>
    Math.round(Math.max(least, Math.min(value, least + room)));
  return {
    x: clamp(x, workArea.x, workArea.width - size.width),
    y: clamp(y, workArea.y, workArea.height - size.height),
    ...size,
  };
}

/** How far each side of `inner` lies from the same side of `outer`; negative where it sticks out. */
export function insetsOf(inner: Rect, outer: Rect): Record<Edge, number> {
  return {
    top: inner.y - outer.y,
    bottom: outer.y + outer.height - inner.y - inner.height,
    left: inner.x - outer.x,
    right: outer.x + outer.width - inner.x - inner.width,
  };
}

function heightOfRows(count: number): number {
  return Math.ceil(TRAY_HOVER_FRAME_HEIGHT + Math.max(1, count) * TRAY_HOVER_ROW_HEIGHT);
}

/** A taskbar that hides itself takes nothing from the work area; it is then where the anchor is. */
function taskbarEdge(anchor: Rect, { bounds, workArea }: Display): Edge {
  const taken = insetsOf(workArea, bounds);
  const widest = EDGES.reduce((best, edge) => (taken[edge] > taken[best] ? edge : best));
  if (taken[widest] > 0) return widest;
  const centre = { x: anchor.x + anchor.width / 2, y: anchor.y + anchor.height / 2, width: 0, height: 0 };
  const distances = insetsOf(centre, bounds);
  return EDGES.reduce((best, edge) => (Math.abs(distances[edge]) < Math.abs(distances[best]) ? edge : best));
}
