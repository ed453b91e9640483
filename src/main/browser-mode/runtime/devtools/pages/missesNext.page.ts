import { isOurPress } from "./pressByScript.page.ts";

/** Below the time after which the main process gives up on a script. */
export const PATIENCE_MS = 4000;
const END = Symbol.for("korvane.endGuard");
/** In the order in which they come. Nothing but the click follows the release, in the same task. */
const EVENTS = {
  press: ["pointerdown", "mousedown", "pointerup", "mouseup", "click", "auxclick", "contextmenu"],
  release: ["pointerup", "mouseup", "click", "auxclick", "contextmenu"],
  key: ["keydown", "keypress", "keyup"],
};
const RELEASES = ["pointerup", "keyup"];

/** The page may change between the aim and the input. What would land elsewhere is kept from the page, and told. */
export function missesNext(kind: keyof typeof EVENTS, hits: (target: EventTarget | null) => boolean): Promise<boolean> {
  return new Promise((resolve) => {
    const guard = new AbortController();
    let hasMissed = false;
    const end = () => {
      guard.abort();
      resolve(hasMissed);
    };
    const judge = (event: Event) => {
      if (!event.isTrusted && !isOurPress(event)) return;
      if (event.type === EVENTS[kind][0]) hasMissed = !hits(event.target);
      if (!hasMissed) return end();
      resolve(true);
      event.preventDefault();
      event.stopImmediatePropagation();
      if (RELEASES.includes(event.type)) setTimeout(end);
    };
    for (const type of EVENTS[kind]) addEventListener(type, judge, { capture: true, signal: guard.signal });
    const endEarlier = Reflect.get(document, END);
    Reflect.set(document, END, () => {
      endEarlier?.();
      end();
    });
    // A page that is busy meanwhile would otherwise get the end of what it was spared.
    setTimeout(() => hasMissed || end(), PATIENCE_MS);
  });
}

/** For when the input is over: what goes into a frame isn't heard here. */
export function endGuard(): void {
  Reflect.get(document, END)?.();
  Reflect.deleteProperty(document, END);
}
