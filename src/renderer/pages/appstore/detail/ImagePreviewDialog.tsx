/*
 * Shows one picture of a list over the whole window, with buttons and arrow keys for moving
 * through the list. It keeps no state: the caller owns the index, receives the requested one
 * through `onChange` and removes the dialog when `onClose` is called. Both ways of moving go
 * through `goTo`, which ignores steps past either end.
 */
import { CaretLeftIcon } from "@phosphor-icons/react/CaretLeft";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { XIcon } from "@phosphor-icons/react/X";
import type { ComponentProps } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";

interface ImagePreviewDialogProps {
  urls: readonly string[];
  alt: string;
  /**
   * Position in `urls`, counted from 0.
   */
  index: number;
  onChange(index: number): void;
  onClose(): void;
}

export function ImagePreviewDialog({ urls, alt, index, onChange, onClose }: ImagePreviewDialogProps) {
  const { t } = useTranslation("appstore");
  // `in` on an array tests whether that index exists. With three pictures, a step from 2 to 3 or
  // from 0 to -1 does nothing, so the arrow keys need no bounds check and do not wrap around.
  const goTo = (next: number) => next in urls && onChange(next);
  // The popup fills the window and so lies over the backdrop. A click on the empty area therefore
  // lands on the popup itself and closes it, while clicks that bubble up from the picture or a
  // button have another target and are ignored.
  return (
    <Dialog.Root open onOpenChange={onClose}>
      <Dialog.Backdrop className="bg-black/80" />
      <Dialog.Popup
        aria-label={t("imagePreview")}
        onKeyDown={({ key }) => {
          if (key === "ArrowLeft") goTo(index - 1);
          if (key === "ArrowRight") goTo(index + 1);
        }}
        onClick={({ target, currentTarget }) => target === currentTarget && onClose()}
        className="fixed inset-0 flex max-h-none max-w-none items-center justify-center rounded-none bg-transparent p-10 shadow-none"
      >
        <img src={urls[index]} alt={alt} draggable={false} className="max-h-full max-w-full object-contain" />
        <RoundButton aria-label={t("close")} className="top-4 right-4" onClick={onClose}>
          <XIcon size={18} />
        </RoundButton>
        {index > 0 && (
          <RoundButton
            aria-label={t("previousImage")}
            className="inset-y-0 left-4 my-auto"
            onClick={() => goTo(index - 1)}
          >
            <CaretLeftIcon size={18} weight="bold" />
          </RoundButton>
        )}
        {index < urls.length - 1 && (
          <RoundButton
            aria-label={t("nextImage")}
            className="inset-y-0 right-4 my-auto"
            onClick={() => goTo(index + 1)}
          >
            <CaretRightIcon size={18} weight="bold" />
          </RoundButton>
        )}
      </Dialog.Popup>
    </Dialog.Root>
  );
}

/**
 * `className` is taken out of the props so that it is merged with the base classes; left in the
 * spread, it would replace them.
 */
function RoundButton({ className, ...props }: ComponentProps<"button">) {
  return (
    <button
      type="button"
      className={cn(
        "focus-ring absolute grid size-10 place-items-center rounded-full bg-background text-foreground hover:bg-gray-50",
        className,
      )}
      {...props}
    />
  );
}
