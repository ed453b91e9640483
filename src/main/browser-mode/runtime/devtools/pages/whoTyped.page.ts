const KEY = Symbol.for("korvane.typing");
/** Longer than between two letters. Somebody who has gone to the chat takes longer to have the agent do something here. */
const IN_USE_MS = 5000;

interface Typing {
  isAgents: boolean;
  /** All that the browser could take back in this document. */
  isAllAgents: boolean;
  /** By the person, since the agent typed last. */
  isTouched?: boolean;
  /** When the person last pressed a key or the mouse here, unless the agent has done something since. */
  usedAt?: number;
}

const canUndo = () => document.queryCommandEnabled("undo");

/** To be called before the agent types something in this page, and after. */
export function noteAgentTyping(isAgents: boolean): void {
  Object.assign(followTyping(), isAgents ? { isAgents, isTouched: false, usedAt: undefined } : { isAgents });
}

/** From the agent's first look on. */
export function followTyping(): Typing {
  const known: Typing | undefined = Reflect.get(document, KEY);
  if (known) return known;
  const typing: Typing = { isAgents: false, isAllAgents: !canUndo() };
  Reflect.set(document, KEY, typing);
  // A tick or a choice is no text, and may be the agent's click.
  const noteOthers = (event: Event) => {
    if (!event.isTrusted || !(event instanceof InputEvent) || typing.isAgents) return;
    Object.assign(typing, { isAllAgents: false, isTouched: true });
  };
  addEventListener("input", noteOthers, { capture: true });
  addEventListener("pointerdown", () => Object.assign(typing, { isTouched: true, usedAt: performance.now() }), {
    capture: true,
  });
  const noteKey = ({ isTrusted, altKey, ctrlKey, metaKey }: KeyboardEvent) => {
    // A shortcut may lead to another window.
    if (isTrusted && !altKey && !ctrlKey && !metaKey) typing.usedAt = performance.now();
  };
  addEventListener("keydown", noteKey, { capture: true });
  return typing;
}

/** Whether the person is at work here right now. Many are only in a field that they left for the chat. */
export function isInUse(): boolean {
  const { usedAt } = followTyping();
  return usedAt !== undefined && performance.now() - usedAt < IN_USE_MS;
}

/** Whoever presses or types something after the agent has typed either leaves its field by that or wants to go on in it. */
export function isStillAgents(): boolean {
  const typing: Typing | undefined = Reflect.get(document, KEY);
  return typing?.isTouched === false;
}

/** Whether the person has typed something here that the browser could still take back. */
export function personHasTyped(): boolean {
  const typing: Typing | undefined = Reflect.get(document, KEY);
  return canUndo() && !typing?.isAllAgents;
}
