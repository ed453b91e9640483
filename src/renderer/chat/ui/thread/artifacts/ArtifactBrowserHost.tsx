import { createContext, type ReactNode, useCallback, useState } from "react";
import { cn } from "../../../../ui-kit/cn.ts";
import { ArtifactBrowserOverlay } from "./ArtifactBrowserOverlay.tsx";
import type { ShownArtifacts } from "./artifactOrder.ts";

type OpenArtifactBrowser = (files: ShownArtifacts, opener: HTMLElement) => void;

export const ArtifactBrowserContext = createContext<OpenArtifactBrowser | null>(null);

/** The area that the browser of all output files covers. It is a column that fills the column it stands in. */
export function ArtifactBrowserHost({ className, children }: { className?: string; children: ReactNode }) {
  const [browser, setBrowser] = useState<{ files: ShownArtifacts; opener: HTMLElement }>();
  const open = useCallback<OpenArtifactBrowser>((files, opener) => setBrowser({ files, opener }), []);

  function close() {
    setBrowser(undefined);
    requestAnimationFrame(() => browser?.opener.focus());
  }

  return (
    <div className={cn("relative flex min-h-0 flex-1 flex-col", className)}>
      <div inert={browser !== undefined} className="contents">
        <ArtifactBrowserContext value={open}>{children}</ArtifactBrowserContext>
      </div>
      {browser && <ArtifactBrowserOverlay {...browser.files} onClose={close} />}
    </div>
  );
}
