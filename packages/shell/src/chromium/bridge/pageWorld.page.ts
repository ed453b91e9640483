import { WIRE_GIVEN, WIRE_WANTED, WorldWire } from "./WorldWire.page.ts";

/** Runs in the page's own world before any page code, and puts what the bridge exposes on `window`. */
export default function startPageWorld(): void {
  const takeWire = (event: Event) => {
    if (event instanceof MouseEvent && event.relatedTarget) new WorldWire(event.relatedTarget, "page", define);
  };
  document.addEventListener(WIRE_GIVEN, takeWire, { once: true });
  document.dispatchEvent(new Event(WIRE_WANTED));
}

function define(name: string, api: unknown): void {
  Object.defineProperty(window, name, { value: api, enumerable: true });
}
