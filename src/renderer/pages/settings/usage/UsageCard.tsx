/*
 * Frames usage content as a bordered section with a heading and an optional control beside it.
 */
import { type ReactNode, useId } from "react";

interface UsageCardProps {
  title: string;
  /** At the right of the title. */
  control?: ReactNode;
  children: ReactNode;
}

export function UsageCard({ title, control, children }: UsageCardProps) {
  // Ties the section's accessible name to its heading, with an id that stays unique among several
  // cards.
  const titleId = useId();
  return (
    <section aria-labelledby={titleId} className="rounded-lg border p-4">
      <header className="mb-3 flex flex-wrap items-center justify-between gap-2">
        <h3 id={titleId} className="font-semibold">
          {title}
        </h3>
        {control}
      </header>
      {children}
    </section>
  );
}
