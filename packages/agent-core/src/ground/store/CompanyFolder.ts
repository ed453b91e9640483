import { createHash } from "node:crypto";
import { join, resolve, sep } from "node:path";
import { isInside } from "@korvane/files";
import type { AppContext } from "@korvane/protocol";
import { mainIdOf, type Session } from "./Session.ts";

/** Valid JSON for "./", in a spelling that `JSON.stringify` never writes, so no text of the user's is taken for it. */
const RELATIVE_MARK = ".\\/";

type Work = Pick<Session, "id" | "parent">;

/** In a session's folder: what the agent writes there is for its own use, and no result. */
export const HELPERS_FOLDER = "helpers";

/** An id becomes a folder's name, so it may hold nothing that leads elsewhere. */
export const isFolderId = (id: string) => /^[A-Za-z0-9][A-Za-z0-9_-]*$/.test(id);

/** Where one account keeps what it has in one company. */
export class CompanyFolder {
  readonly path: string;
  readonly #pathInJson: string;

  constructor(home: string, { accountId, companyId }: AppContext) {
    this.path = resolve(home, "accounts", accountId, "companies", companyId);
    this.#pathInJson = JSON.stringify(this.path + sep).slice(1, -1);
  }

  ofSession(sessionId: string): string {
    return join(this.path, "sessions", folderNameOf(sessionId));
  }

  /** A sub-agent has its own, so that those that work side by side may choose the same names, but within the chat's. */
  ofWork(session: Work): string {
    const folder = this.ofSession(mainIdOf(session));
    return session.parent ? join(folder, folderNameOf(session.id)) : folder;
  }

  ofTask(taskId: string): string {
    return join(this.path, "tasks", folderNameOf(taskId));
  }

  planOf(sessionId: string): string {
    return join(this.ofSession(sessionId), "plan.md");
  }

  isResult(session: Work, path: string): boolean {
    return path !== this.planOf(mainIdOf(session)) && !isInside(join(this.ofWork(session), HELPERS_FOLDER), path);
  }

  /** An import moves the folder, so every path inside it, wherever it stands, is stored relative to it. */
  toStoredJson(value: unknown): string {
    return JSON.stringify(value).replaceAll(this.#pathInJson, RELATIVE_MARK);
  }

  fromStoredJson(json: string): unknown {
    return JSON.parse(json.replaceAll(RELATIVE_MARK, () => this.#pathInJson));
  }
}

/** Our own ids are fit for it; a migrated one may not be. */
const folderNameOf = (id: string) => (isFolderId(id) ? id : createHash("sha256").update(id).digest("hex"));
