import { isEqual } from "es-toolkit";
import { useMemo, useState } from "react";
import { canBeChosen, type TreeSelectIndex, type TreeValue } from "./TreeSelectIndex.ts";
import { normalizeSelection } from "./treeSelection.ts";

export type TreeValueProps =
  | {
      multiple?: false;
      value?: TreeValue | null;
      defaultValue?: TreeValue;
      onChange?: (value: TreeValue | undefined) => void;
    }
  | {
      multiple: true;
      value?: readonly TreeValue[];
      defaultValue?: readonly TreeValue[];
      onChange?: (selection: TreeValue[]) => void;
    };

/** The value of a tree select as a list, which in single mode has at most one entry. What can't be chosen drops out. */
export function useTreeValue(
  index: TreeSelectIndex,
  props: TreeValueProps,
): [TreeValue[], (selection: TreeValue[]) => void] {
  const { multiple, value } = props;
  const [stored, setStored] = useState(() => listOf(props.defaultValue));

  const selection = useMemo(() => {
    const values = value === undefined ? stored : listOf(value);
    return multiple
      ? normalizeSelection(index, values)
      : index
          .metasOf(values.slice(0, 1))
          .filter(canBeChosen)
          .map((meta) => meta.value);
  }, [index, multiple, value, stored]);
  if (value === undefined && !isEqual(stored, selection)) setStored(selection);

  function commit(next: TreeValue[]) {
    setStored(next);
    if (props.multiple) props.onChange?.(next);
    else props.onChange?.(next[0]);
  }

  return [selection, commit];
}

function listOf(value: TreeValueProps["value"]): readonly TreeValue[] {
  return [value ?? []].flat();
}
