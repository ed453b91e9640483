/** What a dialog's field shows at once. A Chinese character takes as much as two letters. */
const SHOWN = /^(?:[\u2e80-\u{10ffff}]|[^\u2e80-\u{10ffff}]{1,2}){0,36}/u;

/**
 * By the heading with which its text begins, else by its file. Others may have written both, and the agent takes a board's
 * name for the user's own word: so nothing of it may lie out of the user's sight.
 */
export function boardNameOf(markdown: string, file: string): string {
  const [, heading = file] = /^# +(\S.*)/.exec(markdown.trimStart()) ?? [];
  return SHOWN.exec(heading)?.[0].trim() ?? "";
}
