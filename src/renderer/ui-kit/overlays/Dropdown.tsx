import { Menu } from "@base-ui/react/menu";
import {
  Children,
  createContext,
  type KeyboardEvent,
  type ReactElement,
  type ReactNode,
  use,
  useEffect,
  useRef,
} from "react";
import { cn } from "../cn.ts";
import { Button } from "../controls/Button.tsx";
import { byKeyboard, useWayBack } from "../cursorInText.ts";
import type { PropsOf } from "../PropsOf.ts";
import { useControllableState } from "../useControllableState.ts";
import { useLatest } from "../useLatest.ts";
import { type Placement, splitPlacement } from "./placement.ts";
import { POPUP_CARD } from "./popupCard.ts";

interface RootProps {
  open?: boolean;
  /** There are no details when hovering asked for the change. */
  onOpenChange?: (open: boolean, details?: Menu.Root.ChangeEventDetails) => void;
  modal?: boolean;
  trigger?: "click" | "hover";
  children?: ReactNode;
}

interface PopupProps {
  /** A menu may hold only items: with fields or buttons in it, the popup is a "dialog". */
  role?: "menu" | "dialog";
  placement?: Placement;
  anchor?: Menu.Positioner.Props["anchor"];
  sideOffset?: number;
  zIndex?: number;
  className?: string;
  children?: ReactNode;
}

export interface DropdownProps extends Omit<RootProps, "onOpenChange">, Omit<PopupProps, "children"> {
  /** The trigger: exactly one element, which takes a ref and passes attributes on. */
  children: ReactElement;
  content?: ReactNode;
  onOpenChange?: (open: boolean) => void;
  disabled?: boolean;
  /** Without effect: the popup always keeps inside the window. */
  autoAdjustOverflow?: boolean;
  /** Classes of the popup; `className` goes to the wrapper around the trigger. */
  dropdownClassName?: string;
}

/** Long enough for the pointer to cross the gap between trigger and popup. */
const HOVER_CLOSE_DELAY_MS = 80;

const HOVER_FOCUS = { initialFocus: byKeyboard, finalFocus: byKeyboard };

const HoverHandlers = createContext<{ onMouseEnter(): void; onMouseLeave(): void } | undefined>(undefined);

/** A trigger with free content in a popup. For a real menu with submenus, see `DropdownMenu`. */
export function Dropdown({
  children,
  content,
  open,
  onOpenChange,
  modal,
  trigger,
  disabled = false,
  className,
  dropdownClassName,
  role,
  placement,
  anchor,
  sideOffset,
  zIndex,
}: DropdownProps) {
  const child = Children.only(children);
  return (
    <div aria-disabled={disabled || undefined} className={cn("inline-block", className)}>
      {disabled ? (
        child
      ) : (
        <Root open={open} onOpenChange={(next) => onOpenChange?.(next)} modal={modal} trigger={trigger}>
          <Trigger render={child} />
          <Popup {...{ role, placement, anchor, sideOffset, zIndex }} className={dropdownClassName}>
            {content}
          </Popup>
        </Root>
      )}
    </div>
  );
}

Dropdown.Root = Root;
Dropdown.Trigger = Trigger;
Dropdown.Popup = Popup;
Dropdown.Item = Item;

function Root({ open, onOpenChange, trigger = "click", modal = trigger === "click", children }: RootProps) {
  const [isOpen, setOpen] = useControllableState(open, false);
  const closeTimer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(closeTimer.current), []);

  function request(next: boolean, details?: Menu.Root.ChangeEventDetails) {
    setOpen(next);
    onOpenChange?.(next, details);
  }
  const latestRequest = useLatest(request);

  const hoverHandlers = {
    onMouseEnter() {
      clearTimeout(closeTimer.current);
      request(true);
    },
    onMouseLeave() {
      clearTimeout(closeTimer.current);
      closeTimer.current = setTimeout(() => latestRequest.current(false), HOVER_CLOSE_DELAY_MS);
    },
  };

  return (
    <HoverHandlers value={trigger === "hover" ? hoverHandlers : undefined}>
      <Menu.Root open={isOpen} onOpenChange={request} modal={modal}>
        {children}
      </Menu.Root>
    </HoverHandlers>
  );
}

function Trigger({ render, children, ...props }: PropsOf<typeof Menu.Trigger, "render"> & { render?: ReactElement }) {
  const element = render ?? <Button variant="outline">{children}</Button>;
  // A component is taken to draw a button; any other plain element needs a button's role and keys added.
  const nativeButton = typeof element.type !== "string" || element.type === "button";
  return <Menu.Trigger render={element} nativeButton={nativeButton} {...use(HoverHandlers)} {...props} />;
}

function Popup(props: PopupProps) {
  const { role, placement = "bottom", anchor, sideOffset = 4, zIndex, className, children } = props;
  const hoverHandlers = use(HoverHandlers);
  const { popup, ref, finalFocus, onKeyDownCapture } = useWayBack();
  // The primitive would go to the first button within an item, and so mark an item that nobody has pointed at.
  // An arrow key that opens a submenu is told as no interaction.
  const initialFocus = (interaction: string) => !interaction || byKeyboard(interaction) || popup.current;
  return (
    <Menu.Portal>
      <Menu.Positioner
        {...splitPlacement(placement)}
        anchor={anchor}
        sideOffset={sideOffset}
        className="z-popover"
        style={{ zIndex }}
      >
        <Menu.Popup
          {...{ ref, finalFocus, onKeyDownCapture }}
          className={cn(POPUP_CARD, "max-h-(--available-height) min-w-32 overflow-y-auto p-1", className)}
          onKeyDown={(event) => editsText(event) && event.preventBaseUIHandler()}
          {...(role === "dialog" ? { role, "aria-orientation": undefined } : { initialFocus })}
          {...(hoverHandlers && { ...hoverHandlers, ...HOVER_FOCUS })}
        >
          {children}
        </Menu.Popup>
      </Menu.Positioner>
    </Menu.Portal>
  );
}

/** The menu would take every letter to find an item by it, and Home and End to move among them. */
function editsText({ target, key }: KeyboardEvent): boolean {
  const isField = target instanceof HTMLElement && (target.matches("input, textarea") || target.isContentEditable);
  return isField && !["Escape", "Tab", "ArrowDown", "ArrowUp"].includes(key);
}

function Item({ className, ...props }: PropsOf<typeof Menu.Item>) {
  return (
    <Menu.Item
      className={cn(
        "flex min-h-8 select-none items-center gap-2 rounded-md px-2 text-sm outline-none data-disabled:cursor-not-allowed data-highlighted:bg-accent data-highlighted:text-accent-foreground data-disabled:opacity-50",
        className,
      )}
      {...props}
    />
  );
}
