/*
 * Draws a code as a row of boxes, while one transparent text input stretched over them takes the
 * typing and the focus. The input's text, its focus and its limits go through a React context to
 * the slots and groups, which render from it and keep no state of their own. A change goes from
 * the input through useControllableState and reaches the slots with the next render. Without
 * children the slots are laid out in groups with separators between them; slots that a caller
 * arranges read the same context.
 */
import { range } from "es-toolkit";
import { type ComponentProps, createContext, Fragment, type ReactNode, use, useState } from "react";
import { cn } from "../cn.ts";
import { withoutComposingKeys } from "../isComposingKey.ts";
import { useControllableState } from "../useControllableState.ts";
import { inputFrame } from "./inputFrame.ts";

/**
 * A list is joined without anything between, so ["4", "2"] and "42" are the same code. Null is an
 * empty code.
 */
type Code = string | readonly string[] | null;

export interface InputOTPProps extends Omit<ComponentProps<"input">, "value" | "defaultValue" | "onChange"> {
  /** The number of characters, and of slots. */
  maxLength: number;
  value?: Code;
  defaultValue?: Code;
  /**
   * Gets one string, even where the value was given as a list.
   */
  onChange?: (text: string) => void;
  /**
   * Zero or less puts all slots into one group.
   */
  groupSize?: number;
  /** Stands between groups; null leaves it out. */
  separator?: ReactNode;
  error?: boolean;
  containerClassName?: string;
  inputClassName?: string;
  groupClassName?: string;
  slotClassName?: string;
  separatorClassName?: string;
}

interface CodeState {
  value: string;
  maxLength: number;
  isFocused: boolean;
  disabled: boolean;
  error: boolean;
}

/**
 * Undefined outside an InputOTP: a slot throws then, while a group just draws no ring.
 */
const CodeContext = createContext<CodeState | undefined>(undefined);

/** A one-time code: one slot per character, drawn under a single invisible text input. Children arrange the slots. */
export function InputOTP({
  maxLength,
  value,
  defaultValue = "",
  onChange,
  groupSize = 0,
  separator = "-",
  disabled = false,
  error = false,
  className,
  containerClassName,
  inputClassName,
  groupClassName,
  slotClassName,
  separatorClassName,
  children,
  onFocus,
  onBlur,
  onKeyDown,
  ...props
}: InputOTPProps) {
  // A null value is passed on as the empty text and not as undefined, so an owner that empties the
  // code with null still supplies the value.
  const [text, setText] = useControllableState(
    value === undefined ? undefined : codeText(value),
    codeText(defaultValue),
    onChange,
  );
  const [isFocused, setFocused] = useState(false);
  // The step for range below must not be zero, even if maxLength is. With 4 characters in groups
  // of 3 the groups start at 0 and 3, and Math.min cuts the second one to a single slot.
  const slotsPerGroup = groupSize > 0 ? groupSize : Math.max(maxLength, 1);

  // The input's maxLength limits what a user enters but not a value that a script sets, so its
  // change handler drops a longer text as well.
  return (
    <div
      className={cn(
        "relative isolate inline-flex items-center gap-2",
        disabled && "opacity-50",
        containerClassName,
        className,
      )}
    >
      <CodeContext value={{ value: text, maxLength, isFocused, disabled, error }}>
        {children ??
          range(0, maxLength, slotsPerGroup).map((start) => (
            <Fragment key={start}>
              {start > 0 && separator !== null && (
                <InputOTPSeparator className={separatorClassName}>{separator}</InputOTPSeparator>
              )}
              <InputOTPGroup className={groupClassName}>
                {range(start, Math.min(start + slotsPerGroup, maxLength)).map((index) => (
                  <InputOTPSlot key={index} index={index} className={slotClassName} />
                ))}
              </InputOTPGroup>
            </Fragment>
          ))}
      </CodeContext>
      <input
        type="text"
        autoComplete="one-time-code"
        value={text}
        maxLength={maxLength}
        disabled={disabled}
        aria-invalid={error || undefined}
        className={cn("absolute inset-0 z-2 size-full opacity-0 disabled:cursor-not-allowed", inputClassName)}
        onChange={({ target }) => target.value.length <= maxLength && setText(target.value)}
        // The slots show the caret behind the last character, wherever the click has put the real one.
        onMouseUp={({ currentTarget }) => currentTarget.setSelectionRange(text.length, text.length)}
        onKeyDown={withoutComposingKeys(onKeyDown)}
        onFocus={(event) => {
          // The caller's focus and blur handlers are taken out of the props and called from here,
          // since the spread below would otherwise replace these two and the slots would never
          // learn of the focus.
          setFocused(true);
          onFocus?.(event);
        }}
        onBlur={(event) => {
          setFocused(false);
          onBlur?.(event);
        }}
        {...props}
      />
    </div>
  );
}

// Function declarations are hoisted, so these can be assigned before the functions appear below.
InputOTP.Group = InputOTPGroup;
InputOTP.Slot = InputOTPSlot;
InputOTP.Separator = InputOTPSeparator;

export function InputOTPGroup({ className, ...props }: ComponentProps<"div">) {
  const code = use(CodeContext);
  // A full code has no active slot to show the focus.
  const ring = code?.isFocused &&
    code.value.length >= code.maxLength && ["ring-3", code.error ? "ring-ring-error" : "ring-ring-frame"];
  return <div data-slot="input-otp-group" className={cn("flex -space-x-px rounded-md", ring, className)} {...props} />;
}

export function InputOTPSlot({ index, className, ...props }: ComponentProps<"div"> & { index: number }) {
  const code = use(CodeContext);
  if (!code) throw new Error("InputOTPSlot must be used within InputOTP");
  // The slot behind the last character is active: with 1 of 3 characters it is the one at index 1.
  // With all 3 no index matches, and the group shows the focus instead.
  const active = code.isFocused && !code.disabled && code.value.length === index;
  return (
    <div
      aria-hidden
      data-slot="input-otp-slot"
      data-active={active || undefined}
      className={cn(
        inputFrame({ error: code.error, open: active }),
        "grid size-9 place-items-center rounded-none font-medium first:rounded-l-md last:rounded-r-md",
        active && "z-1",
        className,
      )}
      {...props}
    >
      {active ? (
        <span className="h-4 w-px animate-caret bg-foreground motion-reduce:animate-none" />
      ) : (
        code.value[index]
      )}
    </div>
  );
}

export function InputOTPSeparator({ className, children = "-", ...props }: ComponentProps<"div">) {
  return (
    // biome-ignore lint/a11y: an hr can have no content, and this separator is not operable
    <div role="separator" className={cn("text-gray-500", className)} {...props}>
      {children}
    </div>
  );
}

function codeText(code: Code): string {
  return typeof code === "string" ? code : (code?.join("") ?? "");
}
