import { Popover } from "@base-ui/react/popover";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import {
  type ComponentProps,
  createContext,
  type KeyboardEventHandler,
  type ReactNode,
  type Ref,
  type RefObject,
  use,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
} from "react";
import { cn } from "../cn.ts";
import { inputFrame } from "../controls/inputFrame.ts";
import { POPUP_CARD, type Side } from "../overlays/popupCard.ts";
import type { PropsOf } from "../PropsOf.ts";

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
  /** Runs first; a key whose default it prevents no longer toggles the popup. */
  onKeyDown?: KeyboardEventHandler<HTMLElement>;
}

export interface PickerPopupProps extends PropsOf<typeof Popover.Popup, "ref"> {
  side?: Side;
  sideOffset?: number;
  positionerProps?: PropsOf<typeof Popover.Positioner> & { [mark: `data-${string}`]: string };
}

interface PickerState extends Pick<PickerProps, "open" | "onOpenChange" | "disabled" | "error"> {
  frame: RefObject<HTMLDivElement | null>;
  trigger: RefObject<HTMLButtonElement | null>;
  popup: RefObject<HTMLDivElement | null>;
}

const PickerContext = createContext<PickerState | undefined>(undefined);

/** What selects, date pickers, cascader and tree select share: an input frame with a popup anchored to it. */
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
  const shown = open && !disabled;

  // A focus that lies elsewhere is left alone; one that would vanish with the popup goes back to the trigger.
  useLayoutEffect(() => {
    if (!shown && popup.current?.contains(document.activeElement)) trigger.current?.focus();
  }, [shown]);

  function handleOpenChange(next: boolean, details: Popover.Root.ChangeEventDetails) {
    if (details.reason === "trigger-press") return onOpenChange(next, "trigger");
    const target = details.event instanceof FocusEvent ? details.event.relatedTarget : details.event.target;
    const besideTrigger =
      details.reason !== "escape-key" &&
      target instanceof Element &&
      target.closest("button") &&
      frame.current?.contains(target);
    if (besideTrigger) details.cancel();
    else onOpenChange(next, "dismiss");
  }

  return (
    <PickerContext value={{ open: shown, onOpenChange, disabled, error, frame, trigger, popup }}>
      <Popover.Root open={shown} onOpenChange={handleOpenChange}>
        <div
          ref={frame}
          data-slot="input-frame"
          className={cn(inputFrame({ disabled, error, open: shown }), "relative flex min-h-9 w-full", className)}
          {...frameProps}
        />
        {popupElement}
      </Popover.Root>
    </PickerContext>
  );
}

export function PickerTrigger({ ref, render = <div />, className, onKeyDown, ...props }: PickerTriggerProps) {
  const { open, onOpenChange, disabled, error, trigger } = usePicker();
  useImperativeHandle<HTMLElement | null, HTMLElement | null>(ref, () => trigger.current, [trigger]);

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
      className={cn("flex min-w-0 flex-1 select-none items-center gap-2 px-3 outline-none", className)}
      onKeyDown={(event) => {
        if (event.target !== event.currentTarget) return;
        onKeyDown?.(event);
        if (event.key !== "Enter" && event.key !== " ") return;
        // The primitive would turn these keys into clicks, and the owner could no longer tell them apart.
        event.preventBaseUIHandler();
        if (!event.defaultPrevented) onOpenChange(!open, "key");
        event.preventDefault();
      }}
      onKeyUp={(event) => event.preventBaseUIHandler()}
      {...props}
    />
  );
}

/** Opens at the frame's start edge and flips to the opposite side when there is no room, never to the other axis. */
export function PickerPopup({
  side = "bottom",
  sideOffset = 4,
  positionerProps,
  className,
  ...props
}: PickerPopupProps) {
  const { frame, popup } = usePicker();
  return (
    <Popover.Portal>
      <Popover.Positioner
        anchor={frame}
        side={side}
        sideOffset={sideOffset}
        align="start"
        positionMethod="fixed"
        collisionAvoidance={{ side: "flip", align: "shift", fallbackAxisSide: "none" }}
        {...positionerProps}
        className={cn("z-popover data-anchor-hidden:invisible", positionerProps?.className)}
      >
        <Popover.Popup
          ref={popup}
          initialFocus={false}
          finalFocus={false}
          className={cn(POPUP_CARD, "text-sm data-closed:hidden", className)}
          {...props}
        />
      </Popover.Positioner>
    </Popover.Portal>
  );
}

export function PickerCaret({ hidden = false }: { hidden?: boolean }) {
  const { open } = usePicker();
  return (
    <span
      className={cn(
        "grid size-4 shrink-0 place-items-center text-gray-500 transition duration-100 motion-reduce:transition-none",
        open && "rotate-180",
        hidden && "scale-50 opacity-0",
      )}
    >
      <CaretDownIcon aria-hidden size={12} weight="bold" />
    </span>
  );
}

function usePicker(): PickerState {
  const state = use(PickerContext);
  if (!state) throw new Error("The parts of a picker must be used within Picker");
  return state;
}
