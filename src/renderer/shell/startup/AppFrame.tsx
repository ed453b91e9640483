/*
 * Lays out a column of the window's height: a background drawing, a strip for dragging the window,
 * and a `main` that centres its children and scrolls. The strip and `main` are `relative` and
 * follow the drawing in the markup, so they paint above it. A caller's `className` goes to `main`.
 */
import type { ReactNode } from "react";
import { cn } from "../../ui-kit/cn.ts";

/** The ground of every screen outside the workbench: one large mark, cut from white. */
export function AppFrame({ children, className }: { children: ReactNode; className?: string }) {
  return (
    <div className="surface-frame relative flex h-screen flex-col">
      <svg
        aria-hidden="true"
        className="absolute inset-0 size-full fill-background"
        viewBox="0 0 1440 900"
        preserveAspectRatio="xMinYMid slice"
      >
        <path d="M0 0h150v900H0zM186 0h1010L954 450l242 450H186z" />
      </svg>
      <div className="window-drag-region relative h-9 shrink-0" />
      <main
        className={cn(
          "surface-sheet relative grid min-h-0 flex-1 place-items-center overflow-y-auto bg-transparent! pb-9",
          className,
        )}
      >
        {children}
      </main>
    </div>
  );
}
