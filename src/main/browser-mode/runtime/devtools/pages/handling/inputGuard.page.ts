import { ENDS, isOurPress } from "./pressByScript.page.ts";

const KEY = Symbol.for("korvane.inputGuard");
/** Nothing of an input comes before these, and nothing follows the ends. */
const BEGINNINGS = ["pointerdown", "keydown"];
const EVENTS = [...BEGINNINGS, "mousedown", "pointerup", "mouseup", ...ENDS, "keypress", "keyup"];

interface Guard {
  refusal?: string;
  /** Until the button goes up there, or its click comes. */
  pressed?: EventTarget | null;
  listening: AbortController;
}

/** The page may change between the aim and the input, and by a press. What `check` then refuses is kept from the page. */
export function guardInput(check: (target: EventTarget | null, isEnd: boolean) => void): void {
  endGuard();
  const guard: Guard = { listening: new AbortController() };
  Reflect.set(document, KEY, guard);
  const judge = (event: Event) => {
    if (!event.isTrusted && !isOurPress(event)) return;
    // Of a component only itself is told here.
    const [target = null] = event.composedPath();
    if (event.type === "pointerdown") guard.pressed = target;
    // Many choices take an option as the button goes up, and are gone by the click.
    if (ENDS.includes(event.type) || (event.type === "pointerup" && target === guard.pressed)) {
      guard.pressed = undefined;
    }
    try {
      if (!guard.refusal && [...BEGINNINGS, ...ENDS].includes(event.type)) check(target, ENDS.includes(event.type));
    } catch (refused) {
      guard.refusal = Object(refused).message;
    }
    if (!guard.refusal) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  for (const type of EVENTS) addEventListener(type, judge, { capture: true, signal: guard.listening.signal });
}

/** For when the input is over. Gives why it was kept from the page, if it was. */
export function endGuard(): string | undefined {
  const guard: Guard | undefined = Reflect.get(document, KEY);
  guard?.listening.abort();
  Reflect.deleteProperty(document, KEY);
  const isGone = guard?.pressed instanceof Element && !guard.pressed.isConnected;
  const advice = "take a new look before you repeat it";
  return (
    guard?.refusal ??
    (isGone ? `the page drew this anew under the press, so no click may have come of it; ${advice}` : undefined)
  );
}
