/** A board's name, if its text begins with one. */
export const headingOf = (markdown: string) => /^# +(\S.*)/.exec(markdown.trimStart())?.[1]?.trim();
