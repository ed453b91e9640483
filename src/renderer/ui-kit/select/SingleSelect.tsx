/*
 * Keeps the value and open state of a select with at most one choice, and translates between its
 * value or null and the shell's array: "de" becomes ["de"], null becomes [].
 */
import { useState } from "react";
import { cn } from "../cn.ts";
import { useKitTexts } from "../KitTextsProvider.tsx";
import { useControllableState } from "../useControllableState.ts";
import { type CommonSelectProps, SelectShell } from "./SelectShell.tsx";

export interface SingleSelectProps extends CommonSelectProps {
  multiple?: false;
  value?: string | null;
  defaultValue?: string | null;
  onChange?: (value: string | null) => void;
}

export function SingleSelect({ value, defaultValue = null, onChange, placeholder, ...props }: SingleSelectProps) {
  const texts = useKitTexts();
  const [chosen, setChosen] = useControllableState(value, defaultValue, onChange);
  const [open, setOpen] = useState(false);
  // A chosen value whose option is missing stays chosen, though the placeholder is shown.
  const option = props.options.find((candidate) => candidate.value === chosen);

  // The clear button sends an empty array, which the default in onChoose turns into null.
  return (
    <SelectShell
      {...props}
      multiple={false}
      open={open}
      onOpenChange={setOpen}
      chosenValues={chosen === null ? [] : [chosen]}
      onChoose={([next = null]) => setChosen(next)}
      // The clear button shows only under the pointer, so the keyboard needs a way of its own.
      onErase={props.showClear ? () => setChosen(null) : undefined}
    >
      <span className={cn("min-w-0 flex-1 truncate", !option && "text-gray-500")}>
        {option ? option.label : (placeholder ?? texts.selectPlaceholder)}
      </span>
    </SelectShell>
  );
}
