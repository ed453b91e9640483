import { resolve } from "node:path";
import { checked, nonEmptyText } from "@korvane/protocol";

/** Made absolute, which also keeps a name that begins with "-" from being read as an option by the system's tools. */
export function pathOf(value: unknown): string {
  return resolve(checked(nonEmptyText, value));
}
