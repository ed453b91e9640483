/**
 * Equal columns for the cards and their placeholders: at most four, since three gaps of 16px cost
 * each column 12px, and fewer once a column would fall below 200px.
 */
export const TEMPLATE_GRID = "grid grid-cols-[repeat(auto-fill,minmax(max(200px,calc(25%-12px)),1fr))] gap-4";
