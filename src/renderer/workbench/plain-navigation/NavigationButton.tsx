/*
 * Draws one row of the navigation, an icon with its label, which stays readable to screen readers
 * when collapsed.
 */
import type { Icon } from "@phosphor-icons/react";
import { Button, type ButtonProps } from "../../ui-kit/controls/Button.tsx";

/** In the collapsed navigation only its icon is seen. */
export function NavigationButton({ Icon, label, ...props }: ButtonProps & { Icon: Icon; label: string }) {
  // The given props are spread last and win: a `className` replaces the one here.
  return (
    <Button
      variant="ghost"
      title={label}
      className="justify-start gap-2.5 px-[13px] font-normal text-gray-700"
      {...props}
    >
      <Icon size={18} className="text-gray-600" />
      <span className="truncate group-data-[mode=collapsed]/navigation:sr-only">{label}</span>
    </Button>
  );
}
