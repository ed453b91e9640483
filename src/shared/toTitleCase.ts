import { upperFirst } from "es-toolkit";

/** A name to show for an id: "google-drive" gives "Google Drive". */
export function toTitleCase(id: string): string {
  return id
    .split(/[-_:\s]/)
    .filter(Boolean)
    .map(upperFirst)
    .join(" ");
}
