/*
 * Carries renames and deletions of boards over to the user's favorites, and announces a change
 * only if a favorite was affected.
 */
import { isPlainObject } from "@korvane/protocol";
import { createOperationReport, reportOperationFailure } from "../../../shell/operations/reportOperationFailure.ts";
import { FAVORITE_BOARD_TYPE, notifyFavoritesChanged } from "../../../workbench/favorites/favoritesChanged.ts";

/** For after the board itself has its new name: a failure here costs only the favorite's, and is reported. */
export function renameFavoriteBoard(nodeId: string, name: string): Promise<void> {
  return reportingFailure("renameFavorite", async () => {
    const favorites = await window.favoritesAPI.list(FAVORITE_BOARD_TYPE);
    const favorite = favorites.find(({ itemId }) => itemId === nodeId);
    if (!favorite) return;
    // The favorite's other data is kept; data that isn't a plain object is replaced by the name
    // alone.
    const data = isPlainObject(favorite.data) ? favorite.data : {};
    await window.favoritesAPI.add(FAVORITE_BOARD_TYPE, nodeId, { ...data, name });
    notifyFavoritesChanged();
  });
}

/** For after the boards themselves are gone. */
export function removeFavoriteBoards(nodeIds: string[]): Promise<void> {
  return reportingFailure("removeFavorites", async () => {
    const removals = nodeIds.map(async (nodeId) => {
      const isFavorite = await window.favoritesAPI.isFavorite(FAVORITE_BOARD_TYPE, nodeId);
      if (isFavorite) await window.favoritesAPI.remove(FAVORITE_BOARD_TYPE, nodeId);
      return isFavorite;
    });
    // One notice for the whole deletion, sent after the removals have finished, so that listeners
    // don't read a list that is half done.
    if ((await Promise.all(removals)).some(Boolean)) notifyFavoritesChanged();
  });
}

/**
 * Turns a failure into a report and resolves. A rejection would reach the tree mutation that
 * awaits this work, and show a change that succeeded as failed.
 */
async function reportingFailure(operation: string, work: () => Promise<void>): Promise<void> {
  await work().catch((error) => reportOperationFailure(error, createOperationReport("analysis", operation)));
}
