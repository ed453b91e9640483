const TEXT_FIELDS = "input, textarea, [contenteditable=true]";
const LONGEST_WAIT_MS = 5000;

export interface FieldPlace {
  name: string;
  /** Among the fields of this name. */
  index: number;
  count: number;
  selection: [start: number, end: number] | undefined;
}

let stopWaiting: (() => void) | undefined;

/** Somebody was typing in a field that has gone, and will come back. Nothing else may take the focus meanwhile. */
export const isFieldAwaited = (): boolean => stopWaiting !== undefined;

export function isFieldInUse(): boolean {
  const focused = document.activeElement;
  return isFieldAwaited() || Boolean(focused?.matches(TEXT_FIELDS) && !focused.matches(":disabled, [hidden] *"));
}

export function placeOfFieldInUse(): FieldPlace | null {
  const field = document.activeElement;
  if (!(field instanceof HTMLElement) || !field.matches(TEXT_FIELDS)) return null;
  const name = nameOf(field);
  const namesakes = fieldsOnShow(name);
  const { selectionStart: start = null, selectionEnd: end = null } = field as Partial<HTMLInputElement>;
  const selection = start === null || end === null ? undefined : ([start, end] as [number, number]);
  return { name, index: namesakes.indexOf(field), count: namesakes.length, selection };
}

/** Hands the focus back to the field, now or when it can be used again, unless the user has gone elsewhere by then. */
export function awaitField(place: FieldPlace): void {
  stopWaiting?.();
  const ending = new AbortController();
  const stop = () => {
    ending.abort();
    observer.disconnect();
    clearTimeout(timer);
    stopWaiting = undefined;
  };
  const tryToReturn = () => returnTo(place) && stop();
  const observer = new MutationObserver(tryToReturn);
  const timer = setTimeout(stop, LONGEST_WAIT_MS);
  stopWaiting = stop;
  if (tryToReturn()) return;
  observer.observe(document.body, { subtree: true, childList: true, attributeFilter: ["disabled", "contenteditable"] });
  for (const event of ["focusin", "pointerdown"]) {
    document.addEventListener(event, stop, { capture: true, signal: ending.signal });
  }
}

/** Never to a field that might be another one: what is typed next would go astray. */
function returnTo({ name, index, count, selection }: FieldPlace): boolean {
  const namesakes = fieldsOnShow(name);
  const field = namesakes.length === count ? namesakes[index] : undefined;
  if (!field || field.matches(":disabled")) return false;
  field.focus({ preventScroll: true });
  if (selection) (field as HTMLInputElement).setSelectionRange(...selection);
  return true;
}

const fieldsOnShow = (name: string): HTMLElement[] =>
  [...document.querySelectorAll<HTMLElement>(TEXT_FIELDS)].filter(
    (field) => !field.matches("[hidden] *") && nameOf(field) === name,
  );

function nameOf(field: HTMLElement): string {
  const labelIds = field.getAttribute("aria-labelledby")?.split(" ") ?? [];
  const labels = [...((field as HTMLInputElement).labels ?? []), ...labelIds.map((id) => document.getElementById(id))];
  const texts = [field.ariaLabel, field.getAttribute("placeholder"), ...labels.map((label) => label?.textContent)];
  return JSON.stringify([field.tagName, ...texts]);
}
