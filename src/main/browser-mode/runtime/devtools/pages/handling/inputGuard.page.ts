import { isOurPress } from "./pressByScript.page.ts";

const KEY = Symbol.for("korvane.inputGuard");
/** Nothing of an input comes before these, and nothing follows the others. */
const BEGINNINGS = ["pointerdown", "keydown"];
const ENDS = ["click", "auxclick", "contextmenu"];
const EVENTS = [...BEGINNINGS, "mousedown", "pointerup", "mouseup", ...ENDS, "keypress", "keyup"];

interface Guard {
  refusal?: string;
  /** What the button went down on. */
  pressed?: EventTarget | null;
  /** It has come up there, too, or clicked. */
  isOver?: boolean;
  listening: AbortController;
}

/** The page may change between the aim and the input, and by a press. What `check` then refuses is kept from the page. */
export function guardInput(check: (target: EventTarget | null, isEnd: boolean) => void): void {
  endGuard();
  const guard: Guard = { listening: new AbortController() };
  Reflect.set(document, KEY, guard);
  const judge = (event: Event) => {
    if (!event.isTrusted && !isOurPress(event)) return;
    if (event.type === "pointerdown") Object.assign(guard, { pressed: event.target, isOver: false });
    // Many choices are made as the button comes up, and have gone by the click.
    if (ENDS.includes(event.type) && !guard.refusal && guard.isOver && isGone(guard)) return;
    guard.isOver ||= ENDS.includes(event.type) || (event.type === "pointerup" && event.target === guard.pressed);
    try {
      if (!guard.refusal && [...BEGINNINGS, ...ENDS].includes(event.type))
        check(event.target, ENDS.includes(event.type));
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
  if (guard?.refusal || !guard || guard.isOver || !isGone(guard)) return guard?.refusal;
  return "the page drew this anew under the press, so no click may have come of it; take a new look before you repeat it";
}

const isGone = ({ pressed }: Guard) => pressed instanceof Element && !pressed.isConnected;
