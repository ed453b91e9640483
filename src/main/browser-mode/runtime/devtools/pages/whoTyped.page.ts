const KEY = Symbol.for("korvane.typing");
/** Longer than between two letters. Somebody who has gone to the chat takes longer to have the agent do something here. */
const IN_USE_MS = 5000;

interface Typing {
  isAgents: boolean;
  /** All that the browser could take back in this document. */
  isAllAgents: boolean;
  /** When the person last pressed a key or the mouse here, unless the agent has done something since. */
  usedAt?: number;
  /** By the agent. */
  pressedFrameAt?: number;
  /** Ends the listening in the frame that has the focus. */
  inFrame?: AbortController;
}

const canUndo = () => document.queryCommandEnabled("undo");

/** To be called before the agent types something in this page, and after. */
export function noteAgentTyping(isAgents: boolean): void {
  Object.assign(followTyping(), isAgents ? { isAgents, usedAt: undefined } : { isAgents });
}

/** From the agent's first look on. */
export function followTyping(): Typing {
  const typing: Typing = Reflect.get(document, KEY) ?? beginFollowing();
  followFocusedFrame(typing);
  return typing;
}

function beginFollowing(): Typing {
  const typing: Typing = { isAgents: false, isAllAgents: !canUndo() };
  Reflect.set(document, KEY, typing);
  // A tick or a choice is no text, and may be the agent's click.
  const noteOthers = (event: Event) => {
    if (event.isTrusted && event instanceof InputEvent && !typing.isAgents) typing.isAllAgents = false;
  };
  addEventListener("input", noteOthers, { capture: true });
  followPresses(window, typing);
  return typing;
}

function followPresses(within: Window, typing: Typing, signal?: AbortSignal): void {
  const notePress = () => Object.assign(typing, { usedAt: performance.now() });
  const noteKey = ({ isTrusted, altKey, ctrlKey, metaKey }: KeyboardEvent) => {
    // A shortcut may lead to another window.
    if (isTrusted && !altKey && !ctrlKey && !metaKey) typing.usedAt = performance.now();
  };
  within.addEventListener("pointerdown", notePress, { capture: true, signal });
  within.addEventListener("keydown", noteKey, { capture: true, signal });
  const follow = () => followFocusedFrame(typing);
  within.addEventListener("blur", follow, { signal });
  // Another document in the frame begins without listeners.
  within.document.addEventListener("load", follow, { capture: true, signal });
}

/** The page itself hears nothing of what is pressed in a frame, such as an editor's. */
function followFocusedFrame(typing: Typing): void {
  typing.inFrame?.abort();
  typing.inFrame = new AbortController();
  const within = innermostFocus(document)?.ownerDocument.defaultView;
  if (within && within !== window) followPresses(within, typing, typing.inFrame.signal);
}

/** Whether the person is at work here right now. Many are only in a field that they left for the chat. */
export function isInUse(): boolean | undefined {
  const typing: Typing | undefined = Reflect.get(document, KEY);
  // Until the agent's first look the browser knows, for which each look is a press, too.
  if (!typing) return navigator.userActivation.isActive;
  const isRecent = (at = -Infinity) => performance.now() - at < IN_USE_MS;
  if (isRecent(typing.usedAt)) return true;
  // Of another website's frame only the browser knows, and not whether it was the agent.
  const isInFrame = innermostFocus(document)?.matches("iframe, frame");
  return isInFrame && !isRecent(typing.pressedFrameAt) ? undefined : false;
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
