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

/**
 * A list is wanted behind a space, a bracket or a comma, and also right behind Chinese, which has no spaces. All else is
 * part of what stands before it, and so is what follows another such character, as in an address.
 */
const BEGINS_LIST = /(^|[\s\p{Ps}\p{Pi}\p{Script=Han}"'，。、；：！？,;!?])$/u;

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
  const { parent, parentOffset } = state.doc.resolve(position);
  const before = parent.textBetween(0, parentOffset, "\n", " ").split(/\s/).at(-1) ?? "";
  list.setQuery(
    state.doc.textBetween(position + 1, from, "\n", PLACEHOLDER),
    !BEGINS_LIST.test(before) || before.includes(list.trigger),
  );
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
