const GAP = 4;

/**
 * How many leading tags fit into `room`, keeping space for the counter of those that don't.
 * `counterWidths[k - 1]` is the width of the counter for k hidden tags. Without a layout (no room) all fit.
 */
export function countFittingTags(tagWidths: readonly number[], counterWidths: readonly number[], room: number): number {
  if (room <= 0) return tagWidths.length;
  let used = -GAP;
  for (const [index, width] of tagWidths.entries()) {
    used += GAP + width;
    const hiddenCount = tagWidths.length - index - 1;
    const counterRoom = hiddenCount > 0 ? GAP + (counterWidths[hiddenCount - 1] ?? 0) : 0;
    if (used + counterRoom > room) return index;
  }
  return tagWidths.length;
}
