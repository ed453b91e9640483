import { MultiSelect, type MultiSelectProps } from "./MultiSelect.tsx";
import { SingleSelect, type SingleSelectProps } from "./SingleSelect.tsx";

export type SelectProps = SingleSelectProps | MultiSelectProps;

/** Chooses one option, or with `multiple` several, shown as tags. */
export function Select(props: SelectProps) {
  return props.multiple ? <MultiSelect {...props} /> : <SingleSelect {...props} />;
}
