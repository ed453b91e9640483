/**
 * A pasted text, unlike somebody's mail: addresses, or a single word such as a number. Chinese has no spaces between its
 * words.
 */
export function givesNoOrders(text: string): boolean {
  const words = text.trim().split(/\s+/);
  return words.every((word) => (words.length === 1 ? /^[!-~]*$/ : /^https?:\/\/[!-~]+$/i).test(word));
}
