/*
 * Tests whether a point lies within the corridor from where the pointer set out to a box. The
 * corridor is the box with a margin, the triangle from the source to the box's facing edge, and a
 * strip along the triangle's two long sides.
 */
import { clamp } from "es-toolkit";

export interface Point {
  x: number;
  y: number;
}

export type Box = Pick<DOMRect, "left" | "top" | "right" | "bottom">;

const TOLERANCE = 8;

export function isPointInRect({ x, y }: Point, { left, top, right, bottom }: Box, margin = 0): boolean {
  return x >= left - margin && x <= right + margin && y >= top - margin && y <= bottom + margin;
}

/** Whether a pointer that set out at `source` can still be on its way to the box. */
export function isInSubmenuSafeArea(point: Point, source: Point, box: Box): boolean {
  // A box that starts left of the source is approached by its right edge.
  const nearEdge = box.left >= source.x ? box.left : box.right;
  const upper = { x: nearEdge, y: box.top - TOLERANCE };
  const lower = { x: nearEdge, y: box.bottom + TOLERANCE };
  return (
    isPointInRect(point, box, TOLERANCE) ||
    isInTriangle(point, source, upper, lower) ||
    [upper, lower].some((corner) => distanceToSegment(point, source, corner) <= TOLERANCE)
  );
}

function isInTriangle(point: Point, a: Point, b: Point, c: Point): boolean {
  const side = (from: Point, to: Point) => (to.x - from.x) * (point.y - from.y) - (to.y - from.y) * (point.x - from.x);
  const sides = [side(a, b), side(b, c), side(c, a)];
  // Mixed signs mean outside; a zero lies on an edge and counts as inside, whichever way the
  // corners run.
  return !(sides.some((value) => value < 0) && sides.some((value) => value > 0));
}

function distanceToSegment(point: Point, from: Point, to: Point): number {
  const along = { x: to.x - from.x, y: to.y - from.y };
  const projection = (point.x - from.x) * along.x + (point.y - from.y) * along.y;
  // When both ends coincide, 0 / 0 gives NaN, which becomes 0: the distance to `from`.
  const share = clamp(projection / (along.x ** 2 + along.y ** 2) || 0, 0, 1);
  return Math.hypot(point.x - from.x - share * along.x, point.y - from.y - share * along.y);
}
