import { type RefObject, useCallback, useEffect, useRef, useState } from "react";
import { isFieldInUse } from "../../../ui-kit/fieldInUse.ts";

/** How far below the area's top edge a section may begin and count as reached. */
const REACHED_PX = 96;

/**
 * Knows which `data-section` of a scrolling area is being read, and leads to another. The area calls `follow` as it
 * scrolls; `content` is whatever decides about the sections.
 */
export function useSectionSpy(areaRef: RefObject<HTMLElement | null>, content: unknown) {
  const [activeId, setActiveId] = useState<string>();
  const chosenId = useRef<string>(undefined);

  const follow = useCallback(() => {
    const area = areaRef.current;
    const sections = sectionsIn(area);
    if (!area?.clientHeight || sections.length === 0) return;
    const limit = area.getBoundingClientRect().top + REACHED_PX;
    const reached = sections.findLastIndex((section) => section.getBoundingClientRect().top <= limit);
    // At the end of the area lie sections that can't come to its top. If one of them has been chosen, it is meant.
    const isAtEnd = area.scrollTop + area.clientHeight >= area.scrollHeight - 1;
    const meant = isAtEnd ? sections.findIndex(({ dataset }) => dataset.section === chosenId.current) : -1;
    setActiveId(sections[Math.max(0, reached, meant)]?.dataset.section);
  }, [areaRef]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: other content has other sections
  useEffect(follow, [follow, content]);
  // In a tab that isn't in front, nothing has a place. Coming to the front changes the area's size.
  useEffect(() => {
    const observer = new ResizeObserver(follow);
    if (areaRef.current) observer.observe(areaRef.current);
    return () => observer.disconnect();
  }, [follow, areaRef]);

  function show(id: string): void {
    const section = sectionsIn(areaRef.current).find(({ dataset }) => dataset.section === id);
    chosenId.current = id;
    section?.scrollIntoView({ block: "start" });
    if (!isFieldInUse()) section?.focus({ preventScroll: true });
    setActiveId(id);
  }

  return { activeId, follow, show };
}

function sectionsIn(area: HTMLElement | null): HTMLElement[] {
  return [...(area?.querySelectorAll<HTMLElement>("[data-section]") ?? [])];
}
