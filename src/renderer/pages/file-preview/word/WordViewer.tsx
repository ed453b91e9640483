import { loadable } from "@korvane/shell/page";
import { useEffect, useState } from "react";
import { FilePreviewFailure } from "../FilePreviewFailure.tsx";
import { OpeningPreview } from "../OpeningPreview.tsx";
import type { ViewerProps } from "../ViewerProps.ts";
import { renderWordDocument } from "./renderWordDocument.ts";
import { WordDocument } from "./WordDocument.tsx";

type OpenedDocument = { state: "opening" } | { state: "open"; nodes: Node[] } | { state: "failed"; message: string };

export function WordViewer({ stat }: ViewerProps) {
  const [opened, setOpened] = useState<OpenedDocument>({ state: "opening" });
  const url = loadable(stat.previewUrl);
  useEffect(() => {
    const loading = new AbortController();
    renderWordDocument(url, loading.signal).then(
      (nodes) => loading.signal.aborted || setOpened({ state: "open", nodes }),
      (error) => {
        const message = error instanceof Error ? error.message : "Failed to render document";
        if (!loading.signal.aborted) setOpened({ state: "failed", message });
      },
    );
    return () => loading.abort();
  }, [url]);

  if (opened.state === "failed") return <FilePreviewFailure path={stat.resolvedPath} message={opened.message} />;
  if (opened.state === "opening") return <OpeningPreview />;
  return <WordDocument nodes={opened.nodes} />;
}
