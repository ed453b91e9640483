import { useEffect, useState } from "react";
import type { MarkdownNode } from "../markdownTree.ts";
import type { BlockBatch } from "./parseMarkdownBlocks.ts";

export type ParsedMarkdown =
  { state: "parsing" | "parsed"; blocks: MarkdownNode[] } | { state: "failed"; message: string | undefined };

/** Grows from the top while a worker parses: in the page, a long document would freeze the window for seconds. */
export function useMarkdownBlocks(source: string): ParsedMarkdown {
  const [parsed, setParsed] = useState<ParsedMarkdown>({ state: "parsing", blocks: [] });
  useEffect(() => {
    const worker = new Worker(new URL("./markdownWorker.ts", import.meta.url), { type: "module" });
    let blocks: MarkdownNode[] = [];
    worker.onmessage = ({ data: batch }: MessageEvent<BlockBatch>) => {
      blocks = blocks.slice(0, batch.from).concat(batch.blocks);
      setParsed({ state: batch.isLast ? "parsed" : "parsing", blocks });
      if (batch.isLast) worker.terminate();
    };
    worker.onerror = ({ message }) => setParsed({ state: "failed", message });
    worker.postMessage(source);
    return () => worker.terminate();
  }, [source]);
  return parsed;
}
