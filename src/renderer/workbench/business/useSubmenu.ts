/*
 * Keeps one SubmenuIntent per component and turns DOM events into calls on it. The intent answers
 * through `show`, the state setter, so a change of branch renders again and moves the document
 * listeners to the new trigger. Callers spread `branchProps(id)` on each trigger and `panelProps`
 * on the panel, whose refs supply the measurements.
 */
import { type FocusEvent, type PointerEvent, useCallback, useEffect, useRef, useState } from "react";
import { SubmenuIntent } from "./SubmenuIntent.ts";

interface OpenBranch {
  id: string;
  trigger: HTMLElement;
}

/** Connects the branches, their panel and the window's events to the choice of the one open submenu. */
export function useSubmenu() {
  const panelRef = useRef<HTMLDivElement>(null);
  const contentRef = useRef<HTMLDivElement>(null);
  const [open, show] = useState<OpenBranch | null>(null);
  // The initializer runs once, so timers and the transit source survive renders. The refs are read
  // at call time, and `measure` gives null while no panel is mounted.
  const [intent] = useState(() => {
    const measure = () =>
      panelRef.current &&
      contentRef.current && {
        panel: panelRef.current.getBoundingClientRect(),
        content: contentRef.current.getBoundingClientRect(),
      };
    return new SubmenuIntent<OpenBranch>({ measure, show });
  });

  /** Taking the focus opens a branch, so that comes first. */
  const closeToTrigger = useCallback(() => {
    open?.trigger.focus();
    intent.close();
  }, [open, intent]);

  // Unmounting also clears the timers that are still running.
  useEffect(() => () => intent.close(), [intent]);
  useEffect(() => {
    if (!open) return;
    const listening = new AbortController();
    const { signal } = listening;
    const rail = open.trigger.closest("[data-slot=navigation-rail]");
    const onPointerMove = (event: globalThis.PointerEvent) => hasFinePointer() && intent.movePointer(pointOf(event));
    // A press inside the rail is left to the branches there; without a rail around the trigger,
    // any press closes.
    const onPointerDown = ({ target }: Event) => rail?.contains(target as Node) || intent.close();
    function onFocusIn({ target }: Event): void {
      if (!(target as Element).closest("[data-submenu-part]")) intent.close();
    }
    function onKeyDown(event: KeyboardEvent): void {
      if (event.key !== "Escape") return;
      event.preventDefault();
      closeToTrigger();
    }
    document.addEventListener("pointermove", onPointerMove, { signal });
    // Capturing sees the press before a handler further down can stop it.
    document.addEventListener("pointerdown", onPointerDown, { signal, capture: true });
    document.addEventListener("focusin", onFocusIn, { signal });
    document.addEventListener("keydown", onKeyDown, { signal });
    return () => listening.abort();
  }, [open, intent, closeToTrigger]);

  function branchProps(id: string) {
    // A click usually comes after the focus it causes; the second call finds the same id shown and
    // only cancels timers.
    const openNow = ({ currentTarget: trigger }: Pick<FocusEvent<HTMLElement>, "currentTarget">) =>
      intent.open({ id, trigger });
    return {
      "data-submenu-part": "",
      onClick: openNow,
      onFocus: openNow,
      onPointerEnter(event: PointerEvent<HTMLElement>) {
        if (hasFinePointer()) intent.enterBranch({ id, trigger: event.currentTarget }, pointOf(event));
      },
      onPointerLeave: (event: PointerEvent) => intent.leaveBranch(id, pointOf(event)),
    };
  }

  const panelProps = {
    "data-submenu-part": "",
    ref: panelRef,
    contentRef,
    onPointerEnter: () => intent.stay(),
    // A finger leaves whatever it is lifted from.
    onPointerLeave: ({ pointerType }: PointerEvent) => pointerType === "touch" || intent.closeSoon(),
    /** Whoever came by keyboard keeps their place. */
    onClose: () => (panelRef.current?.querySelector(":focus-visible") ? closeToTrigger() : intent.close()),
  };

  return { openId: open?.id, branchProps, panelProps };
}

function hasFinePointer(): boolean {
  // Without `matchMedia` the pointer counts as fine.
  return globalThis.matchMedia?.("(pointer: fine)").matches ?? true;
}

function pointOf({ clientX, clientY }: { clientX: number; clientY: number }) {
  return { x: clientX, y: clientY };
}
