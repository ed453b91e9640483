import { parseMarkdownBlocks } from "./parseMarkdownBlocks.ts";

addEventListener("message", ({ data: source }: MessageEvent<string>) => {
  for (const batch of parseMarkdownBlocks(source)) postMessage(batch);
});
