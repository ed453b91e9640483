import { readFile, rm, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { z } from "@korvane/protocol";

const UnfinishedBackup = z.object({ backupPath: z.string(), temporaryPath: z.string() });
type UnfinishedBackup = z.infer<typeof UnfinishedBackup>;

/** Stands beside an export's copies for as long as they do. */
const notePath = (snapshotDir: string) => join(snapshotDir, "unfinished-backup.json");

/** Lets the next start find what a kill leaves in the folder that the user chose. */
export async function noteUnfinishedBackup(snapshotDir: string, backup: UnfinishedBackup): Promise<void> {
  await writeFile(notePath(snapshotDir), JSON.stringify(backup), { mode: 0o600 });
}

/** Never fails: its disk may be gone. */
export async function removeUnfinishedBackup(snapshotDir: string): Promise<void> {
  try {
    const { backupPath, temporaryPath } = UnfinishedBackup.parse(
      JSON.parse(await readFile(notePath(snapshotDir), "utf8")),
    );
    const { size } = await stat(temporaryPath);
    // Where a disk knows no second names, the finished file is copied to its place, and the copy may have been cut off.
    const placed = await stat(backupPath).catch(() => undefined);
    if (placed && placed.size < size) await rm(backupPath);
    await rm(temporaryPath);
  } catch {
    // There is none, as after every export that ended by itself.
  }
}
