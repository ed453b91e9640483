import type { JSX } from "react";
import type { ExtraProps } from "streamdown";
import { cn } from "../ui-kit/cn.ts";

/** Draws an element of the Markdown as this tag with these classes. */
export function styled<Tag extends keyof JSX.IntrinsicElements>(tag: Tag, classes: string) {
  const Element = tag as "div";
  return ({ node: _node, className, ...props }: { className?: string } & ExtraProps) => (
    <Element {...props} className={cn(classes, className) || undefined} />
  );
}
