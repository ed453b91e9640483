/*
 * Loads the favorite boards for the current session scope and again after each announced change.
 * Stored data is untyped, so every entry is mended into a full board before it reaches the state.
 */
import { useEffect, useState } from "react";
import type { FavoriteEntry } from "#shared/localData/storedEntries.ts";
import { type SessionScope, useSessionScope } from "../../shell/state/sessionScope.ts";
import { FAVORITE_BOARD_TYPE, onDidChangeFavorites } from "./favoritesChanged.ts";

export interface FavoriteBoard {
  nodeId: string;
  name: string;
  url: string;
}

/** The signed-in company's, newest first. */
export function useFavoriteBoards(): FavoriteBoard[] {
  const scope = useSessionScope();
  const [loaded, setLoaded] = useState<{ scope: SessionScope; boards: FavoriteBoard[] }>();

  useEffect(() => {
    if (!scope) return;
    const load = () =>
      window.favoritesAPI.list(FAVORITE_BOARD_TYPE).then(
        (entries) => setLoaded({ scope, boards: entries.map(toFavoriteBoard) }),
        // What is shown stays, until the next change loads the list again.
        () => {},
      );
    void load();
    return onDidChangeFavorites(load);
  }, [scope]);

  // Comparing scopes hides the former company's boards from the first render after a switch,
  // before the effect has run.
  return loaded?.scope === scope ? loaded.boards : [];
}

function toFavoriteBoard({ itemId, data }: FavoriteEntry): FavoriteBoard {
  // `Object` turns null or undefined into an empty object, so destructuring can't throw.
  const { name, url } = Object(data);
  return {
    nodeId: itemId,
    name: (typeof name === "string" && name) || itemId,
    url: typeof url === "string" ? url : "",
  };
}
