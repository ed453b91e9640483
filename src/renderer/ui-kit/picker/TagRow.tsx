import { type ComponentProps, type ReactElement, type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { countFittingTags } from "./countFittingTags.ts";
import { TagCounter } from "./Tag.tsx";

export interface TagRowProps extends Omit<ComponentProps<"div">, "children" | "className"> {
  /** `Tag` elements, each with a key. */
  tags: readonly ReactElement[];
  /** Draws a `TagCounter` for the tags that have no room. */
  renderCounter: (hiddenTags: readonly ReactElement[]) => ReactNode;
  placeholder: ReactNode;
}

/** One line of as many tags as fit, found by measuring an invisible copy of every tag and every possible counter. */
export function TagRow({ tags, renderCounter, placeholder, ...props }: TagRowProps) {
  const row = useRef<HTMLDivElement>(null);
  const copies = useRef<HTMLDivElement>(null);
  const [fittingCount, setFittingCount] = useState(Number.POSITIVE_INFINITY);
  const tagKeys = tags.map((tag) => tag.key).join("\n");

  // biome-ignore lint/correctness/useExhaustiveDependencies: other tags are measured before they are painted
  useLayoutEffect(() => {
    const [rowElement, copiesElement] = [row.current, copies.current];
    if (!rowElement || !copiesElement) return;
    const measure = () => {
      const widths = Array.from(copiesElement.children, widthOf);
      const tagCount = widths.length / 2;
      setFittingCount(countFittingTags(widths.slice(0, tagCount), widths.slice(tagCount), widthOf(rowElement)));
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(rowElement);
    // The copies change their width when a font arrives or a label is translated.
    observer.observe(copiesElement);
    return () => observer.disconnect();
  }, [tagKeys]);

  return (
    <div ref={row} className="relative flex min-w-0 flex-1 items-center gap-1 self-stretch overflow-clip" {...props}>
      {tags.slice(0, fittingCount)}
      {tags.length > fittingCount && renderCounter(tags.slice(fittingCount))}
      {tags.length === 0 && <span className="truncate text-gray-500">{placeholder}</span>}
      <div ref={copies} inert aria-hidden className="invisible absolute flex w-max">
        {tags}
        {tags.map((tag, index) => (
          <TagCounter key={tag.key} count={index + 1} />
        ))}
      </div>
    </div>
  );
}

/** The width in the layout, with its fraction, and untouched by the zoom of a popup that is just opening. */
function widthOf(element: Element): number {
  return Number.parseFloat(getComputedStyle(element).width) || 0;
}
