const GROUP_TAG_COLORS = [
  "bg-tag-blue text-tag-blue-strong",
  "bg-tag-orange text-tag-orange-strong",
  "bg-tag-green text-tag-green-strong",
  "bg-tag-red text-tag-red-strong",
  "bg-tag-purple text-tag-purple-strong",
  "bg-tag-amber text-tag-amber-strong",
  "bg-tag-pink text-tag-pink-strong",
  "bg-tag-cyan text-tag-cyan-strong",
];

/** The classes of a group's colour. It follows from the key, and steps aside so that up to eight groups differ. */
export function groupTagColor(groupKey: string, allKeys: string[]): string | undefined {
  const used = new Set<string | undefined>();
  for (const key of [...new Set([...allKeys, groupKey])].sort()) {
    const start = groupTagHash(key) % GROUP_TAG_COLORS.length;
    const inTurn = [...GROUP_TAG_COLORS.slice(start), ...GROUP_TAG_COLORS.slice(0, start)];
    const color = inTurn.find((candidate) => !used.has(candidate)) ?? inTurn[0];
    if (key === groupKey) return color;
    used.add(color);
  }
}

function groupTagHash(text: string): number {
  return [...text].reduce((hash, character) => (Math.imul(hash, 31) ^ character.charCodeAt(0)) >>> 0, 0);
}
