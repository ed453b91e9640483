/** As many columns as have room for a card with an icon, a name and a state. */
export const CARD_GRID = "grid grid-cols-[repeat(auto-fill,minmax(min(300px,100%),1fr))] gap-x-4 gap-y-2";
