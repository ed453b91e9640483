import { isElement, isText } from "#shared/shownTree.page.ts";
import type { Change } from "./pageAnswers.ts";

const WORDS = new Intl.Segmenter(undefined, { granularity: "word" });

interface Letter {
  letter: string;
  place: [Node, number];
}

/**
 * What a text editor holds, each line once. The browser's own `innerText` puts an empty line between paragraphs, and typed
 * back, each would become a paragraph more.
 */
export function editorLines(editor: Element): string {
  const letters = lettersIn(editor).map(({ letter }) => letter);
  return letters.join("").replace(/\n$/, "");
}

/** What has to change for the editor to hold the text, the last first. The rest keeps its looks. */
export function findChanges(editor: Element, text: string): Change[] {
  const held = editorLines(editor).split("\n");
  const wanted = text.split("\n");
  const changes: Change[] = [];
  /** Of the break before the next line. */
  let place = -1;
  const change = (old: string[], fresh: string[]) => {
    changes.unshift(...changeBetween(wordsOf(old), wordsOf(fresh), place));
    place += lengthOf(wordsOf(old));
  };
  while (held.length > 0 || wanted.length > 0) {
    const kept = held.findIndex((line) => wanted.includes(line));
    const old = held.splice(0, kept < 0 ? held.length : kept);
    const fresh = wanted.splice(0, kept < 0 ? wanted.length : wanted.indexOf(held[0] ?? ""));
    if (old.length === fresh.length) for (const line of old) change([line], fresh.splice(0, 1));
    else change(old, fresh);
    change(held.splice(0, 1), wanted.splice(0, 1));
  }
  return changes;
}

function changeBetween(old: string[], fresh: string[], place: number): Change[] {
  const shorter = Math.min(old.length, fresh.length);
  let [before, after] = [0, 0];
  while (before < shorter && old[before] === fresh[before]) before++;
  while (after < shorter - before && old.at(-1 - after) === fresh.at(-1 - after)) after++;
  const from = place + lengthOf(old.slice(0, before));
  const to = from + lengthOf(old.slice(before, old.length - after));
  const text = fresh.slice(before, fresh.length - after).join("");
  if (from === to && text === "") return [];
  // No break comes before the first line, so the one after it comes or goes instead.
  return from < 0 ? [{ from: 0, to: to + 1, text: text && `${text.slice(1)}\n` }] : [{ from, to, text }];
}

/** Each line comes with the break before it. */
const wordsOf = (lines: string[]) =>
  lines.flatMap((line) => ["\n", ...Array.from(WORDS.segment(line), ({ segment }) => segment)]);
const lengthOf = (words: string[]) => [...words.join("")].length;

export function selectLetters(editor: Element, { from, to }: Change): void {
  const letters = lettersIn(editor);
  const [start, end] = [letters[from], letters[to]];
  if (start && end) getSelection()?.setBaseAndExtent(...start.place, ...end.place);
  else getSelection()?.selectAllChildren(editor);
}

/** With the end of each line. */
function lettersIn(editor: Element): Letter[] {
  const letters: Letter[] = [];
  /** Also of an empty line, which holds a mere break. */
  let hasContent = false;
  let end: Letter["place"] = [editor, 0];
  /** The last letter is a blank that isn't shown if the line ends here. To delete it would take the letter before it. */
  let hasBlank = false;
  const endLine = () => {
    if (hasBlank) end = letters.pop()?.place ?? end;
    if (hasContent) letters.push({ letter: "\n", place: end });
    hasContent = hasBlank = false;
  };
  const read = (element: Element) => {
    const { display, userSelect, whiteSpaceCollapse } = getComputedStyle(element);
    // Some show there what is to be written, or a handle beside each paragraph. A paragraph that can be dragged is text.
    if (display === "none" || (userSelect === "none" && !element.matches(":read-write"))) return;
    const isBlock = !/^(inline|contents|ruby)/.test(display);
    if (isBlock) endLine();
    // Many editors keep an unseen letter in an empty line.
    const [parts, blank] =
      whiteSpaceCollapse === "collapse" ? [/[ \t\n]+|[^\u200b\ufeff]/gu, " "] : [/[^\u200b\ufeff]/gu, "$&"];
    for (const [at, node] of element.childNodes.entries()) {
      if (node.nodeName === "BR") {
        if (!hasContent) end = [element, at];
        hasContent = true;
        endLine();
      } else if (isElement(node)) read(node);
      // What stands between two paragraphs of the source isn't shown.
      else if (isText(node) && (hasContent || /[^ \t\n]/.test(node.data))) {
        for (const { 0: part, index } of node.data.matchAll(parts)) {
          letters.push({ letter: part.replace(/[ \t\n]+/, blank), place: [node, index] });
          hasBlank = blank === " " && /[ \t\n]/.test(part);
        }
        end = [node, node.data.length];
        hasContent = true;
      }
    }
    if (isBlock) endLine();
  };
  read(editor);
  endLine();
  return letters;
}
