import type { ReactNode } from "react";
import type { LooseRecord } from "#shared/looseRecords.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { Badge } from "../../../ui-kit/display/Badge.tsx";
import { Caption } from "../parts/texts.tsx";

/** What each view of the data service gets. */
export interface DataViewProps {
  title: string;
  summary?: string | null;
  record: LooseRecord;
}

interface DataSectionProps {
  title: string;
  /** Holds over the summary. */
  subtitle?: string;
  summary?: string | null;
  count?: number;
  /** Takes the panel's remaining height, and leaves scrolling to the body. */
  fill?: boolean;
  children: ReactNode;
}

export function DataSection({ title, subtitle, summary, count, fill, children }: DataSectionProps) {
  return (
    <section aria-label={title} className={cn("flex flex-col gap-3", fill && "min-h-64 flex-1")}>
      <div className="flex items-start justify-between gap-3">
        <div className="min-w-0">
          <h3 className="font-semibold">{title}</h3>
          <Caption>{subtitle || summary}</Caption>
        </div>
        {count !== undefined && <Badge>{count} 项</Badge>}
      </div>
      {children}
    </section>
  );
}
