/**
 * Whether a pasted text is a single word, such as an order's number or an address. Only Latin ones count: in Chinese, a
 * whole order has no spaces.
 */
export const givesNoOrders = (text: string) => /^[!-~]*$/.test(text.trim());
