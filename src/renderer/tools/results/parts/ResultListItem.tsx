/*
 * Lays out one row of a result list: an icon, a title, a description cut to two lines, and
 * whatever the caller puts at the right end.
 */
import { CheckCircleIcon } from "@phosphor-icons/react/CheckCircle";
import type { ReactNode } from "react";

interface ResultListItemProps {
  /** A check mark unless given. */
  icon?: ReactNode;
  title: string;
  description?: string;
  /** At the right end. */
  children?: ReactNode;
}

/**
 * The icon is hidden from screen readers, so what it means must also be in the title, the
 * description or the children.
 */
export function ResultListItem({ icon, title, description, children }: ResultListItemProps) {
  return (
    <div className="flex items-start gap-2">
      <span aria-hidden className="flex h-5 shrink-0 items-center text-gray-500">
        {icon ?? <CheckCircleIcon size={14} weight="fill" />}
      </span>
      <div className="wrap-anywhere min-w-0 flex-1">
        <p className="font-medium">{title}</p>
        {description && <p className="line-clamp-2 text-muted-foreground">{description}</p>}
      </div>
      {children}
    </div>
  );
}
