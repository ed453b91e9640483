import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { cn } from "../cn.ts";

/** A child of the trigger: it turns while that is expanded. */
export function PickerCaret({ hidden = false }: { hidden?: boolean }) {
  return (
    <span
      className={cn(
        "grid size-4 shrink-0 place-items-center text-gray-500 transition duration-100 motion-reduce:transition-none [[aria-expanded=true]>&]:rotate-180",
        hidden && "scale-50 opacity-0",
      )}
    >
      <CaretDownIcon aria-hidden size={12} weight="bold" />
    </span>
  );
}
