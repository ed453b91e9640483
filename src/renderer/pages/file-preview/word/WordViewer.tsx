/*
 * Renders the Word file at a preview address into DOM nodes and shows them, a placeholder until
 * then, or the reason why it can't be read. One effect does the loading for each address and
 * settles the state, from which the component picks its view.
 */
import { loadable } from "@korvane/shell/page";
import { useEffect, useState } from "react";
import { reasonOf, type UnreadableReason } from "#shared/files/unreadable.ts";
import { FilePreviewFailure } from "../FilePreviewFailure.tsx";
import { OpeningPreview } from "../OpeningPreview.tsx";
import type { ViewerProps } from "../ViewerProps.ts";
import { renderWordDocument } from "./renderWordDocument.ts";
import { WordDocument } from "./WordDocument.tsx";

type OpenedDocument =
  { state: "opening" } | { state: "open"; nodes: Node[] } | { state: "failed"; reason: UnreadableReason };

export function WordViewer({ stat }: ViewerProps) {
  const [opened, setOpened] = useState<OpenedDocument>({ state: "opening" });
  const url = loadable(stat.previewUrl);
  useEffect(() => {
    const loading = new AbortController();
    // Both handlers look at the signal first: a result that arrives after the address changed or
    // the viewer went away is dropped, and can't replace a newer one.
    renderWordDocument(url, loading.signal).then(
      (nodes) => loading.signal.aborted || setOpened({ state: "open", nodes }),
      (error) => loading.signal.aborted || setOpened({ state: "failed", reason: reasonOf(error) }),
    );
    return () => loading.abort();
  }, [url]);

  if (opened.state === "failed") {
    // Many programs write rich text or a web page under the old name, which other programs open without a word.
    const reason = opened.reason === "damaged" && stat.ext === "doc" ? "oldWordFile" : opened.reason;
    return <FilePreviewFailure path={stat.resolvedPath} reason={reason} />;
  }
  if (opened.state === "opening") return <OpeningPreview />;
  return <WordDocument nodes={opened.nodes} />;
}
