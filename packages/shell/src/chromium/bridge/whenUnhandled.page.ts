import { listenForGood } from "../window/listenForGood.page.ts";

/** Listens behind all of the page's own listeners: on the window, or wherever one of them stops the event's way up. */
export function whenUnhandled<Type extends keyof WindowEventMap>(
  type: Type,
  listener: (event: WindowEventMap[Type]) => void,
): void {
  const followUp = (event: WindowEventMap[Type]) => {
    const path = event.composedPath();
    const last = (passing: Event) => {
      const endsHere = event.cancelBubble || event.currentTarget === window;
      if (passing === event && endsHere && !event.defaultPrevented) listener(event);
    };
    for (const target of path) target.addEventListener(type, last);
    setTimeout(() => {
      for (const target of path) target.removeEventListener(type, last);
    });
  };
  listenForGood(type, followUp);
}
