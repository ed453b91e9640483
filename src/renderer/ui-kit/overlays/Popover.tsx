/*
 * Puts Base UI's popover into the kit's card, with portal, positioner and popup joined in one
 * content component that takes placement and popup props alike. Root and trigger are passed on as
 * they are. The popup turns invisible while its anchor is scrolled out of view.
 */
import { Popover as Primitive } from "@base-ui/react/popover";
import { cn } from "../cn.ts";
import { useWayBack } from "../cursorInText.ts";
import type { PropsOf } from "../PropsOf.ts";
import { POPUP_CARD } from "./popupCard.ts";

export type PopoverContentProps = PropsOf<typeof Primitive.Popup> &
  Pick<Primitive.Positioner.Props, "side" | "sideOffset" | "align" | "alignOffset" | "anchor">;

export const Popover = Primitive.Root;
export const PopoverTrigger = Primitive.Trigger;

export function PopoverContent({
  side = "bottom",
  sideOffset = 4,
  align = "center",
  alignOffset = 0,
  anchor,
  className,
  ...props
}: PopoverContentProps) {
  // Decides where the focus goes on closing. The caller's props are spread after these three, so
  // passing one of them replaces the hook's part.
  const { ref, finalFocus, onKeyDownCapture } = useWayBack();
  return (
    <Primitive.Portal>
      <Primitive.Positioner
        {...{ side, sideOffset, align, alignOffset, anchor }}
        className="isolate z-popover data-anchor-hidden:invisible"
      >
        <Primitive.Popup
          data-slot="popover-content"
          {...{ ref, finalFocus, onKeyDownCapture }}
          className={cn(POPUP_CARD, "flex w-72 flex-col gap-2 p-3 text-xs", className)}
          {...props}
        />
      </Primitive.Positioner>
    </Primitive.Portal>
  );
}

export function PopoverTitle({ className, ...props }: PropsOf<typeof Primitive.Title>) {
  return <Primitive.Title data-slot="popover-title" className={cn("font-medium text-sm", className)} {...props} />;
}
