/*
 * Wraps the Base UI checkbox in a label, with optional words beside the box, and reports changes
 * as a plain boolean. Whether it is checked comes from the caller or from its own state, while the
 * indeterminate look comes from the prop alone.
 */
import { Checkbox as Primitive } from "@base-ui/react/checkbox";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { MinusIcon } from "@phosphor-icons/react/Minus";
import { cn } from "../cn.ts";
import { hasContent } from "../hasContent.ts";
import type { PropsOf } from "../PropsOf.ts";
import { useControllableState } from "../useControllableState.ts";
import { useChoiceIds } from "./useChoiceIds.ts";

/**
 * The primitive's own change handlers and `value` are left out of its props, to be declared anew
 * with simpler types.
 */
export interface CheckboxProps extends PropsOf<typeof Primitive.Root, "onChange" | "onCheckedChange" | "value"> {
  value?: string | number;
  onChange?: (checked: boolean) => void;
}

/** The look of the box, also for rows that are chosen as a whole and only show one. */
export const tickBox = (filled: boolean) =>
  cn(
    "grid size-4 shrink-0 place-items-center rounded-sm",
    filled ? "bg-primary text-primary-foreground forced-colors:border" : "border border-gray-400 bg-background",
  );

export function Checkbox({
  id,
  checked,
  defaultChecked = false,
  indeterminate = false,
  value,
  onChange,
  className,
  children,
  "aria-labelledby": labelledBy,
  ...props
}: CheckboxProps) {
  const [isChecked, setChecked] = useControllableState(checked, defaultChecked, onChange);
  const { labelId, boxProps } = useChoiceIds(id, hasContent(children), labelledBy);
  // An indeterminate box is filled even when it is not checked, as for a cascader branch with only
  // some of its leaves checked.
  const filled = isChecked || indeterminate;
  // The dash wins over the tick if both flags are set.
  const Glyph = indeterminate ? MinusIcon : CheckIcon;

  // An empty box keeps its glyph, only invisible. The value is turned into text with `?.`, so 0
  // becomes "0" and only null or undefined is left out.
  return (
    <label
      data-slot="choice"
      htmlFor={boxProps.id}
      className={cn(
        "relative inline-flex items-center gap-2 align-middle text-sm",
        props.disabled && "cursor-not-allowed",
        className,
      )}
    >
      <Primitive.Root
        nativeButton
        render={<button type="button" />}
        checked={isChecked}
        indeterminate={indeterminate}
        value={value?.toString()}
        onCheckedChange={(next) => setChecked(next)}
        // It stretches over its words, so that a press there takes no cursor out of a text.
        className={cn(
          tickBox(filled),
          "focus-ring after:absolute after:inset-0 disabled:cursor-not-allowed disabled:opacity-50",
        )}
        {...boxProps}
        {...props}
      >
        <Glyph size={12} weight="bold" className={cn(!filled && "invisible")} />
      </Primitive.Root>
      {hasContent(children) && (
        <span id={labelId} className="min-w-0">
          {children}
        </span>
      )}
    </label>
  );
}
