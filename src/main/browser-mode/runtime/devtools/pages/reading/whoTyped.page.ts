const KEY = Symbol.for("korvane.typing");

interface Typing {
  /** The agent is typing just now. */
  isAgents: boolean;
  hasPersonTyped: boolean;
}

const canUndo = () => document.queryCommandEnabled("undo");

/** From the agent's first look on. What could be taken back before that is the person's. */
export function followTyping(): Typing {
  const known: Typing | undefined = Reflect.get(document, KEY);
  if (known) return known;
  const typing: Typing = { isAgents: false, hasPersonTyped: canUndo() };
  Reflect.set(document, KEY, typing);
  // A tick or a choice is no text, and may be the agent's click.
  const noteOthers = (event: Event) => {
    if (event.isTrusted && event instanceof InputEvent && !typing.isAgents) typing.hasPersonTyped = true;
  };
  addEventListener("input", noteOthers, { capture: true });
  return typing;
}

/** Whether the person has typed something here that the browser could still take back. */
export const personHasTyped = () => canUndo() && Reflect.get(document, KEY)?.hasPersonTyped !== false;
