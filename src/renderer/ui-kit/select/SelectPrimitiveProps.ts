import type { AriaAttributes, ReactNode, RefObject } from "react";
import type { OptionRenderer, SelectOption } from "./SelectOption.ts";

/** What the shell of a select hands to the primitive that it stands on. */
export interface SelectPrimitiveProps {
  options: readonly SelectOption[];
  optionRender?: OptionRenderer;
  chosenValues: string[];
  onChoose(values: string[]): void;
  disabled: boolean;
  open: boolean;
  onOpenChange(open: boolean, details: { reason: string; event: Event; cancel(): void }): void;
  list: Pick<AriaAttributes, "aria-label" | "aria-labelledby"> & { id: string; className: string };
  popup: { ref: RefObject<HTMLDivElement | null>; className: string };
  positioner: { anchor: RefObject<HTMLElement | null>; className: string };
  /** The frame with the trigger. */
  children: ReactNode;
}
