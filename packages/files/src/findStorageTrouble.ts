import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { systemErrorCode } from "./fileErrors.ts";

export type StorageTrouble = "disk-full" | "read-only";

/** More than it takes to open a database. */
const PROBE_BYTES = 256 * 1024;

const TROUBLE_BY_CODE: Record<string, StorageTrouble> = {
  ENOSPC: "disk-full",
  EDQUOT: "disk-full",
  EFBIG: "disk-full",
  EROFS: "read-only",
  EACCES: "read-only",
  EPERM: "read-only",
};

/** Tries to write into the folder, and tells why that fails. For explaining a failure, not for preventing one. */
export function findStorageTrouble(folder: string): StorageTrouble | undefined {
  const probe = join(folder, `.write-probe-${process.pid}`);
  try {
    mkdirSync(folder, { recursive: true });
    try {
      writeFileSync(probe, Buffer.alloc(PROBE_BYTES));
    } finally {
      rmSync(probe, { force: true });
    }
    return undefined;
  } catch (error) {
    return TROUBLE_BY_CODE[systemErrorCode(error) ?? ""];
  }
}
