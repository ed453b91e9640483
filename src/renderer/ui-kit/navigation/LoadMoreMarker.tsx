import { useEffect, useRef } from "react";
import { cn } from "../cn.ts";
import { useLatest } from "../useLatest.ts";

interface LoadMoreMarkerProps {
  /** Calls already when this is about 120 px below the area on show. */
  early?: boolean;
  onReach(): void;
}

/** Follows a list's last row, and calls when it comes into view. With the page number as its key it calls again while it stays there. */
export function LoadMoreMarker({ early, onReach }: LoadMoreMarkerProps) {
  const marker = useRef<HTMLDivElement>(null);
  const latestOnReach = useLatest(onReach);
  useEffect(() => {
    const observer = new IntersectionObserver((entries) => entries.at(-1)?.isIntersecting && latestOnReach.current(), {
      threshold: 0.1,
    });
    if (marker.current) observer.observe(marker.current);
    return () => observer.disconnect();
  }, [latestOnReach]);
  // The early one lies over the last rows, and takes no room.
  const className = cn("h-2", early && "pointer-events-none -mt-33 h-33");
  return <div ref={marker} data-slot="load-more-marker" className={className} />;
}
