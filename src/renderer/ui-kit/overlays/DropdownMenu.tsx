/*
 * Dresses Base UI's menu parts in the kit's look and keeps their behaviour. The root and submenu
 * root go through unchanged, while the content wraps portal, positioner and popup in one
 * component, so callers pass placement and popup props together. Wrappers spread the caller's
 * props last, so those win over the presets; the submenu content relies on this to adjust the
 * ordinary content it is built from.
 */
import { Menu } from "@base-ui/react/menu";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { cn } from "../cn.ts";
import { useWayBack } from "../cursorInText.ts";
import type { PropsOf } from "../PropsOf.ts";
import { POPUP_CARD } from "./popupCard.ts";

export type DropdownMenuContentProps = PropsOf<typeof Menu.Popup> &
  Pick<Menu.Positioner.Props, "side" | "sideOffset" | "align" | "alignOffset" | "anchor">;

export interface DropdownMenuItemProps extends PropsOf<typeof Menu.Item> {
  /** Lines the text up with neighbours that have an icon. */
  inset?: boolean;
  variant?: "default" | "destructive";
}

/**
 * Shared by items and submenu triggers. The size rule touches only icons whose width is still 1em
 * and that have no size class, so an icon with an explicit size keeps it.
 */
const ITEM = [
  "flex min-h-7 select-none items-center gap-2 rounded-md px-2 text-xs outline-none data-highlighted:bg-foreground/10",
  "data-disabled:pointer-events-none data-disabled:opacity-50",
  "[&_svg:not([class*=size-])[width='1em']]:size-3.5 [&_svg:not([class*=text-])]:text-gray-600 [&_svg]:shrink-0",
];
/**
 * Equals an item's left padding, a default icon and the gap: 2 + 3.5 + 2 = 7.5 spacing units.
 */
const INSET = "pl-7.5";

export const DropdownMenu = Menu.Root;
export const DropdownMenuSub = Menu.SubmenuRoot;

export function DropdownMenuTrigger(props: PropsOf<typeof Menu.Trigger>) {
  return <Menu.Trigger data-slot="dropdown-menu-trigger" {...props} />;
}

export function DropdownMenuContent({
  side = "bottom",
  sideOffset = 4,
  align = "start",
  alignOffset = 0,
  anchor,
  className,
  ...props
}: DropdownMenuContentProps) {
  // Spread before the caller's props, so a ref, finalFocus or onKeyDownCapture passed in replaces
  // the hook's one instead of running beside it.
  const { ref, finalFocus, onKeyDownCapture } = useWayBack();
  return (
    <Menu.Portal>
      <Menu.Positioner {...{ side, sideOffset, align, alignOffset, anchor }} className="isolate z-popover outline-none">
        <Menu.Popup
          data-slot="dropdown-menu-content"
          {...{ ref, finalFocus, onKeyDownCapture }}
          className={cn(
            POPUP_CARD,
            "max-h-(--available-height) w-(--anchor-width) min-w-32 overflow-y-auto overflow-x-hidden bg-popover/95 p-1 backdrop-blur-xl",
            className,
          )}
          {...props}
        />
      </Menu.Positioner>
    </Menu.Portal>
  );
}

export function DropdownMenuItem({ inset, variant = "default", className, ...props }: DropdownMenuItemProps) {
  return (
    <Menu.Item
      data-slot="dropdown-menu-item"
      data-variant={variant}
      className={cn(
        ITEM,
        inset && INSET,
        // Inside the kit's own menu card every item's text has the same colour, and only the icon warns.
        variant === "destructive" &&
          "[&_svg]:text-destructive! not-in-data-[slot^=dropdown-menu]:text-destructive not-in-data-[slot^=dropdown-menu]:data-highlighted:bg-destructive/10",
        className,
      )}
      {...props}
    />
  );
}

/**
 * Children are taken out of the props so that the caret can follow them. The row stays tinted
 * while its submenu is open, even when the highlight has moved into that submenu.
 */
export function DropdownMenuSubTrigger({
  inset,
  className,
  children,
  ...props
}: PropsOf<typeof Menu.SubmenuTrigger> & { inset?: boolean }) {
  return (
    <Menu.SubmenuTrigger
      data-slot="dropdown-menu-sub-trigger"
      className={cn(ITEM, "data-popup-open:bg-foreground/10", inset && INSET, className)}
      {...props}
    >
      {children}
      <CaretRightIcon size={12} weight="bold" className="ml-auto" />
    </Menu.SubmenuTrigger>
  );
}

/**
 * The explicit undefined for finalFocus still overrides the hook's value, which leaves the focus
 * on closing to Base UI. The slot name must keep its dropdown-menu prefix, because destructive
 * items look for it on their ancestors.
 */
export function DropdownMenuSubContent({ className, ...props }: DropdownMenuContentProps) {
  return (
    <DropdownMenuContent
      data-slot="dropdown-menu-sub-content"
      side="right"
      sideOffset={0}
      alignOffset={-3}
      finalFocus={undefined}
      className={cn("w-auto", className)}
      {...props}
    />
  );
}

/**
 * The negative margin cancels the card's p-1, so the line runs from edge to edge.
 */
export function DropdownMenuSeparator({ className, ...props }: PropsOf<typeof Menu.Separator>) {
  return (
    <Menu.Separator
      data-slot="dropdown-menu-separator"
      className={cn("-mx-1 my-1 h-px bg-foreground/5", className)}
      {...props}
    />
  );
}
