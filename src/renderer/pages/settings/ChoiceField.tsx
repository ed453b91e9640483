import { useId } from "react";
import { Field, FieldLabel } from "../../ui-kit/controls/Field.tsx";
import { Select } from "../../ui-kit/select/Select.tsx";

export interface ChoiceFieldProps<Choice extends string> {
  label: string;
  /** What each choice is called, in the order of the list. */
  names: Record<Choice, string>;
  /** Anything else than a choice shows the placeholder. */
  value: string | undefined;
  placeholder?: string;
  disabled: boolean;
  onChoose(choice: Choice): void;
}

/** A select under its label. */
export function ChoiceField<Choice extends string>(props: ChoiceFieldProps<Choice>) {
  const { label, names, value, placeholder, disabled, onChoose } = props;
  const id = useId();
  const isChoice = (key: string | null): key is Choice => key !== null && key in names;
  return (
    <Field>
      <FieldLabel htmlFor={id}>{label}</FieldLabel>
      <Select
        id={id}
        options={Object.entries<string>(names).map(([key, name]) => ({ value: key, label: name }))}
        value={value ?? null}
        placeholder={placeholder}
        disabled={disabled}
        onChange={(key) => isChoice(key) && onChoose(key)}
      />
    </Field>
  );
}
