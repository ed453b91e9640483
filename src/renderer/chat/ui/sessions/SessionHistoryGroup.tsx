/*
 * Draws a heading that folds and unfolds the rows below it. Folded rows are not hidden but
 * unmounted, together with what follows them, so they lose their state and run no effects until
 * they are unfolded.
 */
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { type ReactNode, useState } from "react";
import { cn } from "../../../ui-kit/cn.ts";

interface SessionHistoryGroupProps {
  title: string;
  defaultCollapsed: boolean;
  children: ReactNode;
  /** Follows the rows. */
  end?: ReactNode;
}

export function SessionHistoryGroup({ title, defaultCollapsed, children, end }: SessionHistoryGroupProps) {
  // The default counts for the first drawing only; later changes of the prop neither fold nor
  // unfold the group.
  const [collapsed, setCollapsed] = useState(defaultCollapsed);
  return (
    <>
      <h3 className="pt-2">
        <button
          type="button"
          aria-expanded={!collapsed}
          className="focus-ring group/head focus-visible:-outline-offset-3! flex w-full items-center gap-1 rounded-md px-2.5 py-1 font-medium text-gray-600 text-xs"
          onClick={() => setCollapsed(!collapsed)}
        >
          {title}
          <CaretDownIcon
            size={12}
            weight="bold"
            className={cn(
              "text-gray-500",
              collapsed ? "-rotate-90" : "opacity-0 group-hover/head:opacity-100 group-focus-visible/head:opacity-100",
            )}
          />
        </button>
      </h3>
      {!collapsed && (
        <>
          <ul aria-label={title}>{children}</ul>
          {end}
        </>
      )}
    </>
  );
}
