const FAVORITES_CHANGED = "favorites:changed";

/** The item type under which `favoritesAPI` keeps boards. Their data is `{ name, url }`. */
export const FAVORITE_BOARD_TYPE = "dashboard";

/** After a favorite was added, renamed or removed: every list of them loads again. */
export function notifyFavoritesChanged(): void {
  dispatchEvent(new Event(FAVORITES_CHANGED));
}

export function onDidChangeFavorites(listener: () => void): () => void {
  addEventListener(FAVORITES_CHANGED, listener);
  return () => removeEventListener(FAVORITES_CHANGED, listener);
}
