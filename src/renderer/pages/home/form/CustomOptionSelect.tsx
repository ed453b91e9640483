/*
 * Shows a field's options in a popup and reports the choice through `onChange`; the value itself
 * is held by the caller. Only whether the popup is open is kept here. An ordinary option closes
 * it, while the custom one leaves it open and brings up a text field whose words are reported with
 * the same value.
 */
import { PencilSimpleIcon } from "@phosphor-icons/react/PencilSimple";
import { useState } from "react";
import { Picker } from "../../../ui-kit/picker/Picker.tsx";
import { CustomTextInput } from "./CustomTextInput.tsx";
import { askForCustomText, type FieldControlProps, hasCustomOption } from "./FieldEntry.ts";
import { ChoiceTrigger, focusOnArrival, OptionList, OptionRow, OptionsPopup } from "./optionParts.tsx";

/** A single choice whose custom option turns into a text field, within the list. */
export function CustomOptionSelect({ id, field, entry, onChange }: FieldControlProps) {
  const { options = [], customOptionValue, label } = field;
  const { value, customText = "" } = entry;
  const [open, setOpen] = useState(false);
  const isCustom = hasCustomOption(field, value);
  const chosenLabel = options.find((option) => option.value === value)?.label;
  // Once the custom option is chosen, the text field stands in for its row: of "a", "b" and a
  // custom "c", only "a" and "b" are still listed.
  const rows = options.filter((option) => !isCustom || option.value !== customOptionValue);

  function choose(next: string): void {
    // The new entry carries no `customText`, so words written for the custom option aren't passed
    // on with another choice.
    onChange({ value: next });
    if (next !== customOptionValue) setOpen(false);
  }

  // With the custom option chosen, the popup leaves the focus alone, because the text field takes
  // it on arrival.
  const popup = (
    <OptionsPopup label={label} takesFocus={!isCustom}>
      <OptionList label={label} className="max-h-72">
        {rows.map((option) => (
          <OptionRow key={option.value} selected={option.value === value} onClick={() => choose(option.value)}>
            <span className="flex-1 truncate">{option.label}</span>
            {option.value === customOptionValue && <PencilSimpleIcon aria-hidden size={14} className="text-gray-500" />}
          </OptionRow>
        ))}
      </OptionList>
      {isCustom && open && (
        <div className="p-2 pt-0">
          <CustomTextInput
            ref={focusOnArrival}
            label={label}
            placeholder={askForCustomText(field)}
            value={customText}
            onChange={(text) => onChange({ value, customText: text })}
            onKeyDown={(event) => {
              if (event.key !== "Enter") return;
              // Enter only closes the list; its default could submit a form around the field.
              event.preventDefault();
              setOpen(false);
            }}
          />
        </div>
      )}
    </OptionsPopup>
  );

  // Written text comes before the option's label. If it is empty or only blanks, trimming leaves
  // "" and the label shows, or the placeholder when nothing is chosen.
  return (
    <Picker open={open} onOpenChange={setOpen} popup={popup}>
      <ChoiceTrigger id={id} text={customText.trim() || chosenLabel} placeholder={field.placeholder ?? "请选择"} />
    </Picker>
  );
}
