import { readFileSync } from "node:fs";
import { isMissingFileError } from "@korvane/files";
import { type Check, ifValid } from "@korvane/protocol";

/** Undefined unless the file holds such a record. Only a file that is there but isn't readable JSON is told of. */
export function readPreferenceFile<Value>(
  path: string,
  record: Check<Value>,
  onUnreadable: (error: unknown) => void,
): Value | undefined {
  try {
    return ifValid(record, JSON.parse(readFileSync(path, "utf8")));
  } catch (error) {
    if (!isMissingFileError(error)) onUnreadable(error);
    return undefined;
  }
}
