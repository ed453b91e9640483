const TEXT_FIELDS = "input, textarea, [contenteditable=true]";
const WITHOUT_USE = ":disabled, [hidden] *, [data-closed], [data-closed] *";

export interface FieldPlace {
  name: string;
  /** Among the fields of this name. */
  index: number;
  count: number;
  selection: [start: number, end: number] | undefined;
  /** In a text with markup: the way from the field down to the cursor, by child numbers, and the offset there. */
  cursor: number[] | undefined;
}

let stopWaiting: (() => void) | undefined;

/** Somebody was typing in a field that has gone, and will come back. Nothing else may take the focus meanwhile. */
const isFieldAwaited = (): boolean => stopWaiting !== undefined;

/** Nothing has the focus, or what had it can't take keys any more, like the item of a menu that is fading out. */
export function isFocusFree(): boolean {
  const focused = document.activeElement;
  return !isFieldAwaited() && (!focused || focused === document.body || focused.matches(WITHOUT_USE));
}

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
  return { name, index: namesakes.indexOf(field), count: namesakes.length, selection, cursor: cursorIn(field) };
}

/** Hands the focus back to the field, now or when it can be used again, unless the user has gone elsewhere by then. */
export function awaitField(place: FieldPlace): void {
  stopWaiting?.();
  const ending = new AbortController();
  let typed = "";
  const stop = () => {
    ending.abort();
    observer.disconnect();
    stopWaiting = undefined;
  };
  const tryToReturn = () => {
    if (!returnTo(place)) return false;
    stop();
    if (typed) document.execCommand("insertText", false, typed);
    return true;
  };
  const observer = new MutationObserver(tryToReturn);
  stopWaiting = stop;
  if (tryToReturn()) return;
  observer.observe(document.body, { subtree: true, childList: true, attributeFilter: ["disabled", "contenteditable"] });
  const whileWaiting = { capture: true, signal: ending.signal };
  for (const event of ["focusin", "pointerdown"]) document.addEventListener(event, stop, whileWaiting);
  const keep = (event: KeyboardEvent) => {
    if (event.key.length > 1 || event.ctrlKey || event.metaKey || event.altKey) return;
    event.preventDefault();
    typed += event.key;
  };
  document.addEventListener("keydown", keep, whileWaiting);
}

/** Never to a field that might be another one: what is typed next would go astray. */
function returnTo({ name, index, count, selection, cursor }: FieldPlace): boolean {
  const namesakes = fieldsOnShow(name);
  const field = namesakes.length === count ? namesakes[index] : undefined;
  if (!field || field.matches(":disabled")) return false;
  field.focus({ preventScroll: true });
  if (selection) (field as HTMLInputElement).setSelectionRange(...selection);
  if (cursor) putCursor(field, cursor);
  return true;
}

function cursorIn(field: HTMLElement): number[] | undefined {
  const { focusNode, focusOffset = 0 } = document.getSelection() ?? {};
  if (!field.isContentEditable || !focusNode || !field.contains(focusNode)) return undefined;
  const path = [focusOffset];
  for (let node: Node = focusNode; node !== field && node.parentNode; node = node.parentNode) {
    path.unshift([...node.parentNode.childNodes].indexOf(node as ChildNode));
  }
  return path;
}

function putCursor(field: HTMLElement, path: number[]): void {
  let node: Node | undefined = field;
  for (const index of path.slice(0, -1)) node = node?.childNodes[index];
  const length = node instanceof Text ? node.length : node?.childNodes.length;
  if (node) document.getSelection()?.collapse(node, Math.min(path.at(-1) ?? 0, length ?? 0));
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
