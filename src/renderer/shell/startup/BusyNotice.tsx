/*
 * Shows the brand's spinner above a text; with `spinning` false the spinner keeps its place, its
 * animation is paused and `aria-busy` turns false.
 */
import type { ReactNode } from "react";
import { BrandSpinner } from "../../ui-kit/brand/BrandSpinner.tsx";
import { cn } from "../../ui-kit/cn.ts";

export function BusyNotice({ text, spinning = true }: { text: ReactNode; spinning?: boolean }) {
  return (
    <div role="status" aria-busy={spinning} className="flex flex-col items-center gap-4 text-muted-foreground">
      <BrandSpinner size={80} className={cn(!spinning && "*:[animation-play-state:paused]")} />
      {text}
    </div>
  );
}
