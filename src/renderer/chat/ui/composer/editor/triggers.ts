import type { EditorState } from "@tiptap/pm/state";

/** A list that opens when its character is typed, and is filtered by what follows. */
export interface TriggeredList {
  readonly trigger: string;
  readonly isOpen: boolean;
  open(): void;
  close(): void;
  /** In a word or an address, as in "and/or", Enter sends unless the user has chosen from the list. */
  setQuery(query: string, isInWord: boolean): void;
}

/** Chinese has no spaces, so a list can be wanted right behind its characters. */
const ENDS_IN_WORD = /(?!\p{Script=Han})[\p{L}\p{N}/:._=-]$/u;

/** Chips and line breaks count as this one character. */
const PLACEHOLDER = "\ufffc";

/** For every change of the content. Only a typed character opens a list: pasted text is just text. */
export function followTrigger(list: TriggeredList, state: EditorState, isTyped: boolean): void {
  const { from, $from } = state.selection;
  if (!list.isOpen) {
    if (!isTyped || !$from.nodeBefore?.text?.endsWith(list.trigger)) return;
    list.open();
  }
  const position = lastTriggerPosition(list.trigger, state);
  if (position === undefined) {
    list.close();
    return;
  }
  const before = state.doc.resolve(position).nodeBefore?.text ?? "";
  list.setQuery(state.doc.textBetween(position + 1, from, "\n", PLACEHOLDER), ENDS_IN_WORD.test(before));
}

/** Where the last such character before the cursor stands. */
export function lastTriggerPosition(trigger: string, { doc, selection: { from } }: EditorState): number | undefined {
  let last: number | undefined;
  doc.nodesBetween(0, from, ({ text }, position) => {
    const index = text?.slice(0, from - position).lastIndexOf(trigger) ?? -1;
    if (index >= 0) last = position + index;
  });
  return last;
}
