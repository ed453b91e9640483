import {
  AgentUiLocale,
  checked,
  nonBlankText,
  openRecord,
  PersonalizationLanguage,
  PersonalizationStyle,
  z,
} from "@korvane/protocol";
import type { Sql } from "./Sql.ts";
import { orNull } from "./storedFields.ts";

const PreferenceValues = openRecord({
  uiLocale: AgentUiLocale.catch("zh-Hans"),
  timezone: orNull(z.string()),
  /** For new sessions, unless the choice is left to the agent. */
  modelRef: orNull(nonBlankText),
  autoModeEnabled: z.boolean().catch(true),
  instructions: z.string().catch(""),
  /** Of the answers. */
  language: PersonalizationLanguage.catch("auto"),
  style: PersonalizationStyle.catch("balance"),
  /** Whether memories are given to the model, and whether it may save new ones. */
  recallEnabled: z.boolean().catch(true),
  extractEnabled: z.boolean().catch(true),
});
type PreferenceValues = z.infer<typeof PreferenceValues>;

export class Preferences {
  readonly #listeners: (() => void)[] = [];

  constructor(private readonly sql: Sql) {}

  read(): PreferenceValues {
    const rows = this.sql.all<{ key: string; value: string }>("SELECT * FROM setting");
    return checked(PreferenceValues, Object.fromEntries(rows.map(({ key, value }) => [key, JSON.parse(value)])));
  }

  change(changes: Partial<PreferenceValues>): PreferenceValues {
    for (const [key, value] of Object.entries(changes)) {
      if (value !== undefined) this.sql.run("INSERT OR REPLACE INTO setting VALUES (?, ?)", key, JSON.stringify(value));
    }
    for (const listener of this.#listeners) listener();
    return this.read();
  }

  /** For as long as the store is open. */
  onDidChange(listener: () => void): void {
    this.#listeners.push(listener);
  }
}
