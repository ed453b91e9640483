/*
 * Renders a radio group as a row of buttons, in one of two looks. Which one is selected is left to
 * the group, through the value and the handler that callers pass on.
 */
import { Radio } from "@base-ui/react/radio";
import { cn } from "../../../ui-kit/cn.ts";
import { RadioGroup, type RadioGroupProps } from "../../../ui-kit/controls/RadioGroup.tsx";

/**
 * The data-checked classes follow the attribute that the radio sets on itself, so nothing here
 * compares values.
 */
const LOOKS = {
  apart: {
    group: "gap-2",
    pill: "h-8 min-w-12 rounded-full border border-input hover:bg-gray-50 data-checked:border-primary data-checked:bg-primary-tint data-checked:text-primary",
  },
  segmented: {
    group: "shrink-0 flex-nowrap gap-0 rounded-md bg-gray-100 p-0.5",
    pill: "h-8 rounded-sm text-gray-600 data-checked:bg-background data-checked:text-foreground data-checked:shadow-xs",
  },
};

/** A few short choices side by side. */
export function Pills({ look = "apart", options = [], ...props }: RadioGroupProps & { look?: keyof typeof LOOKS }) {
  // The caller's props come after className, so a className among them replaces the group's look
  // instead of adding to it.
  return (
    <RadioGroup orientation="horizontal" className={LOOKS[look].group} {...props}>
      {options.map(({ value, label }) => (
        <Radio.Root
          key={value}
          value={value}
          nativeButton
          render={<button type="button" />}
          className={cn(
            "focus-ring flex items-center justify-center gap-1.5 px-3 data-checked:font-medium",
            LOOKS[look].pill,
          )}
        >
          {label}
        </Radio.Root>
      ))}
    </RadioGroup>
  );
}
