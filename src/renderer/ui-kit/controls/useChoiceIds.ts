import { useCallback, useId } from "react";

/**
 * The ids of a checkbox or radio. The primitives would give `id` to their hidden input; here the visible box has it,
 * so that a label elsewhere on the page names what people see and operate.
 */
export function useChoiceIds(id: string | undefined, hasLabel: boolean, labelledBy: string | undefined) {
  const generatedId = useId();
  const boxId = id ?? generatedId;
  const labelId = `${boxId}__label`;
  const inputRef = useCallback(
    (input: HTMLInputElement | null) => {
      if (input) input.id = `${boxId}__input`;
    },
    [boxId],
  );
  const labelIds = [labelledBy, hasLabel && labelId].filter(Boolean).join(" ");
  return { labelId, boxProps: { id: boxId, inputRef, "aria-labelledby": labelIds || undefined } };
}
