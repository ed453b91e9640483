import type { ReactNode } from "react";
import type { ViewerProps } from "./ViewerProps.ts";

/** Names the file above its content. */
export function FileFrame({ stat, aside, children }: ViewerProps & { aside?: ReactNode; children: ReactNode }) {
  return (
    <div className="flex h-full flex-col">
      <div className="flex items-center gap-3 border-border border-b px-5.5 py-2.5">
        <div className="min-w-0 flex-1 select-text">
          <h2 className="truncate font-medium text-sm">{stat.fileName}</h2>
          <p title={stat.resolvedPath} className="truncate text-muted-foreground text-xs">
            {stat.resolvedPath}
          </p>
        </div>
        {aside}
      </div>
      <div className="min-h-0 flex-1">{children}</div>
    </div>
  );
}
