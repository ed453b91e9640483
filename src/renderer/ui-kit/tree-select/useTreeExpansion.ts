import { difference, isEqual } from "es-toolkit";
import { useMemo, useState } from "react";
import type { TreeSelectIndex, TreeValue } from "./TreeSelectIndex.ts";

export interface ExpansionProps {
  /** Starts with every parent expanded, and again after each change of the options. */
  expandAll?: boolean;
  defaultExpandedKeys?: readonly TreeValue[];
  expandedKeys?: readonly TreeValue[];
  onExpandedKeysChange?: (values: TreeValue[]) => void;
}

/**
 * The expanded parents of a tree. Unless its owner controls them, the ancestors of each value that comes into `revealed`
 * join them, once: the user can fold them again.
 */
export function useTreeExpansion(
  index: TreeSelectIndex,
  revealed: readonly TreeValue[],
  { expandAll = false, defaultExpandedKeys = [], expandedKeys, onExpandedKeysChange }: ExpansionProps,
) {
  // Options may be still to come.
  const keptOf = (values: readonly TreeValue[]) => (index.rootValues.length > 0 ? index.sort(values) : values);
  const startingFrom = (values: readonly TreeValue[], revealed: readonly TreeValue[] = []) => ({
    index,
    expandAll,
    revealed,
    values: expandAll ? index.parentValues() : keptOf(values),
  });
  const [stored, setStored] = useState(() => startingFrom(defaultExpandedKeys));

  if (stored.index !== index || stored.expandAll !== expandAll) {
    setStored(startingFrom(stored.values, stored.revealed));
  } else if (!expandedKeys && !isEqual(revealed, stored.revealed)) {
    const ancestors = index.metasOf(difference(revealed, stored.revealed)).flatMap((meta) => meta.ancestorValues);
    setStored({ ...stored, revealed, values: index.sort([...stored.values, ...ancestors]) });
  }

  const expansion = useMemo(
    () => (expandedKeys ? index.sort(expandedKeys) : stored.values),
    [index, expandedKeys, stored],
  );

  function toggle(value: TreeValue) {
    const values = index.sort(
      expansion.includes(value) ? expansion.filter((kept) => kept !== value) : [...expansion, value],
    );
    if (!expandedKeys) setStored({ ...stored, values });
    onExpandedKeysChange?.(values);
  }

  return { expansion, toggle };
}
