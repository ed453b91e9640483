/*
 * Takes one value that can be of several kinds, in one of two layouts. Without a custom option,
 * the kinds share an input and only its text is stored, so the kind is known to this component
 * alone. With one, a fixed option is stored as the value itself, and the custom option opens an
 * input whose text becomes the value.
 */
import { useState } from "react";
import { Input } from "../../../ui-kit/controls/Input.tsx";
import { RadioGroup } from "../../../ui-kit/controls/RadioGroup.tsx";
import { CustomTextInput } from "./CustomTextInput.tsx";
import { DateRangeInput } from "./DateRangeInput.tsx";
import type { FieldControlProps } from "./FieldEntry.ts";
import { asText } from "./fieldValues.ts";
import { Pills } from "./Pills.tsx";

const EXAMPLES: Record<string, string> = { ASIN: "B0XXXXXXXX", URL: "https://www.example.com/dp/B0XXXXXXXX" };

/** Kinds of reference that share one input; or, with a custom option, fixed values and an input for one's own. */
export function TypedReferenceField({ id, field, entry, onChange }: FieldControlProps) {
  const { options = [], customOptionValue, label, placeholder } = field;
  const text = asText(entry.value);
  const setValue = (value: string) => onChange({ value });
  // Worked out once, on mounting: an option equal to the stored text wins, then the default, then
  // the first option. The || is needed because asText gives an empty text, not undefined, for a
  // missing default.
  const [kind, setKind] = useState(
    () => options.find(({ value }) => value === text)?.value ?? (asText(field.defaultValue) || options[0]?.value),
  );

  function chooseKind(next: string): void {
    setKind(next);
    // A fixed option is its own value. Other kinds start from an empty text, so that what was
    // typed as an ASIN isn't taken for a URL.
    setValue(customOptionValue && next !== customOptionValue ? next : "");
  }

  if (!customOptionValue) {
    return (
      <div className="flex gap-2">
        <Pills look="segmented" aria-label={`${label}类型`} options={options} value={kind} onChange={chooseKind} />
        <Input
          id={id}
          clearable
          placeholder={EXAMPLES[kind ?? ""] ?? placeholder}
          value={text}
          onChange={(event) => setValue(event.target.value)}
        />
      </div>
    );
  }
  return (
    <>
      <RadioGroup aria-label={label} orientation="horizontal" options={options} value={kind} onChange={chooseKind} />
      {kind === customOptionValue &&
        (field.customInput === "dateRange" ? (
          <DateRangeInput id={id} initialText={text} onChange={setValue} />
        ) : (
          <CustomTextInput label={label} placeholder={placeholder} value={text} onChange={setValue} />
        ))}
    </>
  );
}
