import type { ReactNode } from "react";

/** Pairs in two columns. A pair without a value is left out. */
export function LabelValueList({ pairs }: { pairs: readonly { label: string; value: ReactNode }[] }) {
  const shown = pairs.filter(({ value }) => value !== undefined);
  if (shown.length === 0) return null;
  return (
    <dl className="flex flex-col gap-1">
      {shown.map(({ label, value }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: labels may repeat, and a snapshot never changes
        <div key={index} className="wrap-anywhere grid grid-cols-[1fr_2fr] gap-3">
          <dt className="text-muted-foreground">{label}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  );
}
