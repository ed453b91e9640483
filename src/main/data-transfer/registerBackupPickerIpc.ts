import { join } from "node:path";
import type { Shell } from "@korvane/shell";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import type { IpcRegistry } from "../app/IpcRegistry.ts";
import type { BackupPathTokens } from "./backupPathTokens.ts";

const BACKUP_EXTENSION = "quorell-backup.zip";

/** The user picks the files, never a page. */
export function registerBackupPickerIpc(
  registry: IpcRegistry,
  { app, dialogs }: Pick<Shell, "app" | "dialogs">,
  tokens: BackupPathTokens,
  now: () => number,
): void {
  registry
    .handle(IpcChannels.DATA_TRANSFER_PICK_EXPORT, async ({ window }) => {
      const path = await dialogs.save(window, {
        defaultPath: join(app.path("documents"), `Korvane-export-${compactTime(now())}.${BACKUP_EXTENSION}`),
        filters: [{ name: "Korvane Exported Data", extensions: [BACKUP_EXTENSION] }],
      });
      return path ? tokens.issue("export", withExtension(path)) : null;
    })
    .handle(IpcChannels.DATA_TRANSFER_PICK_IMPORT, async ({ window }) => {
      const filters = [{ name: "Korvane Backup Archive", extensions: ["zip"] }];
      const [path] = await dialogs.open(window, { pick: "file", filters });
      return path ? tokens.issue("import", path) : null;
    });
}

/** As in 20250131T235959. */
function compactTime(time: number): string {
  return new Date(time).toISOString().slice(0, 19).replace(/[-:]/g, "");
}

/** Not every system's dialog adds it, and without it the backup wouldn't be offered when it is looked for. */
function withExtension(path: string): string {
  return /\.zip$/i.test(path) ? path : `${path}.${BACKUP_EXTENSION}`;
}
