/*
 * Tells whether a board is a favorite, rereads that on each change notice, and offers a toggle
 * that stores the opposite and sends such a notice itself.
 */
import { useEffect, useState } from "react";
import {
  FAVORITE_BOARD_TYPE,
  notifyFavoritesChanged,
  onDidChangeFavorites,
} from "../../../workbench/favorites/favoritesChanged.ts";

interface Board {
  nodeId: string;
  name: string;
  url: string;
}

/** The toggle rejects when nothing has changed. */
export function useBoardFavorite({ nodeId, name, url }: Board) {
  const [favorite, setFavorite] = useState({ nodeId, isFavorite: false });
  // An answer for an earlier node counts as not favorite, until this node's own arrives.
  const isFavorite = favorite.nodeId === nodeId && favorite.isFavorite;

  useEffect(() => {
    // Stops an answer that arrives after cleanup from overwriting the next node's state.
    let isOver = false;
    const read = () =>
      window.favoritesAPI.isFavorite(FAVORITE_BOARD_TYPE, nodeId).then(
        (answer) => isOver || setFavorite({ nodeId, isFavorite: answer }),
        () => {},
      );
    void read();
    const stopListening = onDidChangeFavorites(read);
    return () => {
      isOver = true;
      stopListening();
    };
  }, [nodeId]);

  async function toggle(): Promise<void> {
    if (isFavorite) await window.favoritesAPI.remove(FAVORITE_BOARD_TYPE, nodeId);
    else await window.favoritesAPI.add(FAVORITE_BOARD_TYPE, nodeId, { name, url });
    // Skipped when storing fails. The toggle sets no state itself, so the star changes through a
    // reread.
    notifyFavoritesChanged();
  }

  return { isFavorite, toggle };
}
