/*
 * Keeps favourite items per account and company, each with a type, an id and data stored as JSON
 * text. The clock can be passed in, which makes the order of the list predictable.
 */
import type { Database } from "@korvane/db";
import type { FavoriteEntry } from "#shared/localData/storedEntries.ts";
import { IN_SCOPE } from "./mainDatabase.ts";

/**
 * Begins after the verb, so that deleting and looking up name the item by the same condition.
 */
const THE_ITEM = `FROM favorites WHERE ${IN_SCOPE} AND item_type = @itemType AND item_id = @itemId`;

export function createFavoritesStore(database: Database, now: () => number = Date.now) {
  return {
    /** Newest first; of every type when none is given. */
    list(accountId: string, companyId: string, itemType = ""): FavoriteEntry[] {
      // The id settles the order of items added in the same millisecond. Each row's data are
      // parsed, so one damaged row fails the whole list.
      return database
        .prepare<object, FavoriteEntry & { data: string }>(
          `SELECT id, item_type AS itemType, item_id AS itemId, data, created_at AS createdAt FROM favorites
           WHERE ${IN_SCOPE} AND @itemType IN ('', item_type) ORDER BY created_at DESC, id DESC`,
        )
        .all({ accountId, companyId, itemType })
        .map((row) => ({ ...row, data: JSON.parse(row.data) }));
    },
    /** An item that is there already is replaced as a whole, and so moves to the front. */
    add(accountId: string, companyId: string, itemType: string, itemId: string, data: unknown = {}): void {
      // Undefined data become an empty object through the default, as `JSON.stringify(undefined)`
      // would give no text to store.
      database
        .prepare(
          `INSERT OR REPLACE INTO favorites (account_id, company_id, item_type, item_id, data, created_at)
           VALUES (?, ?, ?, ?, ?, ?)`,
        )
        .run(accountId, companyId, itemType, itemId, JSON.stringify(data), now());
    },
    remove(accountId: string, companyId: string, itemType: string, itemId: string): void {
      // Removing an item that isn't there does nothing.
      database.prepare(`DELETE ${THE_ITEM}`).run({ accountId, companyId, itemType, itemId });
    },
    isFavorite(accountId: string, companyId: string, itemType: string, itemId: string): boolean {
      return database.prepare(`SELECT 1 ${THE_ITEM}`).get({ accountId, companyId, itemType, itemId }) !== undefined;
    },
  };
}
