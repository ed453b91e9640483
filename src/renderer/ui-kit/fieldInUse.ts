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

/** The cursor is in a text that has been begun. */
export function isTextInUse(): boolean {
  const field = document.activeElement as HTMLInputElement;
  return isFieldInUse() && Boolean(field.value ?? field.textContent);
}

export interface FieldInUse {
  /** Once it is drawn anew, and never one that might be another: what is typed next would go astray. */
  find(): HTMLElement | undefined;
  putCursor(found: HTMLElement): void;
}

export function rememberFieldInUse(): FieldInUse | null {
  const field = document.activeElement;
  if (!(field instanceof HTMLElement) || !field.matches(FIELDS)) return null;
  const name = nameOf(field);
  const namesakes = () => [...document.querySelectorAll<HTMLElement>(FIELDS)].filter((it) => nameOf(it) === name);
  const [index, count] = [namesakes().indexOf(field), namesakes().length];
  const find = () => (namesakes().length === count ? namesakes()[index] : undefined);
  return { find, putCursor: rememberCursor(field) };
}

function rememberCursor(field: HTMLElement): FieldInUse["putCursor"] {
  const { selectionStart: start = null, selectionEnd: end = null } = field as Partial<HTMLInputElement>;
  if (start !== null) return (found) => (found as HTMLInputElement).setSelectionRange(start, end);
  const { focusNode = null, focusOffset = 0 } = getSelection() ?? {};
  // In a text with markup: the way from the field down to the cursor, by child numbers.
  const path: number[] = [];
  for (let node = focusNode; node?.parentNode && node !== field; node = node.parentNode)
    path.unshift([...node.parentNode.childNodes].indexOf(node as ChildNode));
  return (found) => {
    const node = path.reduce<Node>((parent, index) => parent.childNodes[index] ?? parent, found);
    const length = node instanceof Text ? node.length : node.childNodes.length;
    getSelection()?.collapse(node, Math.min(focusOffset, length));
  };
}

/** Hands the focus back to the field, now or when it can be used again, unless the user has gone elsewhere by then. */
export function awaitField({ find, putCursor }: FieldInUse): void {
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
    putCursor(field);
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
