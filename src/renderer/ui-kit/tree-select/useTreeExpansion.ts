import { useMemo, useState } from "react";
import type { TreeSelectIndex, TreeValue } from "./TreeSelectIndex.ts";

export interface ExpansionProps {
  /** Starts with every parent expanded, and again after each change of the options. */
  expandAll?: boolean;
  defaultExpandedKeys?: readonly TreeValue[];
  expandedKeys?: readonly TreeValue[];
  onExpandedKeysChange?: (values: TreeValue[]) => void;
}

/** The expanded parents of a tree. Unless its owner controls them, the ancestors of `revealed` are kept among them. */
export function useTreeExpansion(
  index: TreeSelectIndex,
  revealed: readonly TreeValue[],
  { expandAll = false, defaultExpandedKeys = [], expandedKeys, onExpandedKeysChange }: ExpansionProps,
) {
  // Options may be still to come.
  const keptOf = (values: readonly TreeValue[]) => (index.rootValues.length > 0 ? index.sort(values) : values);
  const startingFrom = (values: readonly TreeValue[]) => ({
    index,
    expandAll,
    values: expandAll ? index.parentValues() : keptOf(values),
  });
  const [stored, setStored] = useState(() => startingFrom(defaultExpandedKeys));

  if (stored.index !== index || stored.expandAll !== expandAll) {
    setStored(startingFrom(stored.values));
  } else if (!expandedKeys && revealed.length > 0) {
    const values = index.sort([...stored.values, ...index.metasOf(revealed).flatMap((meta) => meta.ancestorValues)]);
    if (values.length > stored.values.length) setStored({ ...stored, values });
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
