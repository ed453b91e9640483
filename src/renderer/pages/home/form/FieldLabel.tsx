/*
 * Renders a form label that puts an asterisk before its text when the field is required; the
 * asterisk is hidden from screen readers.
 */
import type { ComponentProps } from "react";
import { Label } from "../../../ui-kit/controls/Label.tsx";

export function FieldLabel({ required, children, ...props }: ComponentProps<"label"> & { required?: boolean }) {
  return (
    <Label className="gap-1" {...props}>
      {required && <RequiredMark />}
      {children}
    </Label>
  );
}

export function RequiredMark() {
  return (
    <span aria-hidden className="text-destructive">
      *
    </span>
  );
}
