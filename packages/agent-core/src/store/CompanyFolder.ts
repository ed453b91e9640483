import { isAbsolute, join, relative, resolve, sep } from "node:path";
import type { AppContext } from "@korvane/protocol";

/** An id becomes a folder's name, so it may hold nothing that leads elsewhere. */
export const isFolderId = (id: string) => /^[A-Za-z0-9][A-Za-z0-9_-]*$/.test(id);

export function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** Where one account keeps what it has in one company. */
export class CompanyFolder {
  readonly path: string;

  constructor(home: string, { accountId, companyId }: AppContext) {
    this.path = resolve(home, "accounts", accountId, "companies", companyId);
  }

  ofSession(sessionId: string): string {
    if (!isFolderId(sessionId)) throw new Error("The session id can't name a folder");
    return join(this.path, "sessions", sessionId);
  }

  planOf(sessionId: string): string {
    return join(this.ofSession(sessionId), "plan.md");
  }

  /** An import moves the folder, so paths inside it are stored relative to it. */
  toStored(path: string): string {
    return isAbsolute(path) && isInside(this.path, path) ? relative(this.path, path).replaceAll(sep, "/") : path;
  }

  fromStored(path: string): string {
    return resolve(this.path, path);
  }
}
