/*
 * Lays out the dialog around a form: a title, a body for the fields, and a footer with an error, a
 * cancel button and a fill button. It keeps no state of its own. The caller shows it by rendering
 * it, hears of a wish to close through onClose and of the fill button through onFill, and has to
 * close it after a successful fill.
 */
import type { ReactNode } from "react";
import { cn } from "../../../ui-kit/cn.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { FieldError } from "../../../ui-kit/controls/Field.tsx";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";

interface FormDialogProps {
  title: string;
  cancelText: string;
  fillText: string;
  error: string | undefined;
  className: string;
  lang?: string;
  onClose(): void;
  onFill(): void;
  children: ReactNode;
}

/** Only the fields scroll: the error stands beside the button that raised it. A stray click outside loses nothing. */
export function FormDialog(props: FormDialogProps) {
  const { title, cancelText, fillText, error, className, lang, onClose, onFill, children } = props;
  // With open fixed and no trigger inside, a change can only be a wish to close, so onClose is
  // passed without a look at the new state.
  return (
    <Dialog.Root open disablePointerDismissal onOpenChange={onClose}>
      <Dialog.Backdrop />
      <Dialog.Popup lang={lang} className={cn("flex flex-col overflow-hidden p-0", className)}>
        <Dialog.Close />
        <Dialog.Header className="mx-6 mt-6 mb-3">
          <Dialog.Title>{title}</Dialog.Title>
        </Dialog.Header>
        <div className="relative flex min-h-0 flex-col gap-5 overflow-y-auto px-6 pt-1 pb-5 text-sm">{children}</div>
        <Dialog.Footer className="mt-0 flex-nowrap items-center border-border border-t px-6 py-4">
          {error && <FieldError className="min-w-0 flex-1">{error}</FieldError>}
          <Button variant="outline" onClick={onClose}>
            {cancelText}
          </Button>
          <Button onClick={onFill}>{fillText}</Button>
        </Dialog.Footer>
      </Dialog.Popup>
    </Dialog.Root>
  );
}
