import { type BlockBatch, parseMarkdownBlocks } from "./parseMarkdownBlocks.ts";

/** Each answer makes the page draw, so the blocks of this much parsing go together. */
const TURN_MS = 100;

let batches: Iterator<BlockBatch> | undefined;

// The source is answered with its first blocks, and each null after it with more.
addEventListener("message", ({ data: source }: MessageEvent<string | null>) => {
  if (source !== null) batches = parseMarkdownBlocks(source);
  const until = performance.now() + (source === null ? TURN_MS : 0);
  const answer: BlockBatch[] = [];
  for (let next = batches?.next(); next && !next.done; next = batches?.next()) {
    answer.push(next.value);
    if (performance.now() >= until) break;
  }
  postMessage(answer);
});
