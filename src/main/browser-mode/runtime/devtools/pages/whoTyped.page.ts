const KEY = Symbol.for("korvane.typing");

interface Typing {
  isAgents: boolean;
  /** All that the browser could take back in this document. */
  isAllAgents: boolean;
}

const canUndo = () => document.queryCommandEnabled("undo");

/** To be called before the agent types something in this page, and after. */
export function noteAgentTyping(isAgents: boolean): void {
  followTyping().isAgents = isAgents;
}

/** From the agent's first look on. */
export function followTyping(): Typing {
  const known: Typing | undefined = Reflect.get(document, KEY);
  if (known) return known;
  const typing: Typing = { isAgents: false, isAllAgents: !canUndo() };
  Reflect.set(document, KEY, typing);
  // A tick or a choice is no text, and may be the agent's click.
  const noteOthers = (event: Event) => {
    if (event.isTrusted && event instanceof InputEvent && !typing.isAgents) typing.isAllAgents = false;
  };
  addEventListener("input", noteOthers, { capture: true });
  return typing;
}

/** Whether the person has typed something here that the browser could still take back. */
export function personHasTyped(): boolean {
  const typing: Typing | undefined = Reflect.get(document, KEY);
  return canUndo() && !typing?.isAllAgents;
}
