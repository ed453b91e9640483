/*
 * Draws a fold arrow that points down when open and right when closed.
 */
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { cn } from "../../ui-kit/cn.ts";

export function FoldCaret({ open }: { open: boolean }) {
  return <CaretDownIcon size={12} weight="bold" className={cn("shrink-0 text-gray-500", !open && "-rotate-90")} />;
}
