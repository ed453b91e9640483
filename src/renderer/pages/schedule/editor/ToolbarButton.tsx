import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import type { ComponentProps } from "react";

/** Opens what it names, from the composer's toolbar. */
export function ToolbarButton({ children, ...props }: ComponentProps<"button">) {
  return (
    <button
      type="button"
      className="focus-ring flex h-7 min-w-0 items-center gap-1 rounded-md px-2 font-medium text-gray-600 text-xs hover:bg-gray-50 data-popup-open:bg-gray-100 [&_svg]:shrink-0"
      {...props}
    >
      {children}
      <CaretDownIcon aria-hidden size={12} weight="bold" className="text-gray-500" />
    </button>
  );
}
