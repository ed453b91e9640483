/*
 * Renders a text input in a frame that can also hold a prefix, a suffix and a button to clear it.
 * The text shown comes from the caller's value or from the input's own state. Typing and clearing
 * take one path: the clear button empties the DOM element and fires an input event, so the same
 * change handler runs, and the caller gets an ordinary change event either way.
 */
import { XCircleIcon } from "@phosphor-icons/react/XCircle";
import { type ComponentProps, type ReactNode, useImperativeHandle, useRef } from "react";
import { cn } from "../cn.ts";
import { hasContent } from "../hasContent.ts";
import { withoutComposingKeys } from "../isComposingKey.ts";
import { useKitTexts } from "../KitTextsProvider.tsx";
import { useControllableState } from "../useControllableState.ts";
import { inputFrame } from "./inputFrame.ts";
import { type TextValue, textOf } from "./textOf.ts";

export interface InputProps extends Omit<ComponentProps<"input">, "prefix" | "value" | "defaultValue"> {
  value?: TextValue;
  defaultValue?: TextValue;
  /** Classes of the frame; `className` goes to the wrapper around it. */
  fieldClassName?: string;
  inputClassName?: string;
  error?: boolean;
  clearable?: boolean;
  prefix?: ReactNode;
  suffix?: ReactNode;
}

export function Input({
  ref,
  value,
  defaultValue,
  className,
  fieldClassName,
  inputClassName,
  error = false,
  clearable = false,
  type = "text",
  prefix,
  suffix,
  onChange,
  onKeyDown,
  ...props
}: InputProps) {
  const texts = useKitTexts();
  const input = useRef<HTMLInputElement>(null);
  // Gives the caller the input element itself, while the component keeps its own ref for the clear
  // button.
  useImperativeHandle<HTMLInputElement | null, HTMLInputElement | null>(ref, () => input.current, []);
  // Only undefined is passed on as missing; null goes through `textOf` like any other value. The
  // hook gets no change callback, because the caller's `onChange` expects the event and not the
  // text.
  const [text, setText] = useControllableState(value === undefined ? undefined : textOf(value), textOf(defaultValue));
  // Read but not removed, so both still reach the input through `props`.
  const { disabled, readOnly } = props;

  return (
    <div className={cn("w-full", className)}>
      <div
        data-slot="input-frame"
        className={cn(inputFrame({ disabled, error }), "flex h-9 items-center gap-2 px-3", fieldClassName)}
      >
        {hasContent(prefix) && (
          <span data-slot="input-prefix" className="flex shrink-0 items-center text-gray-500">
            {prefix}
          </span>
        )}
        <input
          ref={input}
          type={type}
          value={text}
          aria-invalid={error || undefined}
          className={cn(
            "h-full w-full min-w-0 flex-1 text-ellipsis bg-transparent outline-none disabled:cursor-not-allowed",
            type === "password" && "[&::-ms-clear]:hidden [&::-ms-reveal]:hidden",
            inputClassName,
          )}
          onChange={(event) => {
            setText(event.target.value);
            onChange?.(event);
          }}
          onKeyDown={withoutComposingKeys(onKeyDown)}
          {...props}
        />
        {clearable && text !== "" && !disabled && !readOnly && (
          <button
            type="button"
            aria-label={texts.clearInput}
            className="focus-ring shrink-0 rounded-full text-gray-400 hover:text-gray-600"
            onClick={() => input.current && deleteText(input.current)}
          >
            <XCircleIcon size={18} weight="fill" />
          </button>
        )}
        {hasContent(suffix) && (
          <span data-slot="input-suffix" className="flex shrink-0 items-center text-muted-foreground">
            {suffix}
          </span>
        )}
      </div>
    </div>
  );
}

/** React watches the element's own `value` property; only past it does the change look like the user's. */
function deleteText(input: HTMLInputElement) {
  // Assigning `input.value` directly would update React's record of the value too; the event below
  // would then seem to change nothing, and `onChange` would not run.
  Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value")?.set?.call(input, "");
  // It has to bubble, as React listens at the root of the tree and not on the input.
  input.dispatchEvent(new Event("input", { bubbles: true }));
  // The clear button disappears once the text is empty, and the focus would be lost with it.
  input.focus();
}
