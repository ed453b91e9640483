import { type ReactNode, type Ref, useState } from "react";
import { LoadingState } from "../states/LoadingState.tsx";
import type { HandoffFrame } from "./useWebAdminHandoffFrame.ts";

interface WebAdminFrameProps {
  handoff: HandoffFrame;
  /** The page's name for a screen reader. */
  title: string;
  loadingText?: string;
  /** Stands in for a page that can't be shown. */
  children: ReactNode;
  ref?: Ref<HTMLIFrameElement>;
  /** Also for what the page itself loads later. */
  onLoad?(): void;
}

/**
 * A page of the web console, signed in. It fills its parent. Its address works once, so the frame must never move in the
 * document: that would load it again.
 */
export function WebAdminFrame({ handoff, title, loadingText, children, ref, onLoad }: WebAdminFrameProps) {
  const { loading, iframeUrl } = handoff;
  const [loadedUrl, setLoadedUrl] = useState<string>();
  const isLoaded = iframeUrl !== null && iframeUrl === loadedUrl;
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
