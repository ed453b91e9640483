import { type ComponentProps, useState } from "react";
import { cn } from "../cn.ts";
import { withoutComposingKeys } from "../isComposingKey.ts";
import { inputFrame } from "./inputFrame.ts";
import { textOf } from "./textOf.ts";

export interface TextareaProps extends ComponentProps<"textarea"> {
  error?: boolean;
  resizable?: boolean;
  showCount?: boolean;
}

export function Textarea({
  error = false,
  resizable = true,
  showCount = false,
  rows = 3,
  className,
  onChange,
  onKeyDown,
  ...props
}: TextareaProps) {
  const { value, defaultValue, disabled, maxLength } = props;
  const [typedCount, setTypedCount] = useState(textOf(defaultValue).length);
  const count = value === undefined ? typedCount : textOf(value).length;
  const frame = inputFrame({ disabled, error });

  const field = (
    <textarea
      rows={rows}
      aria-invalid={error || undefined}
      className={cn(
        "block min-h-13 w-full px-3 py-2",
        resizable && !disabled ? "resize-y" : "resize-none",
        showCount ? "bg-transparent pb-0 outline-none disabled:cursor-not-allowed" : frame,
        className,
      )}
      onChange={(event) => {
        setTypedCount(event.target.value.length);
        onChange?.(event);
      }}
      onKeyDown={withoutComposingKeys(onKeyDown)}
      {...props}
    />
  );
  if (!showCount) return field;

  return (
    <div className={cn(frame, "w-full")}>
      {field}
      <div
        data-slot="textarea-count"
        aria-live="polite"
        className={cn("px-3 py-1.5 text-right text-muted-foreground text-xs", resizable && "pr-4")}
      >
        {maxLength === undefined ? count : `${count}/${maxLength}`}
      </div>
    </div>
  );
}
