import { systemErrorCode } from "@korvane/files";

const FULL_DISK = /^(ENOSPC|EDQUOT|SQLITE_FULL)/;
const DISK_TROUBLE = /^(ENOSPC|EDQUOT|EFBIG|EROFS|EMFILE|ENFILE|SQLITE_(FULL|IOERR|CANTOPEN|NOMEM))/;

/** The place that is written to fails, rather than the file that is read. */
export function isDiskTrouble(error: unknown): boolean {
  return DISK_TROUBLE.test(systemErrorCode(error) ?? "");
}

export function isLackOfRoom(error: unknown): boolean {
  return FULL_DISK.test(systemErrorCode(error) ?? "");
}

/** The pages know a full disk by the system's word for it. A database has another one. */
export function namingFullDisk(error: unknown): unknown {
  const code = systemErrorCode(error) ?? "";
  if (!FULL_DISK.test(code) || code === "ENOSPC") return error;
  return Object.assign(new Error("ENOSPC: no space left on device", { cause: error }), { code: "ENOSPC" });
}
