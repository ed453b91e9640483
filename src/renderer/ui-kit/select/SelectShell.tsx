import { type HTMLAttributes, type KeyboardEvent, type ReactNode, type Ref, useId, useState } from "react";
import { cn } from "../cn.ts";
import { hasContent } from "../hasContent.ts";
import { useKitTexts } from "../KitTextsProvider.tsx";
import { ClearButton } from "../picker/ClearButton.tsx";
import { Picker, PickerCaret, PickerPopup, PickerTrigger } from "../picker/Picker.tsx";
import { OptionList } from "./OptionList.tsx";
import type { OptionRenderer, SelectOption } from "./SelectOption.ts";

/** What both selects take. Further attributes go to the trigger. */
export interface CommonSelectProps
  extends Omit<HTMLAttributes<HTMLElement>, "defaultValue" | "onChange" | "prefix" | "children"> {
  options: readonly SelectOption[];
  placeholder?: ReactNode;
  disabled?: boolean;
  error?: boolean;
  showSearch?: boolean;
  onSearch?: (text: string) => void;
  showClear?: boolean;
  clearIcon?: ReactNode;
  prefix?: ReactNode;
  /** Shown inside the frame, before prefix and value. */
  label?: ReactNode;
  optionRender?: OptionRenderer;
  popupClassName?: string;
  name?: string;
}

interface SelectShellProps extends Omit<CommonSelectProps, "placeholder"> {
  triggerRef?: Ref<HTMLElement>;
  multiple: boolean;
  open: boolean;
  onOpenChange: (open: boolean) => void;
  chosenValues: readonly string[];
  onChoose: (value: string) => void;
  onClear: () => void;
  /** Backspace or Delete on the trigger, while something is chosen. */
  onErase?: () => void;
  /** What the trigger shows of the choice. */
  children: ReactNode;
}

/** Frame, trigger, clear button, popup and form field of both selects. */
export function SelectShell({
  triggerRef,
  multiple,
  open,
  onOpenChange,
  chosenValues,
  onChoose,
  onClear,
  onErase,
  children,
  options,
  disabled = false,
  error,
  showSearch,
  onSearch,
  showClear = false,
  clearIcon,
  prefix,
  label,
  optionRender,
  popupClassName,
  name,
  className,
  onKeyDown,
  ...triggerProps
}: SelectShellProps) {
  const texts = useKitTexts();
  const listId = useId();
  const labelId = useId();
  const [hovered, setHovered] = useState(false);
  const clearable = showClear && chosenValues.length > 0 && !disabled;
  const startsWithTag = multiple && chosenValues.length > 0 && !hasContent(label) && !hasContent(prefix);

  function handleKey(event: KeyboardEvent<HTMLElement>) {
    onKeyDown?.(event);
    if (event.key === "ArrowDown" || event.key === "ArrowUp") {
      event.preventDefault();
      onOpenChange(true);
    } else if ((event.key === "Backspace" || event.key === "Delete") && chosenValues.length > 0 && onErase) {
      event.preventDefault();
      onErase();
    }
  }

  const popup = (
    <PickerPopup
      role="presentation"
      data-select-popup="true"
      sideOffset={7}
      initialFocus
      positionerProps={{
        "data-select-positioner": "true",
        className: cn(
          multiple ? "w-(--anchor-width)" : "min-w-(--anchor-width) max-w-[max(var(--anchor-width),--spacing(96))]",
          popupClassName,
        ),
      }}
      className="flex max-h-[min(--spacing(60),var(--available-height))] flex-col overflow-hidden"
    >
      <OptionList
        id={listId}
        label={triggerProps["aria-label"]}
        {...{ options, chosenValues, multiple, showSearch, onSearch, optionRender, onChoose }}
      />
    </PickerPopup>
  );

  return (
    <div className={cn("w-full", className)}>
      <Picker
        data-select-trigger-wrapper="true"
        {...{ open, onOpenChange, disabled, error, popup }}
        onMouseEnter={() => setHovered(true)}
        onMouseLeave={() => setHovered(false)}
      >
        <PickerTrigger
          ref={triggerRef}
          render={multiple ? undefined : <button type="button" />}
          nativeButton={!multiple}
          aria-haspopup="listbox"
          aria-controls={open ? listId : undefined}
          aria-labelledby={hasContent(label) && !triggerProps["aria-label"] ? labelId : undefined}
          className={cn("cursor-[inherit] text-left", startsWithTag && "pl-1.5")}
          onKeyDown={handleKey}
          {...triggerProps}
        >
          {hasContent(label) && (
            <span id={labelId} className="shrink-0 text-muted-foreground">
              {label}
            </span>
          )}
          {hasContent(prefix) && <span className="flex shrink-0 items-center text-gray-500">{prefix}</span>}
          {children}
          <PickerCaret hidden={clearable && hovered} />
        </PickerTrigger>
        {clearable && <ClearButton label={texts.clear} icon={clearIcon} hidden={!hovered} onClear={onClear} />}
      </Picker>
      {name !== undefined &&
        chosenValues.map((value) => <input key={value} type="hidden" name={name} value={value} disabled={disabled} />)}
      {name !== undefined && chosenValues.length === 0 && (
        <input type="hidden" data-select-hidden-input="true" name={name} value="" disabled={disabled} />
      )}
    </div>
  );
}
