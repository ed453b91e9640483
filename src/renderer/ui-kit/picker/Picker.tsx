/*
 * Joins an input frame, a combobox trigger and a popup anchored to the frame, while the owner
 * holds the open state. Picker shares that state and three element refs through a context, where
 * PickerTrigger and PickerPopup find them. Clicks and dismissals come in through the primitive's
 * change handler, Enter and Space through the trigger's key handler, and both end in onOpenChange
 * with their cause. Nothing here opens or closes by itself, so the owner has to answer that call
 * with a new `open`.
 */
import { Popover } from "@base-ui/react/popover";
import {
  type ComponentProps,
  createContext,
  type KeyboardEventHandler,
  type ReactNode,
  type Ref,
  type RefObject,
  use,
  useImperativeHandle,
  useRef,
} from "react";
import { cn } from "../cn.ts";
import type { Side } from "../overlays/popupCard.ts";
import type { PropsOf } from "../PropsOf.ts";
import {
  isBesideTrigger,
  PICKER_PLACEMENT,
  PICKER_POPUP,
  PICKER_POSITIONER,
  PICKER_TRIGGER,
  pickerFrame,
} from "./pickerParts.ts";
import { useFocusRescue } from "./useFocusRescue.ts";
import { useOuterLabel } from "./useOuterLabel.ts";

/** "trigger" is a click on the trigger, "key" Enter or Space on it; "dismiss" is Escape, or a press or focus elsewhere. */
export type PickerChangeCause = "trigger" | "key" | "dismiss";

export interface PickerProps extends ComponentProps<"div"> {
  open: boolean;
  onOpenChange: (open: boolean, cause: PickerChangeCause) => void;
  disabled?: boolean;
  error?: boolean;
  /** A `PickerPopup`. The children fill the frame: a `PickerTrigger` and what stands beside it. */
  popup: ReactNode;
}

export interface PickerTriggerProps extends PropsOf<typeof Popover.Trigger, "ref" | "onKeyDown"> {
  ref?: Ref<HTMLElement>;
  /** Its name while nothing else names it. */
  spareName?: string;
  /** Runs first; a key whose default it prevents no longer toggles the popup. */
  onKeyDown?: KeyboardEventHandler<HTMLElement>;
}

export interface PickerPopupProps extends PropsOf<typeof Popover.Popup, "ref"> {
  side?: Side;
  sideOffset?: number;
}

interface PickerState extends Pick<PickerProps, "open" | "onOpenChange" | "disabled" | "error"> {
  frame: RefObject<HTMLDivElement | null>;
  trigger: RefObject<HTMLButtonElement | null>;
  popup: RefObject<HTMLDivElement | null>;
}

const PickerContext = createContext<PickerState | undefined>(undefined);

/** What date pickers, cascader and tree select share: an input frame with a popup anchored to it. */
export function Picker({
  ref,
  open,
  onOpenChange,
  disabled = false,
  error = false,
  popup: popupElement,
  className,
  ...frameProps
}: PickerProps) {
  const frame = useRef<HTMLDivElement>(null);
  const trigger = useRef<HTMLButtonElement>(null);
  const popup = useRef<HTMLDivElement>(null);
  useImperativeHandle<HTMLDivElement | null, HTMLDivElement | null>(ref, () => frame.current, []);
  // A disabled picker counts as closed whatever the owner passes. The primitive, the frame, the
  // context and the focus rescue all go by this value, so disabling an open picker also rescues
  // the focus from its popup.
  const shown = open && !disabled;
  useFocusRescue(shown, popup, trigger);

  // isBesideTrigger only concerns outside presses and a focus that moves out, so Escape gets
  // through to the owner as "dismiss". A cancelled change is not reported at all.
  function handleOpenChange(next: boolean, details: Popover.Root.ChangeEventDetails) {
    if (details.reason === "trigger-press") return onOpenChange(next, "trigger");
    if (isBesideTrigger(frame.current, details)) details.cancel();
    else onOpenChange(next, "dismiss");
  }

  return (
    <PickerContext value={{ open: shown, onOpenChange, disabled, error, frame, trigger, popup }}>
      <Popover.Root open={shown} onOpenChange={handleOpenChange}>
        <div
          ref={frame}
          data-slot="input-frame"
          className={cn(pickerFrame({ disabled, error, open: shown }), className)}
          {...frameProps}
        />
        {popupElement}
      </Popover.Root>
    </PickerContext>
  );
}

export function PickerTrigger({
  ref,
  render = <div />,
  spareName,
  className,
  onKeyDown,
  ...props
}: PickerTriggerProps) {
  const { open, onOpenChange, disabled, error, trigger } = usePicker();
  // The caller's ref is filled from the shared one, which has to hold the element as well: the
  // focus rescue and the label lookup both read it.
  useImperativeHandle<HTMLElement | null, HTMLElement | null>(ref, () => trigger.current, [trigger]);
  const outerLabelId = useOuterLabel(trigger);

  return (
    <Popover.Trigger
      ref={trigger}
      render={render}
      nativeButton={false}
      role="combobox"
      disabled={disabled}
      tabIndex={disabled ? -1 : 0}
      aria-expanded={open}
      aria-invalid={error || undefined}
      className={cn(PICKER_TRIGGER, className)}
      onKeyDown={(event) => {
        // Keys pressed on something inside the trigger, such as the cross of a tag, bubble up to
        // here. They belong to that button and must not toggle the popup.
        if (event.target !== event.currentTarget) return;
        onKeyDown?.(event);
        if (event.key !== "Enter" && event.key !== " ") return;
        // The primitive would turn these keys into clicks, and the owner could no longer tell them apart.
        event.preventBaseUIHandler();
        // Has to be asked before the next line, which prevents the default itself and would make
        // the caller's veto impossible to tell. That line runs in either case, since Space would
        // otherwise scroll the page.
        if (!event.defaultPrevented) onOpenChange(!open, "key");
        event.preventDefault();
      }}
      onKeyUp={(event) => event.preventBaseUIHandler()}
      {...props}
      aria-label={props["aria-label"] ?? (outerLabelId ? undefined : spareName)}
      aria-labelledby={props["aria-labelledby"] ?? (props["aria-label"] ? undefined : outerLabelId)}
    />
  );
}

/**
 * Lines up with the whole frame, not with the trigger alone. Unless the caller's props say
 * otherwise, the primitive moves no focus on opening or closing; useFocusRescue in Picker brings
 * it back, and needs the `popup` ref set here to see whether it lies inside.
 */
export function PickerPopup({ side = "bottom", sideOffset = 4, className, ...props }: PickerPopupProps) {
  const { frame, popup } = usePicker();
  return (
    <Popover.Portal>
      <Popover.Positioner
        anchor={frame}
        side={side}
        sideOffset={sideOffset}
        {...PICKER_PLACEMENT}
        className={PICKER_POSITIONER}
      >
        <Popover.Popup
          ref={popup}
          initialFocus={false}
          finalFocus={false}
          className={cn(PICKER_POPUP, className)}
          {...props}
        />
      </Popover.Positioner>
    </Popover.Portal>
  );
}

function usePicker(): PickerState {
  const state = use(PickerContext);
  if (!state) throw new Error("The parts of a picker must be used within Picker");
  return state;
}
