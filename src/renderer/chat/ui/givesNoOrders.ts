/** A pasted text that is a single word, such as an order's number or an address. Chinese has no spaces between its words. */
export const givesNoOrders = (text: string) => /^[!-~]*$/.test(text.trim());
