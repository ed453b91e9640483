const KEY = Symbol.for("korvane.typing");

interface Typing {
  isAgents: boolean;
  /** All that the browser could take back in this document. */
  isAllAgents: boolean;
  /** Since the agent typed last. */
  isPressed?: boolean;
  /** The person has pressed a key or the mouse here since the agent took the focus or pressed something. */
  isInUse?: boolean;
  /** The field that the agent has filled in without the focus, until it is left. */
  beside?: { field: Element; leave(): void };
}

const canUndo = () => document.queryCommandEnabled("undo");

/** To be called before the agent types something in this page, and after. */
export function noteAgentTyping(isAgents: boolean): void {
  Object.assign(followTyping(), isAgents ? { isAgents, isPressed: false, isInUse: false } : { isAgents });
}

/** From the agent's first look on. */
export function followTyping(): Typing {
  const known: Typing | undefined = Reflect.get(document, KEY);
  if (known) return known;
  const typing: Typing = { isAgents: false, isAllAgents: !canUndo(), isInUse: canUndo() };
  Reflect.set(document, KEY, typing);
  // A tick or a choice is no text, and may be the agent's click.
  const noteOthers = (event: Event) => {
    if (event.isTrusted && event instanceof InputEvent && !typing.isAgents) typing.isAllAgents = false;
  };
  addEventListener("input", noteOthers, { capture: true });
  addEventListener("pointerdown", () => Object.assign(typing, { isPressed: true, isInUse: true }), { capture: true });
  const noteKey = ({ isTrusted, altKey, ctrlKey, metaKey }: KeyboardEvent) => {
    // A shortcut may lead to another window.
    if (isTrusted && !altKey && !ctrlKey && !metaKey) typing.isInUse = true;
  };
  addEventListener("keydown", noteKey, { capture: true });
  return typing;
}

/** Whoever presses something after the agent has typed either leaves its field by that or wants to go on in it. */
export function isStillAgents(): boolean {
  const typing: Typing | undefined = Reflect.get(document, KEY);
  return typing?.isPressed === false && !personHasTyped();
}

/** Whether the person has typed something here that the browser could still take back. */
export function personHasTyped(): boolean {
  const typing: Typing | undefined = Reflect.get(document, KEY);
  return canUndo() && !typing?.isAllAgents;
}
