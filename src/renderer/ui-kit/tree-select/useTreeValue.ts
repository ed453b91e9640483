/*
 * Turns the value of a tree select, be it one entry, null or a list, into one list form and checks
 * it against the index before the caller sees it. The owner's value and the own one both pass
 * through `useControllableState`, and the selection is then derived from the result. The returned
 * setter stores a new list and reports it in the shape that the mode asks for.
 */
import { isEqual } from "es-toolkit";
import { useMemo } from "react";
import { useControllableState } from "../useControllableState.ts";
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
  const given = useMemo(() => (value === undefined ? undefined : listOf(value)), [value]);
  const [values, setValues] = useControllableState(given, listOf(props.defaultValue));

  const selection = useMemo(() => {
    return multiple
      ? normalizeSelection(index, values)
      : index
          .metasOf(values.slice(0, 1))
          .filter(canBeChosen)
          .map((meta) => meta.value);
  }, [index, multiple, values]);
  const optionsHaveCome = index.rootValues.length > 0;
  // Only an own value is corrected here, and without a call of `onChange`. With an index that is
  // still empty, this would throw a default away before its options come.
  if (value === undefined && optionsHaveCome && !isEqual(values, selection)) setValues(selection);

  function commit(next: TreeValue[]) {
    setValues(next);
    if (props.multiple) props.onChange?.(next);
    else props.onChange?.(next[0]);
  }

  return [selection, commit];
}

function listOf(value: TreeValueProps["value"]): readonly TreeValue[] {
  return [value ?? []].flat();
}
