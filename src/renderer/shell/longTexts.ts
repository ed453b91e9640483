import { type RefObject, useEffect } from "react";
import { translate } from "../i18n/i18n.ts";
import { toast } from "../ui-kit/feedback/toast.ts";
import { useLatest } from "../ui-kit/useLatest.ts";

/** Gives the text of what is selected in the box, or will; undefined leaves it to the browser. */
export type CopyPart = (box: HTMLElement, selected: Range) => string | Promise<string> | undefined;

const LONG_TEXT = "[data-long-text]";
const FIELD = "input, textarea, [contenteditable=true]";
/** Ctrl+A in one of these selects no text outside it. */
const PLACE = "[role=dialog], [data-slot=thread], [data-slot=file-viewer]";

const copies = new Map<Element, CopyPart>();

/** Only what is near the window is in the page, so the browser could neither select nor copy all of it. */
export function useLongText(boxRef: RefObject<HTMLElement | null>, copyPart: CopyPart | undefined): void {
  const latest = useLatest(copyPart);
  const isLongText = copyPart !== undefined;
  useEffect(() => {
    const box = boxRef.current;
    if (!box || !isLongText) return;
    copies.set(box, (...selection) => latest.current?.(...selection));
    return () => void copies.delete(box);
  }, [boxRef, latest, isLongText]);
}

/** For the page's root. From now on, texts are selected and copied whole. Returns the function that ends it. */
export function followSelection(): () => void {
  const ending = new AbortController();
  const listening = { signal: ending.signal };
  document.addEventListener("keydown", selectAll, listening);
  document.addEventListener("copy", copySelected, listening);
  document.addEventListener("dragstart", dragSelected, listening);
  return () => ending.abort();
}

/** Ctrl+A takes the text in which somebody reads, or else the one on screen. */
function selectAll(event: KeyboardEvent): void {
  const { key, ctrlKey, metaKey, defaultPrevented } = event;
  const focused = event.target as HTMLElement;
  if (key.toLowerCase() !== "a" || !(ctrlKey || metaKey) || defaultPrevented || focused.closest(FIELD)) return;
  // Not every text takes the focus when it is clicked.
  const clicked = focused === document.body ? elementOf(getSelection()?.anchorNode) : undefined;
  const used = clicked ?? focused;
  const place = used.closest(PLACE) ?? document.body;
  const text = used.closest(LONG_TEXT) ?? shownIn(place) ?? place;
  event.preventDefault();
  getSelection()?.setBaseAndExtent(text, 0, text, text.childNodes.length);
}

function copySelected(event: ClipboardEvent): void {
  if ((event.target as HTMLElement).closest(FIELD)) return;
  const text = selectedText();
  if (text === undefined) {
    // Rows that are placed one by one would lie on top of each other in a mail. With this they follow each other.
    document.body.dataset.copying = "";
    requestAnimationFrame(() => delete document.body.dataset.copying);
    return;
  }
  event.preventDefault();
  const isThere = typeof text === "string";
  // What was copied before must not be pasted for it.
  event.clipboardData?.setData("text/plain", isThere ? text : "");
  if (isThere) return;
  const copy = navigator.clipboard.write([new ClipboardItem({ "text/plain": text })]);
  copy.catch(() => toast.error(translate("copyFailedPleaseTryAgain")));
}

function dragSelected(event: DragEvent): void {
  // A picture or a link goes as what it is.
  const text = (event.target as HTMLElement).draggable ? undefined : selectedText();
  if (text === undefined) return;
  event.dataTransfer?.clearData();
  if (typeof text === "string") event.dataTransfer?.setData("text/plain", text);
  // It would come too late.
  else event.preventDefault();
}

function selectedText(): ReturnType<CopyPart> {
  const selection = getSelection();
  if (!selection || selection.isCollapsed) return undefined;
  const selected = selection.getRangeAt(0);
  const around = elementOf(selected.commonAncestorContainer);
  const box = around?.closest<HTMLElement>(LONG_TEXT) ?? (around && shownIn(around, selected));
  return box ? copies.get(box)?.(box, selected) : undefined;
}

function elementOf(node: Node | null | undefined): Element | null | undefined {
  return node instanceof Element ? node : node?.parentElement;
}

function shownIn(place: Element, selected?: Range): HTMLElement | undefined {
  const texts = [...place.querySelectorAll<HTMLElement>(LONG_TEXT)];
  return texts.find((text) => text.checkVisibility() && (!selected || selected.intersectsNode(text)));
}
