import { type ReactNode, type Ref, useState } from "react";
import { FailedState } from "../states/FailedState.tsx";
import { LoadingState } from "../states/LoadingState.tsx";
import type { HandoffFrame } from "./useWebAdminHandoffFrame.ts";

interface WebAdminFrameProps {
  handoff: HandoffFrame;
  /** The page's name for a screen reader. */
  title: string;
  loadingText?: string;
  /** What to say when the page couldn't be reached. It can be tried again. */
  failedText: string;
  /** Stands in for a page that was refused, or doesn't exist. */
  children: ReactNode;
  ref?: Ref<HTMLIFrameElement>;
  /** Also for what the page itself loads later. */
  onLoad?(): void;
}

/**
 * A page of the web console, signed in. It fills its parent. Its address works once, so the frame must never move in the
 * document: that would load it again.
 */
export function WebAdminFrame(props: WebAdminFrameProps) {
  const { handoff, title, loadingText, failedText, children, ref, onLoad } = props;
  const { loading, iframeUrl } = handoff;
  const [loadedUrl, setLoadedUrl] = useState<string>();
  const isLoaded = iframeUrl !== null && iframeUrl === loadedUrl;
  if (handoff.failed) return <FailedState className="h-full" title={failedText} onRetry={handoff.retry} />;
  if (!loading && !iframeUrl) return children;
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
