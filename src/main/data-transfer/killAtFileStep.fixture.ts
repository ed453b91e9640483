// Loaded first into a process, this kills it at one of its steps on files: `KILL_AT_FILE_STEP=12` means right before the
// twelfth. Only the moves and deletions of an import count, and the writes of its journal, each of which ends in a move.
// `OTHER_DISK` names a folder from and to which nothing can be renamed, as if it were on another disk.
import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { deleteInThisThread } from "./deleteInThisThread.fixture.ts";

const { rmSync, readdirSync, statSync } = fs;
const { rename, rm } = fs.promises;
const { KILL_AT_FILE_STEP, OTHER_DISK } = process.env;
const killAt = Number(KILL_AT_FILE_STEP);
let steps = 0;

function killingAt<Args extends unknown[], Result>(operation: (...args: Args) => Result, isDeletion = false) {
  return (...args: Args): Result => {
    const isOfImport = args.some(
      (path) => typeof path === "string" && (/\.data-transfer|korvane\.db-/.test(path) || isOnOtherDisk(path)),
    );
    if (isOfImport && ++steps === killAt) {
      if (isDeletion) deletePart(String(args[0]));
      process.kill(process.pid, "SIGKILL");
    }
    return operation(...args);
  };
}

const isOnOtherDisk = (path: unknown) => OTHER_DISK !== undefined && String(path).startsWith(OTHER_DISK);
const renameOrKill = killingAt(rename);

async function renameOnOneDisk(from: fs.PathLike, to: fs.PathLike): Promise<void> {
  if (isOnOtherDisk(from) === isOnOtherDisk(to)) return renameOrKill(from, to);
  throw Object.assign(new Error("Another disk"), { code: "EXDEV" });
}

function deletePart(folder: string): void {
  if (!statSync(folder, { throwIfNoEntry: false })?.isDirectory()) return;
  const [first] = readdirSync(folder);
  if (first) rmSync(join(folder, first), { recursive: true });
}

deleteInThisThread(killingAt((path) => rmSync(path, { recursive: true }), true));
fs.rmSync = killingAt(rmSync, true);
Object.assign(fs.promises, { rm: killingAt(rm, true), rename: renameOnOneDisk });
syncBuiltinESMExports();
