/** For the length of one press: the drag that it starts, or is about to, ends when the pointer leaves the strip. */
export function cancelDragOnLeaving(strip: HTMLElement): void {
  const press = new AbortController();
  const { signal } = press;
  // The drag library has no call for this, but its sensor obeys the event.
  const cancel = () => document.dispatchEvent(new Event("pointercancel"));
  const checkPlace = ({ clientX: x, clientY: y }: PointerEvent) => {
    const { left, right, top, bottom } = strip.getBoundingClientRect();
    if (x < left || x > right || y < top || y > bottom) cancel();
  };
  strip.addEventListener("pointerleave", cancel, { signal });
  addEventListener("pointermove", checkPlace, { signal, capture: true });
  for (const end of ["pointerup", "pointercancel"])
    addEventListener(end, () => press.abort(), { signal, capture: true });
}
