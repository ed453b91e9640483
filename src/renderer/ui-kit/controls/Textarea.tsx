/*
 * Renders a field for several lines that can grow with its text and show a character count. With a
 * count, the frame moves from the textarea to a box around both.
 */
import { type ComponentProps, useState } from "react";
import { cn } from "../cn.ts";
import { withoutComposingKeys } from "../isComposingKey.ts";
import { inputFrame } from "./inputFrame.ts";
import { pasteCells } from "./pasteCells.ts";
import { textOf } from "./textOf.ts";

export interface TextareaProps extends ComponentProps<"textarea"> {
  error?: boolean;
  /** Like an input, also for Enter, but a long or pasted text keeps its lines. */
  growing?: boolean;
  resizable?: boolean;
  showCount?: boolean;
}

export function Textarea({
  error = false,
  growing = false,
  resizable = !growing,
  showCount = false,
  rows = growing ? 1 : 3,
  className,
  onChange,
  onKeyDown,
  ...props
}: TextareaProps) {
  // These stay in props as well, since the textarea itself needs them.
  const { value, defaultValue, disabled, maxLength } = props;
  // Counts for a field without an owner, starting from the default: "abc" gives 3. Once a value is
  // given, its own length is shown and this number is ignored.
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
        growing && "field-sizing-content max-h-40 min-h-9 py-1.75 placeholder:truncate",
        showCount ? "bg-transparent pb-0 outline-none disabled:cursor-not-allowed" : frame,
        className,
      )}
      onChange={(event) => {
        setTypedCount(event.target.value.length);
        onChange?.(event);
      }}
      onKeyDown={withoutComposingKeys((event) => {
        // Enter adds no line to a growing field, but the caller's handler still gets the key. An
        // Enter that belongs to an input method reaches neither.
        if (growing && event.key === "Enter") event.preventDefault();
        onKeyDown?.(event);
      })}
      onPaste={pasteCells}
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
