import type { ComponentProps, ReactNode } from "react";
import { cn } from "../../ui-kit/cn.ts";

interface EntryCardProps extends Omit<ComponentProps<"article">, "title"> {
  /** 40 px. */
  icon: ReactNode;
  title: string;
  /** For a screen reader, where the title alone says too little. */
  titleLabel?: string;
  description: string | null;
  /** At the end of the row, or below where that would leave no room for the title. What can be pressed there is `relative`, or the card takes the press. */
  children?: ReactNode;
  onOpen(): void;
  disabled?: boolean;
}

/** A press anywhere on it is one on its title. */
export function EntryCard({
  icon,
  title,
  titleLabel,
  description,
  onOpen,
  disabled,
  className,
  children,
  ...props
}: EntryCardProps) {
  return (
    <article
      className={cn(
        "relative flex min-w-0 flex-wrap items-center justify-end gap-3 rounded-lg border border-border bg-background p-4 text-sm",
        disabled ? "*:first:opacity-50" : "hover:bg-gray-50",
        className,
      )}
      {...props}
    >
      {icon}
      <div className="min-w-0 flex-1 basis-24">
        <button
          type="button"
          aria-label={titleLabel}
          title={description ?? undefined}
          disabled={disabled}
          onClick={onOpen}
          className="focus-ring block max-w-full truncate rounded-sm font-medium after:absolute after:inset-0 disabled:cursor-not-allowed disabled:text-muted-foreground"
        >
          {title}
        </button>
        <p className="truncate text-muted-foreground">{description}</p>
      </div>
      {children}
    </article>
  );
}

/** Stands in for an entry's picture. */
export function EntryGlyph({ children }: { children: ReactNode }) {
  return (
    <span className="grid size-10 shrink-0 place-items-center rounded-md bg-gray-100 text-gray-600">{children}</span>
  );
}
