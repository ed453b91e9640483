import { useEffect, useState } from "react";
import type { MarkdownNode } from "../markdownTree.ts";
import type { BlockBatch } from "./parseMarkdownBlocks.ts";

export type ParsedMarkdown = { state: "parsing" | "parsed"; blocks: MarkdownNode[] } | { state: "failed" };

const LONGEST_WAIT_MS = 200;

/** Grows from the top while a worker parses: in the page, a long document would freeze the window for seconds. */
export function useMarkdownBlocks(source: string): ParsedMarkdown {
  const [parsed, setParsed] = useState<ParsedMarkdown>({ state: "parsing", blocks: [] });
  useEffect(() => {
    const worker = new Worker(new URL("./markdownWorker.ts", import.meta.url), { type: "module" });
    let blocks: MarkdownNode[] = [];
    worker.onmessage = ({ data: batches }: MessageEvent<BlockBatch[]>) => {
      for (const batch of batches) blocks = blocks.slice(0, batch.from).concat(batch.blocks);
      const isLast = batches.some((batch) => batch.isLast);
      setParsed({ state: isLast ? "parsed" : "parsing", blocks });
      if (isLast) worker.terminate();
      // Asked for only once these are drawn: a flood of later blocks would hold up the first screen.
      else requestIdleCallback(() => worker.postMessage(null), { timeout: LONGEST_WAIT_MS });
    };
    worker.onerror = ({ message }) => {
      console.warn("[file-preview] a Markdown file can't be parsed", message);
      setParsed({ state: "failed" });
    };
    worker.postMessage(source);
    return () => worker.terminate();
  }, [source]);
  return parsed;
}
