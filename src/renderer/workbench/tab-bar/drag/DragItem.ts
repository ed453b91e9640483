import { ifValid, nonEmptyText, openRecord, taggedBy, z } from "@korvane/protocol";
import type { TabListing } from "../fit/computeTabStripLayout.ts";

/** What can be dragged, and dropped on. An item moves only within its zone. */
const DragItem = taggedBy("kind", [
  openRecord({ kind: z.literal("tab"), id: nonEmptyText, zone: z.string().regex(/^(pinned|group:.+)$/) }),
  openRecord({ kind: z.literal("group"), id: nonEmptyText, zone: z.literal("group-order") }),
]);
export type DragItem = z.infer<typeof DragItem>;

export function dragItemName({ kind, id }: Pick<DragItem, "kind" | "id">): string {
  return `${kind}:${id}`;
}

export function dragItemOf(entry: { data: { current?: unknown } } | null | undefined): DragItem | undefined {
  return ifValid(DragItem, entry?.data.current);
}

/** The ids that the strip shows in a zone, from left to right. */
export function idsInZone({ pinnedIds, groups }: TabListing, zone: string): string[] {
  if (zone === "pinned") return pinnedIds;
  if (zone === "group-order") return groups.map(({ key }) => key);
  return groups.find(({ key }) => zone === `group:${key}`)?.tabIds ?? [];
}
