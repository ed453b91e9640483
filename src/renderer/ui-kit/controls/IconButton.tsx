import { cn } from "../cn.ts";
import { Tooltip, type TooltipProps } from "../overlays/Tooltip.tsx";
import { Button, type ButtonProps } from "./Button.tsx";

export interface IconButtonProps extends Omit<ButtonProps, "size"> {
  /** The button's name for a screen reader, and its tooltip. */
  label: string;
  tooltipPlacement?: TooltipProps["placement"];
}

const TOOLTIP_DELAY_MS = 300;

/** A button that shows only an icon (its child), and so always has a label and a tooltip. */
export function IconButton({ label, tooltipPlacement, variant = "ghost", className, ...props }: IconButtonProps) {
  return (
    <Tooltip content={label} placement={tooltipPlacement} delay={TOOLTIP_DELAY_MS}>
      <Button
        aria-label={label}
        size="icon"
        variant={variant}
        className={cn(variant === "ghost" && "text-gray-600", className)}
        {...props}
      />
    </Tooltip>
  );
}
