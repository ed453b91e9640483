import { createContext, type ReactNode, useState } from "react";
import { cn } from "../../../../ui-kit/cn.ts";
import { ArtifactBrowserOverlay } from "./ArtifactBrowserOverlay.tsx";
import type { ShownArtifacts } from "./artifactOrder.ts";

type OpenArtifactBrowser = (files: ShownArtifacts) => void;

export const ArtifactBrowserContext = createContext<OpenArtifactBrowser | null>(null);

/** The area that the browser of all output files covers. It is a column that fills the column it stands in. */
export function ArtifactBrowserHost({ className, children }: { className?: string; children: ReactNode }) {
  const [files, setFiles] = useState<ShownArtifacts>();

  return (
    <div className={cn("relative flex min-h-0 flex-1 flex-col", className)}>
      <div inert={files !== undefined} className="contents">
        <ArtifactBrowserContext value={setFiles}>{children}</ArtifactBrowserContext>
      </div>
      {files && <ArtifactBrowserOverlay {...files} onClose={() => setFiles(undefined)} />}
    </div>
  );
}
