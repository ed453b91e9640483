import { type RefObject, useId, useLayoutEffect, useState } from "react";

/**
 * The id of the page's `label` that points to the trigger or lies around it; a click on that label focuses the trigger.
 * The browser does this only for its own controls, and a trigger that holds the buttons of tags can't be one.
 */
export function useOuterLabel(trigger: RefObject<HTMLElement | null>): string | undefined {
  const spareId = useId();
  const [labelId, setLabelId] = useState<string>();

  // After every render, since the label comes and goes without a word to the picker.
  useLayoutEffect(() => {
    const element = trigger.current;
    const label = element && labelOf(element);
    if (label) label.id ||= spareId;
    setLabelId(label?.id);
    if (!label) return;
    const focusTrigger = (event: MouseEvent) => {
      if (event.target instanceof Element && event.target.closest("a, button")) return;
      // A label around the trigger would press the first button in it: the cross of a tag.
      event.preventDefault();
      if (!element.matches("[aria-disabled=true]")) element.focus();
    };
    label.addEventListener("click", focusTrigger);
    return () => label.removeEventListener("click", focusTrigger);
  });

  return labelId;
}

function labelOf(element: HTMLElement): HTMLLabelElement | null {
  const labels = element.id ? [...document.getElementsByTagName("label")] : [];
  return labels.find(({ htmlFor }) => htmlFor === element.id) ?? element.closest("label:not([for])");
}
