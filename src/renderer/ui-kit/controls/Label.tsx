import type { ComponentProps } from "react";
import { cn } from "../cn.ts";

export function Label({ className, ...props }: ComponentProps<"label">) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the caller names the control, by `htmlFor` or as a child
    <label
      data-slot="label"
      className={cn(
        "flex select-none items-center gap-2 font-medium text-sm in-data-[disabled=true]:opacity-50",
        "[:is(:disabled,:has(>:disabled))+&]:cursor-not-allowed [:is(:disabled,:has(>:disabled))+&]:opacity-50",
        className,
      )}
      {...props}
    />
  );
}
