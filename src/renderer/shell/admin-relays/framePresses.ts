/** The embedded page in which something was pressed last; null when that was one of our own. */
let lastPressed: EventTarget | null = null;

/** Returns the function that ends it. */
export function followPresses(): () => void {
  const ending = new AbortController();
  const note = ({ type, target }: Event) => {
    lastPressed = type === "press-inside" ? target : null;
  };
  // The window's shell tells of the last: the embedded page itself could claim anything.
  for (const type of ["pointerdown", "keydown", "press-inside"]) {
    addEventListener(type, note, { capture: true, signal: ending.signal });
  }
  return () => ending.abort();
}

/** What an embedded page wants by itself may come while the user is writing, and isn't what they want. */
export function wasJustPressed(page: Window): boolean {
  const isLast = lastPressed instanceof HTMLIFrameElement && lastPressed.contentWindow === page;
  return isLast && navigator.userActivation.isActive;
}
