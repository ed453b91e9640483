const SIZE = 40;
const MARGIN = 8;
/** The launcher never leaves this strip along the frame's right edge. */
const STRIP_WIDTH = 150;

/** Offsets from the launcher's place in the frame's top right corner; x is at most 0. */
export function computeLauncherDockBounds({ width, height }: { width: number; height: number }, topInset: number) {
  const dockX = width - SIZE - MARGIN;
  const minY = Math.min(topInset + MARGIN, Math.max(0, height - SIZE));
  return {
    minX: Math.min(0, Math.max(0, width - STRIP_WIDTH) - dockX),
    minY,
    maxY: Math.max(minY, height - SIZE - MARGIN),
  };
}
