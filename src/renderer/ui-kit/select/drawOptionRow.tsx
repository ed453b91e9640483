/*
 * Makes the function that a primitive calls to draw one option row, with its content and its mark.
 * Option, index and renderer are fixed when the function is made, while the selected, highlighted
 * and disabled flags come from the primitive at each call.
 */
import { CheckIcon } from "@phosphor-icons/react/Check";
import type { ComponentProps } from "react";
import { cn } from "../cn.ts";
import { tickBox } from "../controls/Checkbox.tsx";
import type { OptionRenderer, SelectOption } from "./SelectOption.ts";

export interface OptionRow {
  option: SelectOption;
  index: number;
  multiple: boolean;
  optionRender?: OptionRenderer;
}

/**
 * The index is left out because it comes from the caller of drawOptionRow and not from the
 * primitive.
 */
type RowState = Omit<Parameters<OptionRenderer>[1], "index">;

/** The `render` of either primitive's item, which runs only when that row's own state changes. */
export function drawOptionRow({ option, index, multiple, optionRender }: OptionRow) {
  // The primitive's props are spread first, so the data attributes and className set here win over
  // its own. They must stay on the outer element, which is the one the primitive treats as its
  // item.
  return (props: ComponentProps<"div">, { selected, highlighted, disabled }: RowState) => (
    <div
      {...props}
      data-index={index}
      data-highlighted={highlighted || undefined}
      className=" flex min-h-8 select-none items-center gap-2 rounded-md px-2 outline-none aria-disabled:cursor-not-allowed aria-selected:font-medium aria-disabled:opacity-50 data-highlighted:bg-accent data-highlighted:outline-hidden"
    >
      <div className="flex min-w-0 flex-1 items-center gap-2">
        {optionRender ? (
          optionRender(option, { index, selected, highlighted, disabled })
        ) : (
          <OptionLabel option={option} />
        )}
      </div>
      <span inert aria-hidden className={cn("flex shrink-0", !multiple && !selected && "invisible")}>
        {multiple ? (
          <span className={cn(tickBox(selected), disabled && "opacity-50")}>
            {selected && <CheckIcon size={12} weight="bold" />}
          </span>
        ) : (
          <CheckIcon size={14} weight="bold" className="text-primary" />
        )}
      </span>
    </div>
  );
}

function OptionLabel({ option }: { option: SelectOption }) {
  return (
    <>
      {option.icon && <span className="flex shrink-0">{option.icon}</span>}
      <span className="truncate">{option.label}</span>
    </>
  );
}
