/*
 * Keeps picked paths in memory under random ids, each for one purpose and for 30 minutes. Both
 * issuing and resolving first drop what has expired, so no timer is needed.
 */
import { randomUUID } from "node:crypto";
import { basename, resolve } from "node:path";
import type { BackupPathToken } from "#shared/dataTransfer/backupImport.ts";

type TokenKind = "export" | "import";

const LIFETIME_MS = 30 * 60_000;

/** Stands for the files that the user has picked: a page gets an id and a name, and can't name a path itself. */
export class BackupPathTokens {
  private readonly paths = new Map<string, { kind: TokenKind; path: string; expiresAt: number }>();

  constructor(private readonly now: () => number) {}

  issue(kind: TokenKind, path: string): BackupPathToken {
    if (path.trim() === "") throw invalidLocation();
    this.dropExpired();
    const id = randomUUID();
    this.paths.set(id, { kind, path: resolve(path), expiresAt: this.now() + LIFETIME_MS });
    return { id, displayName: basename(path) };
  }

  /**
   * An id that is unknown, expired or of the other kind gives the same error. Resolving neither
   * uses up a token nor prolongs it.
   */
  resolve(kind: TokenKind, id: string): string {
    this.dropExpired();
    const token = this.paths.get(id);
    if (token?.kind !== kind) throw invalidLocation();
    return token.path;
  }

  private dropExpired(): void {
    // A token is gone at the very millisecond of its expiry. A Map allows deletion while it is
    // iterated.
    for (const [id, { expiresAt }] of this.paths) if (expiresAt <= this.now()) this.paths.delete(id);
  }
}

function invalidLocation(): Error {
  return Object.assign(new Error("Selected backup location is invalid"), { code: "BACKUP_LOCATION_INVALID" });
}
