import { Select } from "@base-ui/react/select";
import { NoOptions } from "../picker/NoOptions.tsx";
import { drawOptionRow } from "./drawOptionRow.tsx";
import { optionText } from "./SelectOption.ts";
import type { SelectPrimitiveProps } from "./SelectPrimitiveProps.ts";

/** A single select without a search box. The focus moves from row to row, and typing finds one. */
export function OnSelectPrimitive(props: SelectPrimitiveProps) {
  const { options, optionRender, chosenValues, onChoose, disabled, open, onOpenChange } = props;
  return (
    <Select.Root<string>
      {...{ disabled, open, onOpenChange }}
      modal={false}
      value={chosenValues[0] ?? null}
      // The primitive would also drop a value whose option has gone, which is for the owner to decide.
      onValueChange={(value, details) =>
        details.reason === "item-press" && value !== null ? onChoose([value]) : details.cancel()
      }
    >
      {props.children}
      <Select.Portal>
        <Select.Positioner alignItemWithTrigger={false} {...props.positioner}>
          <Select.Popup {...props.popup}>
            {options.length === 0 && <NoOptions />}
            <Select.List {...props.list}>
              {options.map((option, index) => (
                <Select.Item
                  key={option.value}
                  value={option.value}
                  label={optionText(option)}
                  disabled={option.disabled}
                  render={drawOptionRow({ option, index, optionRender, multiple: false })}
                />
              ))}
            </Select.List>
          </Select.Popup>
        </Select.Positioner>
      </Select.Portal>
    </Select.Root>
  );
}
