import type { ComponentProps, ElementType } from "react";

/** The properties of a headless primitive, less `Dropped`, with a `className` that is plain text and so can be merged. */
export type PropsOf<Primitive extends ElementType, Dropped extends string = never> = Omit<
  ComponentProps<Primitive>,
  "className" | Dropped
> & { className?: string };
