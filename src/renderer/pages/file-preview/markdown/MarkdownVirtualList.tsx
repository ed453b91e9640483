/*
 * Draws a ul or ol as a scrolling list with its items as rows. The numbers are worked out from the
 * whole tree and set on each row, along with the item's id and source. The content of a row is
 * therefore the item's children and not the item itself.
 */
import { useMemo } from "react";
import { VirtualPreviewList } from "../virtual/VirtualPreviewList.tsx";
import { useAnchorFollower } from "./anchors.ts";
import { listNumbersOf } from "./listNumbersOf.ts";
import { MarkdownContent } from "./MarkdownContent.tsx";
import { childElementsOf, type MarkdownElement, sourceOf } from "./markdownTree.ts";
import { usePositionKey } from "./usePositionKey.ts";

/**
 * Markers stand inside the item, so its first paragraph has to be inline to share their line.
 */
const ITEM = "py-1 marker:text-gray-500 [&>[data-preview-scroll]]:pl-6 [&>p:first-of-type]:inline";

export function MarkdownVirtualList({ node }: { node: MarkdownElement }) {
  // Only elements, in the order in which listNumbersOf takes them, so that one index fits both
  // arrays.
  const items = useMemo(() => childElementsOf(node), [node]);
  // Undefined for a ul, which also picks the tag and the marker below. An ol without items gives
  // an empty array, which still counts as true, so it stays an ol.
  const numbers = useMemo(() => (node.tagName === "ol" ? listNumbersOf(node) : undefined), [node]);
  return (
    <VirtualPreviewList
      ref={useAnchorFollower(items)}
      count={items.length}
      estimateSize={() => 40}
      positionKey={usePositionKey("list", node)}
      className="max-h-[60vh]"
      contentTag={numbers ? "ol" : "ul"}
      contentClassName={numbers ? "list-inside list-decimal" : "list-inside list-disc"}
      contentProps={{ id: idOf(node), start: numbers?.[0], reversed: Boolean(node.properties.reversed) }}
      getItemProps={(index) => ({
        id: idOf(items[index]),
        value: numbers?.[index],
        className: ITEM,
        "data-source": sourceOf(items[index]),
      })}
      renderItem={({ index }) => <MarkdownContent nodes={items[index]?.children ?? []} />}
    />
  );
}

function idOf(element: MarkdownElement | undefined): string | undefined {
  return element?.properties.id?.toString();
}
