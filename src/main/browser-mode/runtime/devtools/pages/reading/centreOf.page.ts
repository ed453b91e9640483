import type { Point } from "./pageAnswers.ts";

export function centreOf({ left, top, width, height }: DOMRect): Point {
  return { x: Math.round(left + width / 2), y: Math.round(top + height / 2) };
}
