import type { ReactNode } from "react";

export function NoOptions({ children = "No options" }: { children?: ReactNode }) {
  return (
    <div role="status" className="px-2 py-4 text-center text-muted-foreground">
      {children}
    </div>
  );
}
