/*
 * Shows a spinner while `loading` is true, once `useDelayedFlag` has let the delay pass. One
 * `Indicator` serves three layouts: laid over the children, alone in place, or in a portal over
 * the window. The two covering layouts hand a function from covers.ts to `ref`; it makes what lies
 * beneath inert, and the cleanup it returns undoes that when the cover unmounts.
 */
import type { ComponentProps, ReactNode } from "react";
import { createPortal } from "react-dom";
import { BrandSpinner } from "../brand/BrandSpinner.tsx";
import { Spinner } from "../brand/Spinner.tsx";
import { cn } from "../cn.ts";
import { hasContent } from "../hasContent.ts";
import { useKitTexts } from "../KitTextsProvider.tsx";
import { coverSiblings, coverWindow } from "./covers.ts";
import { useDelayedFlag } from "./useDelayedFlag.ts";

export interface LoadingProps extends ComponentProps<"div"> {
  loading?: boolean;
  fullScreen?: boolean;
  /** "full" is the brand spinner with a large text, "container" the plain spinner with a small one. */
  type?: "full" | "container";
  loadingText?: ReactNode;
  /** Milliseconds for which `loading` must stay true before anything shows. */
  delay?: number;
}

/** Stands alone, covers its children (which stay mounted), or covers the window. What it covers is inert. */
export function Loading({
  loading = false,
  fullScreen = false,
  type = "full",
  loadingText,
  delay = 0,
  className,
  children,
  ...props
}: LoadingProps) {
  const texts = useKitTexts();
  const shown = useDelayedFlag(loading, delay);
  // Only undefined falls back to the kit's text, so a caller can pass null to replace it with
  // nothing.
  const indicator = { type, loadingText: loadingText === undefined ? texts.loading : loadingText };

  // The wrapper is there whether or not the cover is shown, so the children keep their place in
  // the tree and their state.
  if (!fullScreen && children !== undefined) {
    return (
      <div aria-busy={shown} className={cn("relative isolate", className)} {...props}>
        {children}
        {shown && <Indicator ref={coverSiblings} {...indicator} className="absolute inset-0 z-10 bg-background" />}
      </div>
    );
  }
  if (!shown) return null;
  if (!fullScreen) return <Indicator {...indicator} className={className} {...props} />;
  // `data-cover` keeps other covers from making this one inert, since as a child of the body it is
  // a sibling of what they cover.
  return createPortal(
    <div ref={coverWindow} data-cover>
      <Indicator {...indicator} className={cn("fixed inset-0 z-loading bg-background", className)} {...props} />
    </div>,
    document.body,
  );
}

/**
 * A `ref` arrives among the props and lands on the div, whose parent `coverSiblings` reads.
 */
function Indicator({ type, loadingText, className, ...props }: Omit<LoadingProps, "loading" | "fullScreen" | "delay">) {
  return (
    <div
      role="status"
      data-slot="loading"
      className={cn("flex flex-col items-center justify-center gap-1 text-center", className)}
      {...props}
    >
      {type === "full" ? <BrandSpinner /> : <Spinner size={40} className="text-gray-400" />}
      {hasContent(loadingText) && (
        <div className={cn("text-muted-foreground", type === "full" ? "text-lg" : "text-sm")}>{loadingText}</div>
      )}
    </div>
  );
}
