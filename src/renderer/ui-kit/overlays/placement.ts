/*
 * Splits a placement into its side and, where it names one, its alignment. Camel-case names are
 * translated to dashed ones first: topLeft becomes top-start, then top and start. A bare left has
 * no align.
 */
import type { Align, Side } from "./popupCard.ts";

type DashedPlacement = Side | `${Side}-${"start" | "end"}`;

const CAMEL_CASE_PLACEMENTS = {
  topLeft: "top-start",
  topRight: "top-end",
  bottomLeft: "bottom-start",
  bottomRight: "bottom-end",
  topStart: "top-start",
} as const;

export type Placement = DashedPlacement | keyof typeof CAMEL_CASE_PLACEMENTS;

export function splitPlacement(placement: Placement): { side: Side; align?: Align } {
  const translations: Partial<Record<Placement, DashedPlacement>> = CAMEL_CASE_PLACEMENTS;
  const [side, align] = (translations[placement] ?? placement).split("-") as [Side, Align?];
  return { side, align };
}
