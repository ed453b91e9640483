import type { Events, Preventable } from "./api/events.ts";

type EventMap = { [event: string]: unknown[] };

/** Typed events for Node and pages alike. Listeners run in the order in which they were added. */
export class Emitter<M extends EventMap> implements Events<M> {
  // A list is replaced, never changed, so a listener may add or remove listeners while it is called.
  readonly #listeners: { [K in keyof M]?: readonly ((...args: M[K]) => void)[] } = Object.create(null);

  on<K extends keyof M>(event: K, listener: (...args: M[K]) => void): void {
    this.#listeners[event] = [...(this.#listeners[event] ?? []), listener];
  }

  off<K extends keyof M>(event: K, listener: (...args: M[K]) => void): void {
    const listeners = this.#listeners[event] ?? [];
    const index = listeners.lastIndexOf(listener);
    if (index >= 0) this.#listeners[event] = listeners.toSpliced(index, 1);
  }

  emit<K extends keyof M>(event: K, ...args: M[K]): void {
    for (const listener of this.#listeners[event] ?? []) listener(...args);
  }

  isHeard(event: keyof M): boolean {
    return Boolean(this.#listeners[event]?.length);
  }
}

/** Lets `ask` emit a preventable event, and tells whether nobody prevented it. */
export function isAllowed(ask: (event: Preventable) => void): boolean {
  let allowed = true;
  ask({
    preventDefault() {
      allowed = false;
    },
  });
  return allowed;
}
