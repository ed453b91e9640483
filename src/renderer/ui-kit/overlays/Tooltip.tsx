import { Tooltip as Primitive } from "@base-ui/react/tooltip";
import { Children, type HTMLAttributes, type ReactElement, type ReactNode, type Ref } from "react";
import { cn } from "../cn.ts";
import { hasContent } from "../hasContent.ts";
import type { Align, Side } from "./popupCard.ts";

/** Further attributes go to the trigger, so a tooltip can itself be the trigger of a menu or popover. */
export interface TooltipProps extends Omit<HTMLAttributes<HTMLElement>, "content"> {
  ref?: Ref<HTMLButtonElement>;
  /** The trigger: exactly one element, which takes a ref and passes attributes on. */
  children: ReactElement;
  content?: ReactNode;
  placement?: Side;
  align?: Align;
  delay?: number;
  closeOnClick?: boolean;
  zIndex?: number;
  /** Replaces the popup's look entirely. */
  popupClassName?: string;
  /** Draws an arrow with these classes. */
  arrowClassName?: string;
}

const POPUP =
  "wrap-anywhere w-max max-w-[min(--spacing(96),var(--available-width))] rounded-sm bg-gray-600 px-2 py-1 text-white text-xs";
const ARROW =
  "size-2 rotate-45 data-[side=bottom]:-top-1 data-[side=left]:-right-1 data-[side=top]:-bottom-1 data-[side=right]:-left-1";

export function Tooltip({
  children,
  content,
  placement = "top",
  align = "center",
  delay = 0,
  closeOnClick = true,
  zIndex,
  popupClassName,
  arrowClassName,
  ...triggerProps
}: TooltipProps) {
  return (
    <Primitive.Root disabled={!hasContent(content)}>
      <Primitive.Trigger render={Children.only(children)} delay={delay} closeOnClick={closeOnClick} {...triggerProps} />
      <Primitive.Portal>
        <Primitive.Positioner side={placement} align={align} sideOffset={8} className="z-tooltip" style={{ zIndex }}>
          <Primitive.Popup role="tooltip" className={popupClassName ?? POPUP}>
            {content}
            {arrowClassName !== undefined && (
              <Primitive.Arrow data-tooltip-arrow className={cn(ARROW, arrowClassName)} />
            )}
          </Primitive.Popup>
        </Primitive.Positioner>
      </Primitive.Portal>
    </Primitive.Root>
  );
}
