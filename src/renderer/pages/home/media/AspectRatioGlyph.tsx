/**
 * Draws a picture's proportions as an outline, centred in a small square, with the longer side at
 * a fixed length.
 */
const SIZE = 16;
const LONGER_SIDE = 14;

/** `ratio` is a width and a height, as in "16:9". */
export function AspectRatioGlyph({ ratio }: { ratio: string }) {
  const [across = 1, down = 1] = ratio.split(":").map(Number);
  // "16:9" gives 14 / 16 = 0.875, hence a rectangle of 14 by 7.875.
  const scale = LONGER_SIDE / Math.max(across, down);
  const [width, height] = [across * scale, down * scale];
  return (
    <svg aria-hidden="true" width={SIZE} height={SIZE} fill="none" stroke="currentColor">
      <rect x={(SIZE - width) / 2} y={(SIZE - height) / 2} width={width} height={height} rx={1} />
    </svg>
  );
}
