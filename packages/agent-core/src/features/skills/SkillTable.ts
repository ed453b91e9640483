/*
 * Keeps the switches of skills, the synced versions and the time of each source's last success in
 * three SQL tables. A switch is stored only while it is off, so a skill without a row is on. No
 * method opens a transaction or touches a file, so callers decide in which order files and rows
 * change.
 */
import type { Sql } from "../../ground/store/Sql.ts";

export interface SyncedSkill {
  source: string;
  code: string;
  sha256: string;
}

/** Stands for every skill of a source. No skill has this name. */
export const WHOLE_SOURCE = "";

/** What the skills' files don't say: which are switched off, and which version a sync has brought. */
export class SkillTable {
  constructor(private readonly sql: Sql) {}

  /**
   * Looks at this one row only. Whether the whole source is off is a second question, asked with
   * WHOLE_SOURCE as the name.
   */
  isOff(source: string, name: string): boolean {
    return this.sql.count("SELECT count(*) FROM disabled_skill WHERE source = ? AND name = ?", source, name) > 0;
  }

  setEnabled(source: string, name: string, enabled: boolean): void {
    if (enabled) this.sql.run("DELETE FROM disabled_skill WHERE source = ? AND name = ?", source, name);
    else this.sql.run("INSERT OR IGNORE INTO disabled_skill VALUES (?, ?)", source, name);
  }

  forgetSwitches(source: string): void {
    this.sql.run("DELETE FROM disabled_skill WHERE source = ?", source);
  }

  synced(): SyncedSkill[] {
    return this.sql.all("SELECT * FROM synced_skill ORDER BY source, code");
  }

  /**
   * One differing digest is enough for false, and an empty list gives true.
   */
  holdsAll(source: string, versions: Omit<SyncedSkill, "source">[]): boolean {
    const sql = "SELECT count(*) FROM synced_skill WHERE source = ? AND code = ? AND sha256 = ?";
    return versions.every(({ code, sha256 }) => this.sql.count(sql, source, code, sha256) > 0);
  }

  saveSynced({ source, code, sha256 }: SyncedSkill): void {
    // The values go in by position, so their order must be that of the table's columns.
    this.sql.run("INSERT OR REPLACE INTO synced_skill VALUES (?, ?, ?)", source, code, sha256);
  }

  removeSynced(source: string, code: string): void {
    this.sql.run("DELETE FROM synced_skill WHERE source = ? AND code = ?", source, code);
  }

  /** When each source was last synced without a failure. */
  lastSuccesses(): { source: string; at: number }[] {
    return this.sql.all("SELECT source, last_success_at AS at FROM skill_source ORDER BY source");
  }

  saveSuccess(source: string, at: number): void {
    this.sql.run("INSERT OR REPLACE INTO skill_source VALUES (?, ?)", source, at);
  }

  removeSource(source: string): void {
    this.sql.run("DELETE FROM skill_source WHERE source = ?", source);
  }
}
