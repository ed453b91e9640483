import { constants, copyFileSync, linkSync } from "node:fs";
import { flushFile, retryTransientFileOp, systemErrorCode } from "@korvane/files";

/** What systems answer where a second name for a file isn't possible. */
const NO_LINK_CODES = new Set(["EACCES", "EPERM", "EOPNOTSUPP", "ENOSYS", "EXDEV", "EINVAL", "EMLINK"]);

/** Gives the file a second place, or copies it where the disk can't do that. Fails with "EEXIST" if one is there. */
export async function placeNewFile(source: string, destination: string): Promise<void> {
  try {
    linkSync(source, destination);
  } catch (error) {
    if (!NO_LINK_CODES.has(systemErrorCode(error) ?? "")) throw error;
    await retryTransientFileOp(async () => copyFileSync(source, destination, constants.COPYFILE_EXCL));
    flushFile(destination);
  }
}
