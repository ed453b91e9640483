import { isElement, isText } from "#shared/shownTree.page.ts";
import { type PageReading, readPage, textsIn, wordsOf } from "./readPage.page.ts";

const MAX_LENGTH = 500;
/** What goes sooner isn't read by anybody. */
const READABLE_MS = 500;
const MOST = 50;
const KEY = Symbol.for("korvane.passing");

interface Passing {
  /** What has come since the last look, by the box that has said it. */
  come: Map<Element, string>;
  watching: MutationObserver;
}

/**
 * What has come and gone since the last look, which ends with this one. Pages tell for a few seconds why they haven't saved
 * something, and the agent may think for longer before it looks.
 */
export function takePassed(reading: PageReading): string {
  const passing: Passing | undefined = Reflect.get(document, KEY);
  passing?.watching.disconnect();
  const shown = new Set<Node>([...reading.spans.keys(), ...reading.texts.map(({ source }) => source)]);
  const words = wordsOf(reading.texts);
  // A box that says something else by now is no message that has gone.
  const passed = [...(passing?.come ?? [])].flatMap(([box, text]) =>
    textsIn(box, reading).length > 0 || words.includes(text) ? [] : text,
  );
  Reflect.set(document, KEY, watch(new WeakSet(shown)));
  // A message tells how it ended, after all that a long dialog has said.
  return passed.join(" ").slice(-MAX_LENGTH);
}

function watch(seen: WeakSet<Node>): Passing {
  const come = new Map<Element, string>();
  const note = (news: Node[]) => {
    for (const it of news) {
      const box = isElement(it) ? it : it.parentElement;
      const text = isElement(it) ? wordsOf(readPage(it).texts) : isText(it) && it.data.trim();
      // A text may also go into the page's styles.
      if (box?.checkVisibility() && text && come.size < MOST) come.set(box, text);
    }
  };
  const watching = new MutationObserver((changes) => {
    // What takes the place of something else, such as a clock's time, is no message.
    const replaced = new Set(changes.flatMap(({ removedNodes, target }) => (removedNodes.length > 0 ? target : [])));
    const shown = changes.flatMap(({ type, target, addedNodes }) =>
      type === "attributes" ? target : replaced.has(target) ? [] : [...addedNodes],
    );
    const news = [...new Set(shown)].filter((it) => !seen.has(it));
    if (news.length > 0) setTimeout(note, READABLE_MS, news);
  });
  watching.observe(document, { subtree: true, childList: true, attributeFilter: ["class", "style", "hidden"] });
  return { come, watching };
}
