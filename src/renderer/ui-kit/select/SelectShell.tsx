/*
 * Builds the frame, trigger, popup and form fields that the single and the multiple select share,
 * on one of two primitives that take the same props. The choice and the open state belong to the
 * caller: they come in as chosenValues and open, and changes go back through onChoose and
 * onOpenChange. Only the hover, which swaps the caret for the clear button, is kept here.
 */
import { Combobox } from "@base-ui/react/combobox";
import { Select } from "@base-ui/react/select";
import {
  type HTMLAttributes,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
  useId,
  useImperativeHandle,
  useRef,
  useState,
} from "react";
import { cn } from "../cn.ts";
import { hasContent } from "../hasContent.ts";
import { useKitTexts } from "../KitTextsProvider.tsx";
import { ClearButton } from "../picker/ClearButton.tsx";
import { PickerCaret } from "../picker/PickerCaret.tsx";
import {
  isBesideTrigger,
  PICKER_PLACEMENT,
  PICKER_POPUP,
  PICKER_POSITIONER,
  PICKER_TRIGGER,
  pickerFrame,
} from "../picker/pickerParts.ts";
import { useFocusRescue } from "../picker/useFocusRescue.ts";
import { useOuterLabel } from "../picker/useOuterLabel.ts";
import { OnComboboxPrimitive } from "./OnComboboxPrimitive.tsx";
import { OnSelectPrimitive } from "./OnSelectPrimitive.tsx";
import type { OptionRenderer, SelectOption } from "./SelectOption.ts";

/** What both selects take. Further attributes go to the trigger. */
export interface CommonSelectProps
  extends Omit<HTMLAttributes<HTMLElement>, "defaultValue" | "onChange" | "prefix" | "children"> {
  options: readonly SelectOption[];
  placeholder?: ReactNode;
  disabled?: boolean;
  error?: boolean;
  /**
   * Also moves a single select to the combobox primitive; a multiple one stands on that in any
   * case.
   */
  showSearch?: boolean;
  onSearch?: (text: string) => void;
  showClear?: boolean;
  clearIcon?: ReactNode;
  prefix?: ReactNode;
  /** Shown inside the frame, before prefix and value. */
  label?: ReactNode;
  optionRender?: OptionRenderer;
  /**
   * Lands on the positioner around the popup, not on the popup itself.
   */
  popupClassName?: string;
  /**
   * Without a name no form fields are drawn.
   */
  name?: string;
}

interface SelectShellProps extends Omit<CommonSelectProps, "placeholder"> {
  triggerRef?: Ref<HTMLElement>;
  multiple: boolean;
  /**
   * What the caller wants. While the select is disabled the popup stays closed even if this is
   * true.
   */
  open: boolean;
  onOpenChange: (open: boolean) => void;
  chosenValues: string[];
  /**
   * Gets the whole new selection, not the value just picked; an empty array clears it.
   */
  onChoose: (values: string[]) => void;
  /** Backspace or Delete on the trigger, while something is chosen. */
  onErase?: () => void;
  /** What the trigger shows of the choice. */
  children: ReactNode;
}

/**
 * With finalFocus off the primitive doesn't move the focus when the popup closes, which leaves
 * that to useFocusRescue in the shell.
 */
const POPUP = {
  "data-select-popup": "true",
  finalFocus: false,
  className: cn(PICKER_POPUP, "flex max-h-[min(--spacing(60),var(--available-height))] flex-col overflow-hidden"),
};
/**
 * An empty list gives up its padding, so it takes no room beside the note that there are no
 * options.
 */
const LIST = "scroll-py-1 overflow-y-auto overscroll-contain p-1 outline-none empty:p-0";

