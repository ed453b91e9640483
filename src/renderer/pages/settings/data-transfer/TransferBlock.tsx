/*
 * Frames one part of the data transfer page with a heading, a description and its controls, and
 * names the section after its heading.
 */
import { type ReactNode, useId } from "react";

interface TransferBlockProps {
  title: string;
  description: string;
  children: ReactNode;
}

export function TransferBlock({ title, description, children }: TransferBlockProps) {
  // Generated, as several blocks share a page and a fixed id would clash.
  const titleId = useId();
  return (
    <section aria-labelledby={titleId} className="flex flex-col items-start gap-4 rounded-lg border p-4">
      <div>
        <h3 id={titleId} className="font-semibold">
          {title}
        </h3>
        <p className="mt-1 text-muted-foreground">{description}</p>
      </div>
      {children}
    </section>
  );
}
