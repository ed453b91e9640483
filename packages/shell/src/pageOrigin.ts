/** Where the application's pages seem to come from. It never changes, so their local storage lasts. */
export const PAGE_ORIGIN = "https://app.invalid";
