import "@testing-library/jest-dom/vitest";
import { cleanup, configure } from "@testing-library/react";
import { afterEach } from "vitest";
import { keepCursorInText } from "../src/renderer/ui-kit/cursorInText.ts";

afterEach(cleanup);

// As the page's root does.
keepCursorInText();

// On a busy machine the code of a page that is loaded when first shown takes more than the usual second to come.
configure({ asyncUtilTimeout: 10_000 });

// jsdom has no layout. What depends on sizes is tested in the real browser; here the calls only have to exist.
Element.prototype.scrollTo ??= () => {};
Element.prototype.scrollIntoView ??= () => {};
Element.prototype.checkVisibility ??= function () {
  return this.isConnected;
};
globalThis.ResizeObserver ??= class {
  observe() {}
  unobserve() {}
  disconnect() {}
};
globalThis.IntersectionObserver ??= globalThis.ResizeObserver as unknown as typeof IntersectionObserver;

// The pages' browser has this, Node 20 doesn't.
Promise.withResolvers ??= <Value>() => {
  const settlers = {} as PromiseWithResolvers<Value>;
  const promise = new Promise<Value>((resolve, reject) => Object.assign(settlers, { resolve, reject }));
  return { ...settlers, promise };
};
