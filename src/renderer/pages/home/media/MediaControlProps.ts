import type { ScenarioField } from "../templates/catalogRecords.ts";
import type { MediaEntries, MediaForm } from "./MediaEntries.ts";

export interface MediaControlProps {
  field: ScenarioField;
  form: MediaForm;
  /** Names only what changes: `{ values: { [field.id]: "4k" } }`. */
  onChange(change: Partial<MediaEntries>): void;
  onError(message: string): void;
}
