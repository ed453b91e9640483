const KEY = Symbol.for("korvane.typing");

interface Typing {
  /** The agent is typing or pressing just now. */
  isAgents: boolean;
  hasPersonTyped: boolean;
  /** The fields in which the person has typed since the agent's last look. */
  unread: Set<EventTarget | null>;
  /** To where the person was writing before the agent took the focus. */
  goBack?(): void;
}

const canUndo = () => document.queryCommandEnabled("undo");

/** From the agent's first look on. What could be taken back before that is the person's. */
export function followTyping(): Typing {
  const known: Typing | undefined = Reflect.get(document, KEY);
  if (known) return known;
  const typing: Typing = { isAgents: false, hasPersonTyped: canUndo(), unread: new Set() };
  Reflect.set(document, KEY, typing);
  // A tick or a choice is no text, and may be the agent's click.
  const noteOthers = (event: Event) => {
    if (!event.isTrusted || !(event instanceof InputEvent) || typing.isAgents) return;
    typing.hasPersonTyped = true;
    typing.unread.add(event.composedPath()[0] ?? null);
  };
  addEventListener("input", noteOthers, { capture: true });
  // Not before they go on: what the agent has opened, such as a menu, would close as it loses the focus.
  const goOn = ({ type, isTrusted }: Event) => {
    if (!isTrusted || typing.isAgents) return;
    const { goBack } = typing;
    typing.goBack = undefined;
    if (type === "keydown") goBack?.();
  };
  for (const type of ["keydown", "pointerdown"]) addEventListener(type, goOn, { capture: true });
  return typing;
}

/** For when the agent begins to type or press. */
export function takeFocusOver(): void {
  const typing = followTyping();
  typing.isAgents = true;
  typing.goBack ??= wayBackTo(personHasTyped() ? focusedElement() : null);
}

/** Also within a component. */
export function focusedElement({ activeElement }: DocumentOrShadowRoot = document): HTMLElement | null {
  return activeElement?.shadowRoot ? focusedElement(activeElement.shadowRoot) : (activeElement as HTMLElement | null);
}

function wayBackTo(field: HTMLElement | null): () => void {
  // Only an editor loses its cursor. A range also follows what becomes of the text.
  const selection = field?.isContentEditable ? getSelection() : null;
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  return () => {
    const focused = focusedElement();
    if (focused === field) return;
    // Whoever scrolls by the space bar would press the agent's button again.
    if (!document.queryCommandEnabled("insertText")) focused?.blur();
    field?.focus({ preventScroll: true });
    if (!range) return;
    selection?.removeAllRanges();
    selection?.addRange(range);
  };
}

/** Whether the person has typed something here that the browser could still take back. */
export const personHasTyped = () => canUndo() && Reflect.get(document, KEY)?.hasPersonTyped !== false;
