/*
 * Holds the choice of a radio group and draws its radios from a list of options, or shows the
 * caller's own children. The choice is text all the way: Radio turns its value into a string, and
 * the handler stores and reports a string.
 */
import { RadioGroup as Primitive } from "@base-ui/react/radio-group";
import { type ReactNode, useId } from "react";
import { cn } from "../cn.ts";
import type { PropsOf } from "../PropsOf.ts";
import { useControllableState } from "../useControllableState.ts";
import { Radio } from "./Radio.tsx";

export interface RadioOption {
  value: string | number;
  label: ReactNode;
  disabled?: boolean;
}

export interface RadioGroupProps
  extends PropsOf<typeof Primitive, "value" | "defaultValue" | "onChange" | "onValueChange"> {
  /** Used only when there are no children. */
  options?: readonly RadioOption[];
  /**
   * An option with the number 2 is chosen by "2".
   */
  value?: string;
  defaultValue?: string;
  onChange?: (value: string) => void;
  orientation?: "vertical" | "horizontal";
}

export function RadioGroup({
  name,
  options,
  value,
  defaultValue,
  onChange,
  orientation = "vertical",
  className,
  children,
  ...props
}: RadioGroupProps) {
  const generatedName = useId();
  // No choice is null, since the primitive would take undefined as a sign to hold the choice
  // itself.
  const [chosen, setChosen] = useControllableState<string | null>(value, defaultValue ?? null);
  return (
    <Primitive
      name={name ?? generatedName}
      value={chosen}
      onValueChange={(next) => {
        // The hook was given no callback, so the caller is told separately, on the next line.
        setChosen(String(next));
        onChange?.(String(next));
      }}
      className={cn("flex", orientation === "vertical" ? "flex-col gap-3" : "flex-row flex-wrap gap-4", className)}
      {...props}
    >
      {children ??
        options?.map((option) => (
          <Radio key={option.value} value={option.value} disabled={option.disabled}>
            {option.label}
          </Radio>
        ))}
    </Primitive>
  );
}
