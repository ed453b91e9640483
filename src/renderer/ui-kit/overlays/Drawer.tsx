/*
 * Draws a panel of full window height that slides in from the left or right edge, with a header
 * above a body that scrolls. Root and backdrop come from the dialog parts, while the popup is
 * built here on the Base UI primitive. The owner holds `open`; Escape, a click outside and the
 * close button ask for the change through `onOpenChange`.
 */
import { Dialog as Primitive } from "@base-ui/react/dialog";
import { ArrowsOutSimpleIcon } from "@phosphor-icons/react/ArrowsOutSimple";
import { XIcon } from "@phosphor-icons/react/X";
import type { ReactNode } from "react";
import { cn } from "../cn.ts";
import { Button } from "../controls/Button.tsx";
import { useKitTexts } from "../KitTextsProvider.tsx";
import type { PropsOf } from "../PropsOf.ts";
import { DialogBackdrop, DialogRoot, MODAL_SURFACE_LAYER } from "./dialogParts.tsx";

export interface DrawerProps extends PropsOf<typeof Primitive.Popup, "title"> {
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  position?: "right" | "left";
  title?: ReactNode;
  /**
   * Concerns only the button in the header; the overlay and Escape have switches of their own.
   */
  closeable?: boolean;
  closeOnOverlayClick?: boolean;
  closeOnEscape?: boolean;
  /**
   * Only shows the button. The drawer does not change its own size, so that is up to `onMaximize`.
   */
  showMaximize?: boolean;
  onMaximize?: () => void;
  /**
   * Goes to the scrolling body, while `className` goes to the panel itself.
   */
  contentClassName?: string;
}

/** A modal panel at the window's edge. It holds the page still through the counted lock that dialogs use too. */
export function Drawer({
  open,
  onOpenChange,
  position = "right",
  title,
  closeable = true,
  closeOnOverlayClick = true,
  closeOnEscape = true,
  showMaximize = false,
  onMaximize,
  className,
  contentClassName,
  children,
  ...props
}: DrawerProps) {
  const texts = useKitTexts();
  // Shared by both header buttons, so they look alike. Without `as const` the variant and size
  // would widen to plain strings, which props limited to certain names refuse.
  const headerButton = { variant: "ghost", size: "icon", className: "text-gray-600" } as const;
  // The slide comes from shifting the panel by its own full width while it starts and ends, toward
  // the edge it belongs to. In the body, `min-h-0` lets it become shorter than its content;
  // without that it would grow past the window and not scroll.
  return (
    <DialogRoot
      open={open}
      onOpenChange={onOpenChange}
      closeOnEscape={closeOnEscape}
      disablePointerDismissal={!closeOnOverlayClick}
    >
      <DialogBackdrop data-slot="drawer-backdrop" />
      <Primitive.Popup
        aria-modal
        data-slot="drawer-popup"
        className={cn(
          "surface-sheet fixed inset-y-0 flex min-w-150 max-w-[min(--spacing(222.5),100vw)] flex-col shadow-xl outline-none transition-transform duration-200 ease-out motion-reduce:transition-none",
          position === "right"
            ? "right-0 data-ending-style:translate-x-full data-starting-style:translate-x-full"
            : "left-0 data-ending-style:-translate-x-full data-starting-style:-translate-x-full",
          MODAL_SURFACE_LAYER,
          className,
        )}
        {...props}
      >
        <div data-slot="drawer-header" className="flex items-center gap-2 border-border border-b px-6 py-4">
          <Primitive.Title className="min-h-6 min-w-0 flex-1 truncate font-semibold text-base">{title}</Primitive.Title>
          {showMaximize && (
            <Button aria-label={texts.maximize} onClick={() => onMaximize?.()} {...headerButton}>
              <ArrowsOutSimpleIcon size={18} />
            </Button>
          )}
          {closeable && (
            <Primitive.Close aria-label={texts.close} render={<Button {...headerButton} />}>
              <XIcon size={18} />
            </Primitive.Close>
          )}
        </div>
        <div data-slot="drawer-content" className={cn("min-h-0 flex-1 overflow-y-auto p-6", contentClassName)}>
          {children}
        </div>
      </Primitive.Popup>
    </DialogRoot>
  );
}
