import type { ReactNode } from "react";

/** One entry of a `dl`: a small caption over its value. */
export function Fact({ name, children }: { name: ReactNode; children: ReactNode }) {
  return (
    <div className="min-w-0">
      <dt className="mb-1 flex items-center gap-1 text-muted-foreground text-xs">{name}</dt>
      <dd className="wrap-anywhere select-text">{children}</dd>
    </div>
  );
}
