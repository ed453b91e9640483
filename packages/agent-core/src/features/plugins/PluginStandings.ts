import { checked, openRecord, PluginState, z } from "@korvane/protocol";
import type { Sql } from "../../ground/store/Sql.ts";
import { orNull } from "../../ground/store/storedFields.ts";

const SetupKind = z.enum(["install", "update", "authorize"]);
export type SetupKind = z.infer<typeof SetupKind>;

/** What a company remembers of a plugin. The fallbacks are those of one that was never installed. */
const Standing = openRecord({
  state: PluginState.catch("not_installed"),
  enabled: z.boolean().catch(false),
  installedAt: z.number().catch(0),
  authorizedUntil: orNull(z.number()),
  /** The one setup that may move the state on, and the logical turn that it belongs to. */
  setup: orNull(openRecord({ kind: SetupKind, turnId: z.string() })),
  /** Kept when that setup is over. */
  lastSetupTurnId: orNull(z.string()),
});
export type Standing = z.infer<typeof Standing>;

export class PluginStandings {
  constructor(private readonly sql: Sql) {}

  of(name: string): Standing {
    const row = this.sql.first<{ standing: string }>("SELECT standing FROM plugin WHERE name = ?", name);
    return checked(Standing, row ? JSON.parse(row.standing) : {});
  }

  change(name: string, changes: Partial<Standing>): void {
    this.sql.run("INSERT OR REPLACE INTO plugin VALUES (?, ?)", name, JSON.stringify({ ...this.of(name), ...changes }));
  }
}
