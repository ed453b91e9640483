import { Dialog as Primitive } from "@base-ui/react/dialog";
import { XIcon } from "@phosphor-icons/react/X";
import { Children, type ComponentProps, createContext, isValidElement, type ReactNode, use } from "react";
import { cn } from "../cn.ts";
import { StatusIcon } from "../feedback/StatusIcon.tsx";
import { STATUS_COLORS, type Status } from "../feedback/status.ts";
import { useKitTexts } from "../KitTextsProvider.tsx";
import type { PropsOf } from "../PropsOf.ts";
import { isRepeatedClick, useOwnClicks } from "../repeatedClicks.ts";
import { topmostPopup } from "./topmostPopup.ts";

export type DialogVariant = "custom" | Status;

export interface DialogRootProps {
  open?: boolean;
  onOpenChange?: (open: boolean) => void;
  closeOnEscape?: boolean;
  disablePointerDismissal?: boolean;
  /** A backdrop and a popup. They are mounted only while the dialog shows. */
  children?: ReactNode;
}

export interface DialogPopupProps extends PropsOf<typeof Primitive.Popup> {
  variant?: DialogVariant;
}

/** A dialog that another one covers sinks to the backdrop's layer, so that the newer backdrop dims it too. */
export const MODAL_SURFACE_LAYER = "z-surface in-data-base-ui-inert:z-backdrop data-base-ui-inert:z-backdrop";

const Variant = createContext<DialogVariant>("custom");
const InsideHeader = createContext(false);

export function DialogRoot({
  open = false,
  onOpenChange,
  closeOnEscape = true,
  disablePointerDismissal = false,
  children,
}: DialogRootProps) {
  return (
    <Primitive.Root
      open={open}
      disablePointerDismissal={disablePointerDismissal}
      onOpenChange={(next, details) => {
        // The second click of a double one was meant for what has opened the dialog.
        const isSecondClick = details.reason === "outside-press" && isRepeatedClick(details.event);
        if (isSecondClick || (details.reason === "escape-key" && !closeOnEscape)) details.cancel();
        else onOpenChange?.(next);
      }}
    >
      <Primitive.Portal>{children}</Primitive.Portal>
    </Primitive.Root>
  );
}

export function DialogBackdrop({ className, ...props }: PropsOf<typeof Primitive.Backdrop>) {
  return (
    <Primitive.Backdrop
      forceRender
      data-slot="dialog-backdrop"
      className={cn(
        "fixed inset-0 z-backdrop bg-backdrop backdrop-blur-backdrop transition-opacity duration-200 starting:opacity-0 data-ending-style:opacity-0 motion-reduce:transition-none",
        className,
      )}
      {...props}
    />
  );
}

/** Takes the focus as it opens, see {@link focusTopmost}, and hands it back to where it was when it closes. */
export function DialogPopup({ variant = "custom", className, children, ...props }: DialogPopupProps) {
  return (
    <div
      className={cn("pointer-events-none fixed inset-0 flex items-center justify-center p-4", MODAL_SURFACE_LAYER)}
      onClickCapture={useOwnClicks()}
    >
      <Primitive.Popup
        aria-modal
        data-slot="dialog-popup"
        initialFocus={focusTopmost}
        className={cn(
          "surface-sheet pointer-events-auto relative max-h-[90vh] w-full overflow-y-auto rounded-lg p-6 text-card-foreground shadow-xl outline-none",
          "transition-opacity duration-200 starting:opacity-0 data-ending-style:pointer-events-none data-ending-style:opacity-0 motion-reduce:transition-none",
          variant === "custom" ? "max-w-120" : "max-w-128",
          className,
        )}
        {...props}
      >
        <Variant value={variant}>
          {variant !== "custom" && !holdsTitle(children) && <StatusIcon status={variant} className="mb-2" />}
          {children}
        </Variant>
      </Primitive.Popup>
    </div>
  );
}

export function DialogHeader({ className, ...props }: ComponentProps<"div">) {
  return (
    <InsideHeader value>
      <div data-slot="dialog-header" className={cn("mb-2 flex flex-col gap-1 pr-10", className)} {...props} />
    </InsideHeader>
  );
}

export function DialogTitle({ className, children, ...props }: PropsOf<typeof Primitive.Title>) {
  const variant = use(Variant);
  const color = variant === "custom" ? "text-foreground" : STATUS_COLORS[variant].text;
  return (
    <Primitive.Title
      className={cn("wrap-anywhere flex gap-2 font-semibold text-base", color, !use(InsideHeader) && "mb-2", className)}
      {...props}
    >
      {variant !== "custom" && <StatusIcon status={variant} className="mt-0.5" />}
      <span className="min-w-0">{children}</span>
    </Primitive.Title>
  );
}

export function DialogContent({ className, ...props }: ComponentProps<"div">) {
  return (
    <div
      data-slot="dialog-content"
      className={cn("wrap-break-word text-muted-foreground text-sm", className)}
      {...props}
    />
  );
}

export function DialogDescription({ className, ...props }: PropsOf<typeof Primitive.Description>) {
  return <Primitive.Description className={cn("text-muted-foreground text-sm", className)} {...props} />;
}

export function DialogFooter({ className, ...props }: ComponentProps<"div">) {
  return (
    <div data-slot="dialog-footer" className={cn("mt-6 flex flex-wrap justify-end gap-2", className)} {...props} />
  );
}

export function DialogClose({ className, ...props }: PropsOf<typeof Primitive.Close>) {
  const texts = useKitTexts();
  return (
    <Primitive.Close
      data-slot="dialog-close"
      aria-label={texts.close}
      className={cn("focus-ring absolute top-6 right-6 rounded-sm text-gray-500 hover:text-foreground", className)}
      {...props}
    >
      <XIcon size={20} />
    </Primitive.Close>
  );
}

const CONTROLS = "input, textarea, select, button, a[href], [contenteditable=true], [tabindex='0']";
const NOT_FIRST = "[data-slot=dialog-close], [aria-hidden=true], :disabled";

/**
 * Whoever opens a form writes on at once. A question about a loss offers the way back first. Otherwise the popup itself
 * has the focus, so that a second Enter in haste answers nothing. The primitive would place the focus a frame later, and
 * a key that comes before would still go to the page below.
 */
function focusTopmost(): false {
  const popup = topmostPopup();
  if (!popup || popup.contains(document.activeElement)) return false;
  const first = [...popup.querySelectorAll<HTMLElement>(CONTROLS)].find((control) => !control.matches(NOT_FIRST));
  const wayBack = popup.querySelector<HTMLElement>(
    "[data-slot=dialog-footer]:has([data-destructive]) > button:enabled",
  );
  const start = first?.matches(":read-write") ? first : wayBack;
  (start ?? popup).focus({ preventScroll: true });
  // What was half typed when the form was last on screen goes on at its end, as it does in an input.
  if (start instanceof HTMLTextAreaElement) start.setSelectionRange(start.value.length, start.value.length);
  return false;
}

/** Looks through the children of components, but not into plain elements. */
function holdsTitle(children: ReactNode): boolean {
  return Children.toArray(children).some(
    (child) =>
      isValidElement<{ children?: ReactNode }>(child) &&
      (child.type === DialogTitle || (typeof child.type !== "string" && holdsTitle(child.props.children))),
  );
}
