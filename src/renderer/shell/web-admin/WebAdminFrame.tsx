import { type ReactNode, type Ref, useState } from "react";
import { errorMessage } from "#shared/errorMessage.ts";
import { FailedState } from "../states/FailedState.tsx";
import { LoadingState } from "../states/LoadingState.tsx";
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
  ref?: Ref<HTMLIFrameElement>;
  /** Also for what the page itself loads later. */
  onLoad?(): void;
}

/**
 * A page of the web console, signed in. It fills its parent. Its address works once, so the frame must never move in the
 * document: that would load it again.
 */
export function WebAdminFrame({
  handoff,
  title,
  loadingText,
  failureTitle,
  children,
  ref,
  onLoad,
}: WebAdminFrameProps) {
  const { loading, iframeUrl, forbidden, error, retry } = handoff;
  const [loadedUrl, setLoadedUrl] = useState<string>();
  const isLoaded = iframeUrl !== null && iframeUrl === loadedUrl;
  if (!loading && !iframeUrl) {
    if (!error || forbidden) return children;
    return <FailedState className="h-full" title={failureTitle} description={errorMessage(error)} onRetry={retry} />;
  }
  return (
    <div className="relative size-full">
      {iframeUrl && (
        <iframe
          key={iframeUrl}
          ref={ref}
          src={iframeUrl}
          title={title}
          allow="fullscreen; clipboard-write"
          className="block size-full border-0"
          data-loaded={isLoaded || undefined}
          onLoad={() => {
            setLoadedUrl(iframeUrl);
            onLoad?.();
          }}
        />
      )}
      {!isLoaded && <LoadingState className="absolute inset-0" text={loadingText} />}
    </div>
  );
}
