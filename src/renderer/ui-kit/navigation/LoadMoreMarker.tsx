import { useEffect, useRef } from "react";
import { useLatest } from "../useLatest.ts";

/** Follows a list's last row, and calls when it comes into view. With the page number as its key it calls again while it stays there. */
export function LoadMoreMarker({ onReach }: { onReach(): void }) {
  const marker = useRef<HTMLDivElement>(null);
  const latestOnReach = useLatest(onReach);
  useEffect(() => {
    const observer = new IntersectionObserver((entries) => entries.at(-1)?.isIntersecting && latestOnReach.current(), {
      threshold: 0.1,
    });
    if (marker.current) observer.observe(marker.current);
    return () => observer.disconnect();
  }, [latestOnReach]);
  return <div ref={marker} data-slot="load-more-marker" className="h-2" />;
}
