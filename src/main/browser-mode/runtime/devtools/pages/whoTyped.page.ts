const KEY = Symbol.for("korvane.typing");
/** Longer than between two letters. Somebody who has gone to the chat takes longer to have the agent do something here. */
const IN_USE_MS = 5000;
export const FRAMES = "iframe, frame, embed, object";

interface Typing {
  isAgents: boolean;
  /** All that the browser could take back in this document. */
  isAllAgents: boolean;
  /** When the person last pressed a key or the mouse here, unless the agent has done something since. */
  usedAt?: number;
  agentsPress?: { target: Element | null; at: number };
  /** In the page and its frames, which tell it nothing of what is pressed in them. */
  followPresses(within: Window): void;
}

const canUndo = () => document.queryCommandEnabled("undo");

/** To be called before the agent types something in this page, and after. */
export function noteAgentTyping(isAgents: boolean): void {
  Object.assign(followTyping(), isAgents ? { isAgents, usedAt: undefined } : { isAgents });
}

export function noteAgentPress(target: Element | null): void {
  followTyping().agentsPress = { target, at: performance.now() };
}

/** From the agent's first look on. */
export function followTyping(): Typing {
  const typing: Typing = Reflect.get(document, KEY) ?? beginFollowing();
  typing.followPresses(window);
  return typing;
}

function beginFollowing(): Typing {
  const typing: Typing = { isAgents: false, isAllAgents: !canUndo(), followPresses };
  Reflect.set(document, KEY, typing);
  // A tick or a choice is no text, and may be the agent's click.
  const noteOthers = (event: Event) => {
    if (event.isTrusted && event instanceof InputEvent && !typing.isAgents) typing.isAllAgents = false;
  };
  addEventListener("input", noteOthers, { capture: true });
  const notePress = () => Object.assign(typing, { usedAt: performance.now() });
  const noteKey = ({ isTrusted, altKey, ctrlKey, metaKey }: KeyboardEvent) => {
    // A shortcut may lead to another window.
    if (isTrusted && !altKey && !ctrlKey && !metaKey) typing.usedAt = performance.now();
  };
  // Of a frame that is new, or has been written anew, which ends its listeners.
  const followLoaded = ({ target }: Event) => {
    const { contentWindow } = target as HTMLIFrameElement;
    if (contentWindow) followPresses(contentWindow);
  };
  // What lies in a component is none of the window's frames.
  const followFocused = () => followPresses(innermostFocus(document)?.ownerDocument.defaultView ?? window);
  function followPresses(within: Window): void {
    try {
      within.addEventListener("pointerdown", notePress, { capture: true });
      within.addEventListener("keydown", noteKey, { capture: true });
      within.addEventListener("blur", followFocused);
      within.document.addEventListener("load", followLoaded, { capture: true });
      for (let index = 0; within[index]; index++) followPresses(within[index] as Window);
    } catch {
      // Another website's.
    }
  }
  return typing;
}

/** Whether the person is at work here right now. Many are only in a field that they left for the chat. */
export function isInUse(): boolean {
  const typing: Typing | undefined = Reflect.get(document, KEY);
  // Until the agent's first look the browser knows, for which each look is a press, too.
  if (!typing) return navigator.userActivation.isActive;
  return typing.usedAt !== undefined && performance.now() - typing.usedAt < IN_USE_MS;
}

/**
 * Another website's frame, if the focus is there. Only the browser knows what is pressed in it, and not by whom. So there is
 * none right after the agent has pressed something there.
 */
export function foreignFrameInFocus(): Element | undefined {
  const frame = innermostFocus(document);
  if (!frame?.matches(FRAMES)) return undefined;
  const { target, at = 0 } = followTyping().agentsPress ?? {};
  return target === frame && performance.now() - at < IN_USE_MS ? undefined : frame;
}

/** Also within a component, or a frame of the same website. */
export function innermostFocus({ activeElement }: DocumentOrShadowRoot): Element | null {
  const within = activeElement?.shadowRoot ?? (activeElement as HTMLIFrameElement | null)?.contentDocument;
  return within ? innermostFocus(within) : activeElement;
}

/** Whoever presses something after the agent has typed either leaves its field by that or wants to go on in it. */
export function isStillAgents(): boolean {
  return followTyping().usedAt === undefined;
}

/** Whether the person has typed something here that the browser could still take back. */
export function personHasTyped(): boolean {
  const typing: Typing | undefined = Reflect.get(document, KEY);
  return canUndo() && !typing?.isAllAgents;
}
