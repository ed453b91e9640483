import { CAPTURING_ATTRIBUTE, PAGE_ID_ATTRIBUTE } from "@korvane/protocol";
import { aimAt, missesNextPress } from "./aiming.page.ts";
import { changeOf } from "./elementTraits.page.ts";
import { ELEMENT_INDEX_ATTRIBUTE, type PageActions, pageAddressOf, type SeenElement } from "./pageScriptTerms.ts";
import { refusal } from "./refusal.page.ts";
import { prepareField, readPreparedField } from "./typing.page.ts";

export default {
  setPageIdentity(pageId) {
    const mark = () => {
      if (!document.documentElement) return;
      document.documentElement.setAttribute(PAGE_ID_ATTRIBUTE, pageId);
      observer.disconnect();
    };
    // A document that has only just arrived has no root yet.
    const observer = new MutationObserver(mark);
    observer.observe(document, { childList: true });
    mark();
  },

  requireAddress,

  holdsTypedText() {
    const inFrames = [...document.querySelectorAll("iframe")].map((frame) => frame.contentDocument);
    return [document, ...inFrames].some((page) => page?.queryCommandEnabled("undo"));
  },

  opensTabAt({ x, y }) {
    const link = document.elementFromPoint(x, y)?.closest<HTMLAnchorElement>("a[href]");
    const target = link?.target || document.querySelector<HTMLBaseElement>("base[target]")?.target;
    return Boolean(link) && target?.toLowerCase() === "_blank" && !link?.relList.contains("opener");
  },

  elementPoint(seen) {
    const element = requireSeen(seen);
    return takesFile(element) ? { takesFile: true } : aimAt(element, seen.index);
  },

  missesNextPress: (seen) => missesNextPress(requireSeen(seen), seen.traits.rowHeight),

  prepareField(seen, text) {
    const element = requireSeen(seen);
    return takesFile(element) ? { takesFile: true } : prepareField(element, seen.index, text);
  },

  readPreparedField,

  markCapturing(isCapturing) {
    document.documentElement?.toggleAttribute(CAPTURING_ATTRIBUTE, isCapturing);
  },

  // Instant even where the page asks for smooth scrolling: the next snapshot must not measure a moving page.
  scrollToElement(index) {
    findMarked(index)?.scrollIntoView({ block: "center", inline: "center", behavior: "instant" });
  },

  scrollWindow(deltaX, deltaY) {
    scrollBy({ left: deltaX, top: deltaY, behavior: "instant" });
  },

  /** What stood at the edge stays in view, as with the keyboard's page keys: a bar of the page may cover that strip. */
  scrollByScreen(direction) {
    scrollBy({ top: direction * innerHeight * 0.875, behavior: "instant" });
  },

  visibleText(maxLength) {
    // biome-ignore lint/performance/useDomNodeTextContent: only the text that a user sees is wanted
    return (document.body?.innerText ?? "").slice(0, maxLength ?? undefined);
  },
} satisfies PageActions;

const takesFile = (element: Element) => element.matches("input[type=file]");

function findMarked(index: number): Element | null {
  return document.querySelector(`[${ELEMENT_INDEX_ATTRIBUTE}="${CSS.escape(String(index))}"]`);
}

/** The page may have gone on, or drawn something else into the same element. */
function requireSeen({ url, index, traits }: SeenElement): Element {
  const element = findMarked(index);
  if (!element) throw refusal(`elementIndex ${index} not found`);
  requireAddress(url);
  const change = changeOf(element, traits);
  if (change) throw refusal(`elementIndex ${index} ${change}, and nothing was done; take a new snapshot`);
  return element;
}

function requireAddress(seenUrl: string): void {
  if (pageAddressOf(location.href) === pageAddressOf(seenUrl)) return;
  throw refusal("the tab has gone on to another address since it was last looked at; take a new snapshot");
}