/** Frame, trigger, clear button, popup and form field of both selects. */
export function SelectShell({
  triggerRef,
  multiple,
  open,
  onOpenChange,
  chosenValues,
  onChoose,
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
  const frame = useRef<HTMLDivElement>(null);
  const popup = useRef<HTMLDivElement>(null);
  // Typed as a button, but in a multiple select it holds a div.
  const trigger = useRef<HTMLButtonElement>(null);
  useImperativeHandle<HTMLElement | null, HTMLElement | null>(triggerRef, () => trigger.current);
  const outerLabelId = useOuterLabel(trigger);
  const [hovered, setHovered] = useState(false);
  const shown = open && !disabled;
  useFocusRescue(shown, popup, trigger);
  const clearable = showClear && chosenValues.length > 0 && !disabled;
  // The smaller left padding suits a tag only where the tag comes first in the frame; a label or
  // prefix would stand before it.
  const startsWithTag = multiple && chosenValues.length > 0 && !hasContent(label) && !hasContent(prefix);
  const { "aria-label": ownName, "aria-labelledby": ownLabelId } = triggerProps;
  // aria-labelledby wins over aria-label when a name is computed, so a label that was merely found
  // must not be set beside the caller's own aria-label. Otherwise a label around the select goes
  // before the one inside its frame.
  const labelledBy = ownName ? undefined : (outerLabelId ?? (hasContent(label) ? labelId : undefined));
  const naming = { "aria-label": ownName, "aria-labelledby": ownLabelId ?? labelledBy };
  // The select primitive has no place for a search box.
  const [Primitive, Trigger] =
    multiple || showSearch ? [OnComboboxPrimitive, Combobox.Trigger] : [OnSelectPrimitive, Select.Trigger];

  // The caller's onKeyDown is taken out of triggerProps and called here, because the spread on the
  // trigger would replace this handler.
  function handleKey(event: KeyboardEvent<HTMLElement>) {
    onKeyDown?.(event);
    if ((event.key === "Backspace" || event.key === "Delete") && chosenValues.length > 0 && onErase) {
      event.preventDefault();
      onErase();
    }
  }

  // Anchored to the frame and not to the trigger, so the width is that of the whole field. A
  // multiple select's popup has just that width; a single one's may grow beyond it for long
  // labels, up to a limit.
  const positioner = {
    ...PICKER_PLACEMENT,
    anchor: frame,
    sideOffset: 7,
    "data-select-positioner": "true",
    className: cn(
      PICKER_POSITIONER,
      multiple ? "w-(--anchor-width)" : "min-w-(--anchor-width) max-w-[max(var(--anchor-width),--spacing(96))]",
      popupClassName,
    ),
  };

  // A change of the open state that isBesideTrigger ascribes to the frame is cancelled and the
  // caller never hears of it, so the clear button leaves the popup as it was. The multiple trigger
  // is a div, since a button may not contain the buttons of tags. Each chosen value gets a hidden
  // input of the same name; with none chosen, one empty input keeps the name in the form data.
  // Disabled inputs aren't submitted.
  return (
    <div className={cn("w-full", className)}>
      <Primitive
        {...{ options, optionRender, chosenValues, onChoose, multiple, showSearch, onSearch, disabled, positioner }}
        open={shown}
        onOpenChange={(next, details) =>
          isBesideTrigger(frame.current, details) ? details.cancel() : onOpenChange(next)
        }
        popup={{ ...POPUP, ref: popup }}
        list={{ ...naming, id: listId, className: LIST }}
      >
        {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard clears with Backspace */}
        <div
          ref={frame}
          data-slot="input-frame"
          data-select-trigger-wrapper="true"
          className={pickerFrame({ disabled, error, open: shown })}
          onMouseEnter={() => setHovered(true)}
          onMouseLeave={() => setHovered(false)}
        >
          <Trigger
            ref={trigger}
            render={multiple ? <div /> : undefined}
            nativeButton={!multiple}
            tabIndex={disabled ? -1 : 0}
            aria-haspopup="listbox"
            aria-controls={shown ? listId : undefined}
            aria-invalid={error || undefined}
            className={cn(PICKER_TRIGGER, "cursor-[inherit] text-left", startsWithTag && "pl-1.5")}
            onKeyDown={handleKey}
            {...triggerProps}
            {...naming}
          >
            {hasContent(label) && (
              <span id={labelId} className="shrink-0 text-muted-foreground">
                {label}
              </span>
            )}
            {hasContent(prefix) && <span className="flex shrink-0 items-center text-gray-500">{prefix}</span>}
            {children}
            <PickerCaret hidden={clearable && hovered} />
          </Trigger>
          {clearable && (
            <ClearButton label={texts.clear} icon={clearIcon} hidden={!hovered} onClear={() => onChoose([])} />
          )}
        </div>
      </Primitive>
      {name !== undefined &&
        chosenValues.map((value) => <input key={value} type="hidden" name={name} value={value} disabled={disabled} />)}
      {name !== undefined && chosenValues.length === 0 && (
        <input type="hidden" data-select-hidden-input="true" name={name} value="" disabled={disabled} />
      )}
    </div>
  );
}
