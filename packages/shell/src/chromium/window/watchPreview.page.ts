import { whenUnhandled } from "../bridge/whenUnhandled.page.ts";
import { listenForGood } from "./listenForGood.page.ts";

const STAYS_INSIDE = /^(about|blob|data|javascript):/;

/** Runs in every previewed document, in a world of its own: its scripts can't speak for the browser there. */
export default function watchPreview(previews: string, tellOfRefusal: () => void): void {
  let hasTold = false;
  listenForGood("securitypolicyviolation", ({ isTrusted, blockedURI }) => {
    if (hasTold || !isTrusted || !/^(http|ws)s?:/.test(blockedURI)) return;
    hasTold = true;
    tellOfRefusal();
  });

  // The frame can follow no other link: it would show an error instead of the document.
  whenUnhandled("click", (event) => {
    const link = event.composedPath().find(isLink);
    const address = link && URL.parse(link instanceof SVGAElement ? link.href.baseVal : link.href, document.baseURI);
    if (!address || address.href.startsWith(previews) || STAYS_INSIDE.test(address.protocol)) return;
    event.preventDefault();
    open(address, "_blank", "noopener");
  });
}

function isLink(node: EventTarget): node is HTMLAnchorElement | HTMLAreaElement | SVGAElement {
  return node instanceof HTMLAnchorElement || node instanceof HTMLAreaElement || node instanceof SVGAElement;
}
