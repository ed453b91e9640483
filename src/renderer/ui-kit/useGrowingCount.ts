import { useEffect, useState } from "react";

/**
 * How many of a list's parts to draw: with each frame some more, as all at once would hold up the window. Deferred by
 * React they would wait for a pause in what is drawn beside them, and the agent may write for minutes.
 */
export function useGrowingCount(total: number, perFrame: number): number {
  const [count, setCount] = useState(perFrame);
  const isWhole = count >= total;
  useEffect(() => {
    if (isWhole) return;
    const frame = requestAnimationFrame(() => setCount(count + perFrame));
    return () => cancelAnimationFrame(frame);
  }, [count, isWhole, perFrame]);
  return count;
}
