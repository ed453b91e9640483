/** Without the blanks around it. A tab at its beginning stays: it is an empty first cell, as a table's corner often is. */
export const trimMessage = (text: string) => text.trimEnd().replace(/^[^\S\t]+/, "");
