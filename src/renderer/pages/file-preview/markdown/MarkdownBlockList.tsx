/*
 * Renders the blocks of a Markdown document in a virtual list and follows links to anchors within
 * it. A click sets a target, which reaches the list and its blocks through context. Blocks is a
 * component of its own so that its hook runs below that provider.
 */
import { type MouseEvent, useState } from "react";
import { isDrawn } from "../virtual/listSelection.ts";
import { VirtualPreviewList } from "../virtual/VirtualPreviewList.tsx";
import {
  clickedAnchorOf,
  type MarkdownAnchorTarget,
  MarkdownAnchorTargetContext,
  useAnchorFollower,
} from "./anchors.ts";
import { documentElements } from "./documentElements.ts";
import { MarkdownBlock, MarkdownElementsContext } from "./MarkdownContent.tsx";
import { holdsAnchor, type MarkdownNode } from "./markdownTree.ts";
import { selectedSource } from "./selectedSource.ts";

export const BLOCKS_POSITION_KEY = "markdown";

interface MarkdownBlockListProps {
  source: string;
  blocks: MarkdownNode[];
  /** False while more blocks are to come. */
  isComplete: boolean;
}

export function MarkdownBlockList({ source, blocks, isComplete }: MarkdownBlockListProps) {
  const [target, setTarget] = useState<MarkdownAnchorTarget>();

  function followAnchor(event: MouseEvent) {
    const id = clickedAnchorOf(event.target);
    // While blocks are still to come, an unknown id is accepted, as its block may yet arrive. Once
    // all are there, a click on an id that no block holds is left to other handlers.
    if (id === undefined || (isComplete && !blocks.some((block) => holdsAnchor(block, id)))) return;
    event.preventDefault();
    event.stopPropagation();
    // A new object for each click, so following the same anchor twice updates the context again.
    setTarget({ id, reached: new WeakSet() });
  }

  return (
    <div data-slot="markdown-document" className="h-full" onClickCapture={followAnchor}>
      <MarkdownAnchorTargetContext value={target}>
        <MarkdownElementsContext value={documentElements}>
          <Blocks source={source} blocks={blocks} />
        </MarkdownElementsContext>
      </MarkdownAnchorTargetContext>
    </div>
  );
}

function Blocks({ source, blocks }: { source: string; blocks: MarkdownNode[] }) {
  // The 64 is only a first guess at a block's height. A selection that isDrawn turns down is
  // copied from the Markdown source instead.
  return (
    <VirtualPreviewList
      ref={useAnchorFollower(blocks)}
      count={blocks.length}
      estimateSize={() => 64}
      positionKey={BLOCKS_POSITION_KEY}
      copyPart={(box, selected) => (isDrawn(box, selected) ? undefined : selectedSource(source, box, selected))}
      className="h-full select-text px-8 py-7"
      contentClassName="wrap-break-word mx-auto max-w-190 text-[15px]/8"
      renderItem={({ index }) => <MarkdownBlock node={blocks[index]} />}
    />
  );
}
