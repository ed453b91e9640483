/**
 * A pasted text, unlike somebody's mail or what an address says: a single word such as a name, an amount or "RE/2026/7".
 * Chinese has no spaces between its words.
 */
export const givesNoOrders = (text: string) => /^#?[\w.,'&@$%+-]*(?:\/\d+)*$/.test(text.trim());
