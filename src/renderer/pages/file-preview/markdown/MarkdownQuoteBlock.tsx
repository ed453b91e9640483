/*
 * Draws a quote as a scrolling list of its own, with its child blocks as rows. The anchor follower
 * and the rows share one array, so the index found for an anchor is also the row to scroll to.
 */
import { useMemo } from "react";
import { VirtualPreviewList } from "../virtual/VirtualPreviewList.tsx";
import { useAnchorFollower } from "./anchors.ts";
import { MarkdownBlock } from "./MarkdownContent.tsx";
import { type MarkdownElement, withoutBlanks } from "./markdownTree.ts";
import { usePositionKey } from "./usePositionKey.ts";

export function MarkdownQuoteBlock({ node }: { node: MarkdownElement }) {
  // Blank text between blocks would take a row of its own. The array is kept between draws, since
  // the follower's effect runs again for a new one.
  const blocks = useMemo(() => withoutBlanks(node.children), [node]);
  return (
    <blockquote className="border-gray-300 border-l-4 pt-4 pl-4 text-muted-foreground italic">
      <VirtualPreviewList
        ref={useAnchorFollower(blocks)}
        count={blocks.length}
        estimateSize={() => 64}
        positionKey={usePositionKey("quote", node)}
        className="max-h-[60vh]"
        renderItem={({ index }) => <MarkdownBlock node={blocks[index]} />}
      />
    </blockquote>
  );
}
