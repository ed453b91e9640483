/*
 * Puts the dialog parts together into one component, and opens dialogs from a plain function call.
 * `Dialog` leaves the open state to its owner. For a call, `openConfirm` mounts
 * `SelfClosingDialog`, which holds that state itself, closes on an answer or a dismissal, waits
 * for the fade and then reports back to be unmounted. So `onConfirm` or `onCancel` runs at the
 * press, and `onClose` about 200 ms later.
 */
import { type ReactNode, useEffect, useId, useState } from "react";
import { Button, type ButtonVariant } from "../controls/Button.tsx";
import type { Status } from "../feedback/status.ts";
import { hasContent } from "../hasContent.ts";
import { useKitTexts } from "../KitTextsProvider.tsx";
import { mountDetached } from "../mountDetached.ts";
import {
  DialogBackdrop,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogPopup,
  type DialogPopupProps,
  DialogRoot,
  DialogTitle,
} from "./dialogParts.tsx";

/**
 * The names left out get a type of their own here or in `ConfirmOptions`, which would clash with
 * the popup's.
 */
export interface DialogProps extends Omit<DialogPopupProps, "title" | "onCancel" | "onClose"> {
  open?: boolean;
  /**
   * Tells of a dismissal, as by Escape or the close button. The two footer buttons do not go
   * through it.
   */
  onOpenChange?: (open: boolean) => void;
  title?: ReactNode;
  /** Shown before the title of a "custom" dialog; the other variants bring their own. */
  icon?: ReactNode;
  /** Each button exists only with its handler, and only calls it: closing is up to the owner. */
  onConfirm?: () => void;
  onCancel?: () => void;
  confirmText?: ReactNode;
  cancelText?: ReactNode;
  confirmButtonVariant?: ButtonVariant;
  cancelVariant?: ButtonVariant;
  confirmDisabled?: boolean;
  closeable?: boolean;
  closeOnOverlayClick?: boolean;
  closeOnEscape?: boolean;
  closeButtonClassName?: string;
}

/**
 * Leaves out what the opening function settles itself: such a dialog starts open, and its variant
 * comes from the function that was called.
 */
export interface ConfirmOptions extends Omit<DialogProps, "open" | "variant" | "onOpenChange"> {
  /** Called once the dialog has faded out, whatever closed it. */
  onClose?: () => void;
}

/**
 * How long a closed dialog stays mounted. A value shorter than the popup's transition would cut
 * the fade off.
 */
const CLOSING_MS = 200;

/**
 * The ready-made dialog. Pages compose their own from its members (`Dialog.Root`, `Dialog.Popup`, …), and
 * `Dialog.warning({ … })` and its three siblings open one that needs no owner.
 */
export function Dialog({
  open,
  onOpenChange,
  variant = "custom",
  title,
  icon,
  children,
  onConfirm,
  onCancel,
  confirmText,
  cancelText,
  confirmButtonVariant = "default",
  cancelVariant = "outline",
  confirmDisabled = false,
  closeable = false,
  closeOnOverlayClick = false,
  closeOnEscape = true,
  closeButtonClassName,
  ...popupProps
}: DialogProps) {
  const texts = useKitTexts();
  // Lets a screen reader read the content as the popup's description. It is passed on only when
  // there is content, since the id would otherwise point at nothing.
  const contentId = useId();
  const showsIcon = variant === "custom" && hasContent(icon);
  return (
    <DialogRoot
      open={open}
      onOpenChange={onOpenChange}
      closeOnEscape={closeOnEscape}
      disablePointerDismissal={!closeOnOverlayClick}
    >
      <DialogBackdrop />
      <DialogPopup variant={variant} aria-describedby={hasContent(children) ? contentId : undefined} {...popupProps}>
        {closeable && <DialogClose className={closeButtonClassName} />}
        {(showsIcon || hasContent(title)) && (
          <DialogHeader className="flex-row items-center gap-2">
            {showsIcon && <span className="flex shrink-0">{icon}</span>}
            {hasContent(title) && <DialogTitle>{title}</DialogTitle>}
          </DialogHeader>
        )}
        {hasContent(children) && <DialogContent id={contentId}>{children}</DialogContent>}
        {(onCancel || onConfirm) && (
          <DialogFooter>
            {onCancel && (
              <Button variant={cancelVariant} onClick={() => onCancel()}>
                {cancelText ?? texts.cancel}
              </Button>
            )}
            {onConfirm && (
              <Button variant={confirmButtonVariant} disabled={confirmDisabled} onClick={() => onConfirm()}>
                {confirmText ?? texts.confirm}
              </Button>
            )}
          </DialogFooter>
        )}
      </DialogPopup>
    </DialogRoot>
  );
}

Dialog.Root = DialogRoot;
Dialog.Backdrop = DialogBackdrop;
Dialog.Popup = DialogPopup;
Dialog.Header = DialogHeader;
Dialog.Title = DialogTitle;
Dialog.Content = DialogContent;
Dialog.Description = DialogDescription;
Dialog.Footer = DialogFooter;
Dialog.Close = DialogClose;

Dialog.info = (options: ConfirmOptions) => openConfirm("info", options);
Dialog.warning = (options: ConfirmOptions) => openConfirm("warning", options);
Dialog.success = (options: ConfirmOptions) => openConfirm("success", options);
Dialog.error = (options: ConfirmOptions) => openConfirm("error", options);

/**
 * Each call mounts a dialog of its own and returns at once; the answer comes only through the
 * callbacks in the options.
 */
function openConfirm(variant: Status, { onClose, ...options }: ConfirmOptions): void {
  const unmount = mountDetached(document.body, <SelfClosingDialog {...options} variant={variant} onGone={end} />);

  function end() {
    // Unmounting comes first, so an error thrown by the caller's `onClose` cannot leave the dialog
    // behind.
    unmount();
    onClose?.();
  }
}

function SelfClosingDialog({ onConfirm, onCancel, onGone, ...props }: DialogProps & { onGone: () => void }) {
  const [open, setOpen] = useState(true);

  // The wait begins once the dialog is closed, and is dropped if it is unmounted before. `onGone`
  // must stay the same function between renders, or each new one would start the wait again.
  useEffect(() => {
    if (open) return;
    const timer = setTimeout(onGone, CLOSING_MS);
    return () => clearTimeout(timer);
  }, [open, onGone]);

  // Wraps a handler so that one press both closes the dialog and gives the answer.
  const thenClose = (answer: () => void) => () => {
    // The buttons are still there while the dialog fades: a second press must not answer again.
    if (!open) return;
    // Asked for before the answer, so the dialog still closes when the caller's handler throws.
    setOpen(false);
    answer();
  };

  // `open` and the handlers stand after the spread, so the wrapped ones win. A handler that was
  // not given stays undefined, and its button is not drawn.
  return (
    <Dialog
      {...props}
      open={open}
      onOpenChange={() => setOpen(false)}
      onConfirm={onConfirm && thenClose(onConfirm)}
      onCancel={onCancel && thenClose(onCancel)}
    />
  );
}
