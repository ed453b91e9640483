/** The account menu is read like the navigation beside it, so its items are as large. */
export const ACCOUNT_ITEM = "min-h-8 shrink-0 text-sm";
