/*
 * Lays out a form field from loose parts: a label or title, a control, a content column and error
 * messages. The parts share no state or context; they find each other through their `data-slot`
 * names, which the selectors in `ORIENTATIONS` look for among the field's direct children.
 * Renaming a slot, also the "choice" that a checkbox sets on itself, therefore silently breaks the
 * layout.
 */
import type { ComponentProps } from "react";
import { cn } from "../cn.ts";
import { hasContent } from "../hasContent.ts";
import { Label } from "./Label.tsx";

export interface FieldProps extends ComponentProps<"div"> {
  /** "responsive" turns horizontal once the nearest `@container` around it is 448 px wide. */
  orientation?: "vertical" | "horizontal" | "responsive";
}

export interface FieldErrorProps extends ComponentProps<"div"> {
  errors?: ReadonlyArray<{ message?: string } | undefined>;
}

/**
 * Children stretch to the full width, except those hidden for screen readers only, whose tiny size
 * must stay.
 */
const STACKED = "flex-col gap-2 *:not-[.sr-only]:w-full";
// Never `has-[…]:*:`: with such a rule the browser restyles the whole page whenever a node is added anywhere.
const ORIENTATIONS = {
  vertical: STACKED,
  horizontal: [
    "flex-row items-center gap-4 *:data-[slot=field-label]:shrink-0 has-[>[data-slot=field-content]]:items-start",
    "[&>[data-slot=choice]:has(~[data-slot=field-content])]:mt-px",
  ],
  responsive: [
    STACKED,
    "@md:flex-row @md:items-center @md:gap-4 @md:*:not-[.sr-only]:w-auto",
    "@md:*:data-[slot=field-label]:shrink-0 @md:has-[>[data-slot=field-content]]:items-start",
    "@md:[&>[data-slot=choice]:has(~[data-slot=field-content])]:mt-px",
  ],
};

/** One form field: label, control and messages. `data-invalid` turns its text to the error colour. */
export function Field({ orientation = "vertical", className, ...props }: FieldProps) {
  // The error colour needs `data-invalid` to be "true"; "false" does not match.
  return (
    <div
      data-slot="field"
      data-orientation={orientation}
      className={cn("flex w-full data-[invalid=true]:text-destructive", ORIENTATIONS[orientation], className)}
      {...props}
    />
  );
}

export function FieldLabel(props: ComponentProps<typeof Label>) {
  return <Label data-slot="field-label" {...props} />;
}

export function FieldTitle({ className, ...props }: ComponentProps<"div">) {
  return (
    <div data-slot="field-title" className={cn("flex items-center gap-2 font-medium text-sm", className)} {...props} />
  );
}

/**
 * `min-w-0` lets the column shrink below the width of its longest word, instead of pushing the row
 * wider.
 */
export function FieldContent({ className, ...props }: ComponentProps<"div">) {
  return <div data-slot="field-content" className={cn("flex min-w-0 flex-1 flex-col gap-2", className)} {...props} />;
}

export function FieldError({ errors = [], className, children, ...props }: FieldErrorProps) {
  // Missing errors and empty messages become empty lists and vanish, and repeats collapse:
  // "Required", undefined, "Required" leaves one "Required". Being unique, a message can serve as
  // its own React key.
  const messages = [...new Set(errors.flatMap((error) => error?.message || []))];
  // No alert element is rendered without something to say. Given children take precedence over the
  // messages.
  if (!hasContent(children) && messages.length === 0) return null;
  return (
    <div role="alert" data-slot="field-error" className={cn("text-destructive text-sm", className)} {...props}>
      {hasContent(children) ? children : messages.map((message) => <p key={message}>{message}</p>)}
    </div>
  );
}
