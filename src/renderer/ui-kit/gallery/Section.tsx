import type { ReactNode } from "react";
import { cn } from "../cn.ts";

/** `?section=Select&section=Dates` shows these alone: quicker to load, and to look at. */
const chosen = new URLSearchParams(location.search).getAll("section");

export function Section({ title, note, children }: { title: string; note: string; children: ReactNode }) {
  if (chosen.length > 0 && !chosen.includes(title)) return null;
  return (
    <section aria-label={title} className="grid grid-cols-[176px_1fr] gap-8 border-t py-7">
      <div>
        <h2 className="font-semibold text-base">{title}</h2>
        <p className="mt-1 text-pretty text-muted-foreground text-xs">{note}</p>
      </div>
      <div className="flex min-w-0 flex-wrap items-start gap-x-6 gap-y-5">{children}</div>
    </section>
  );
}

/** One component in one state. Tests find it by its name. */
export function Sample({ name, className, children }: { name: string; className?: string; children: ReactNode }) {
  return (
    <div data-sample={name} className={cn("flex w-64 flex-col items-start gap-2", className)}>
      <span className="text-muted-foreground text-xs">{name}</span>
      {children}
    </div>
  );
}
