const FIELDS = ":is(input, textarea, [contenteditable=true]):not([hidden] *)";
const WITHOUT_USE = ":disabled, [hidden] *, [data-closed], [data-closed] *";

/** Somebody was typing in a field that has gone, and will come back. Nothing else may take the focus meanwhile. */
let stopWaiting: (() => void) | undefined;

/** Nothing has the focus, or what had it can't take keys any more, like the item of a menu that is fading out. */
export function isFocusFree(): boolean {
  const focused = document.activeElement;
  return !stopWaiting && (!focused || focused === document.body || focused.matches(WITHOUT_USE));
}

export function isFieldInUse(): boolean {
  return stopWaiting !== undefined || document.activeElement?.matches(`${FIELDS}:not(:disabled)`) === true;
}

export type FindField = () => HTMLElement | undefined;

/** Finds the field in use once it is drawn anew, and never one that might be another: what is typed next would go astray. */
export function rememberFieldInUse(): FindField | null {
  const field = document.activeElement;
  if (!(field instanceof HTMLElement) || !field.matches(FIELDS)) return null;
  const name = nameOf(field);
  const namesakes = () => [...document.querySelectorAll<HTMLElement>(FIELDS)].filter((it) => nameOf(it) === name);
  const [index, count] = [namesakes().indexOf(field), namesakes().length];
  return () => (namesakes().length === count ? namesakes()[index] : undefined);
}

/** Hands the focus back to the field, now or when it can be used again, unless the user has gone elsewhere by then. */
export function awaitField(find: FindField): void {
  stopWaiting?.();
  const ending = new AbortController();
  let typed = "";
  const stop = () => {
    ending.abort();
    observer.disconnect();
    stopWaiting = undefined;
  };
  const tryToReturn = () => {
    const field = find();
    if (!field || field.matches(":disabled")) return;
    stop();
    field.focus({ preventScroll: true });
    getSelection()?.modify("move", "forward", "documentboundary");
    if (typed) document.execCommand("insertText", false, typed);
  };
  const keep = (event: KeyboardEvent) => {
    if (event.key.length > 1 || event.ctrlKey || event.metaKey || event.altKey) return;
    event.preventDefault();
    typed += event.key;
  };
  const observer = new MutationObserver(tryToReturn);
  observer.observe(document.body, { subtree: true, childList: true, attributeFilter: ["disabled", "contenteditable"] });
  const whileWaiting = { capture: true, signal: ending.signal };
  for (const event of ["focusin", "pointerdown"]) document.addEventListener(event, stop, whileWaiting);
  document.addEventListener("keydown", keep, whileWaiting);
  stopWaiting = stop;
  tryToReturn();
}

function nameOf(field: HTMLElement): string {
  const labelIds = field.getAttribute("aria-labelledby")?.split(" ") ?? [];
  const labels = [...((field as HTMLInputElement).labels ?? []), ...labelIds.map((id) => document.getElementById(id))];
  const texts = [field.ariaLabel, field.getAttribute("placeholder"), ...labels.map((label) => label?.textContent)];
  return JSON.stringify([field.tagName, ...texts]);
}
