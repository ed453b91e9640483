import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { useLatest } from "../../ui-kit/useLatest.ts";
import { callFailureText } from "../http/callFailureText.ts";
import { FailedState } from "../states/FailedState.tsx";
import { LoadingState } from "../states/LoadingState.tsx";
import { placeConsoleFrame } from "./consoleFrames.ts";
import type { HandoffFrame } from "./useWebAdminHandoffFrame.ts";

interface WebAdminFrameProps {
  handoff: HandoffFrame;
  /** The page's name for a screen reader. */
  title: string;
  loadingText?: string;
  /** Told with the reason and Retry when the console can't be reached. */
  failureTitle: string;
  /** Stands in for a page that there isn't, or that the console refuses. */
  children: ReactNode;
  /** Told of the frame, and of null when it goes. */
  onFrame?(frame: HTMLIFrameElement | null): void;
  /** Also for what the page itself loads later. */
  onLoad?(): void;
}

/** A page of the web console, signed in. It fills its parent. */
export function WebAdminFrame({
  handoff,
  title,
  loadingText,
  failureTitle,
  children,
  onFrame,
  onLoad,
}: WebAdminFrameProps) {
  const { loading, iframeUrl, forbidden, error, retry } = handoff;
  const place = useRef<HTMLDivElement>(null);
  const [frame, setFrame] = useState<HTMLIFrameElement | null>(null);
  const last = useRef<HTMLIFrameElement>(null);
  const [loadedUrl, setLoadedUrl] = useState<string>();
  const isLoaded = iframeUrl !== null && iframeUrl === loadedUrl;
  const latest = useLatest({ onFrame, onLoad });

  useLayoutEffect(() => {
    if (!iframeUrl || !place.current) return;
    const placed = placeConsoleFrame(iframeUrl, place.current);
    const onLoaded = () => {
      setLoadedUrl(iframeUrl);
      latest.current.onLoad?.();
    };
    if (placed.frame.dataset.loaded !== undefined) setLoadedUrl(iframeUrl);
    placed.frame.addEventListener("load", onLoaded);
    // Whoever works in the page goes on in the one that takes its place.
    if (last.current && last.current === document.activeElement) placed.frame.focus();
    last.current = placed.frame;
    setFrame(placed.frame);
    latest.current.onFrame?.(placed.frame);
    return () => {
      placed.frame.removeEventListener("load", onLoaded);
      placed.putAside();
      latest.current.onFrame?.(null);
    };
  }, [iframeUrl, latest]);
  useLayoutEffect(() => {
    if (frame) frame.title = title;
  }, [frame, title]);

  if (!loading && !iframeUrl) {
    if (!error || forbidden) return children;
    return <FailedState className="h-full" title={failureTitle} description={callFailureText(error)} onRetry={retry} />;
  }
  return (
    <div className="relative size-full">
      <div ref={place} className="size-full" />
      {!isLoaded && <LoadingState className="absolute inset-0" text={loadingText} />}
    </div>
  );
}
