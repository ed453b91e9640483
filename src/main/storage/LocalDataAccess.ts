import type { Database } from "@korvane/db";
import { AppContext, check, isSameContext } from "@korvane/protocol";
import type { WriteGate } from "../app/lifecycle/WriteGate.ts";

/** What the channels of the local stores work with. */
export interface LocalDataAccess {
  database: Database;
  writeGate: WriteGate;
  getReadyContext(): AppContext | null;
}

/** The ready context, when it is the one that a page names. A page may still be showing the company before. */
export function readyContextNamed(access: LocalDataAccess, scope: unknown): AppContext | null {
  const named = check(AppContext, scope);
  return named.ok && isSameContext(named.value, access.getReadyContext()) ? named.value : null;
}
