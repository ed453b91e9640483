import type { EditorState } from "@tiptap/pm/state";

/** A list that opens when its character is typed, and is filtered by what follows. */
export interface TriggeredList {
  readonly trigger: string;
  readonly isOpen: boolean;
  open(): void;
  close(): void;
  setQuery(query: string): void;
}

/** Chips and line breaks count as this one character. */
const PLACEHOLDER = "\ufffc";

/** For every change of the content. */
export function followTrigger(list: TriggeredList, state: EditorState): void {
  const { from, $from } = state.selection;
  if (!list.isOpen) {
    if ($from.nodeBefore?.text?.endsWith(list.trigger)) list.open();
    return;
  }
  const position = lastTriggerPosition(list.trigger, state);
  if (position === undefined) list.close();
  else list.setQuery(state.doc.textBetween(position + 1, from, "\n", PLACEHOLDER));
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
