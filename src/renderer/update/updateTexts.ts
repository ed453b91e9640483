/*
 * Turns an update failure into the text the user reads, and lists the download links with their
 * labels. A reason is more exact than a code and goes first.
 */
import type { UpdateDownloadLinks, UpdateErrorCode, UpdateInstallReason } from "#shared/update/updateRecords.ts";
import type { Translate } from "../i18n/i18n.ts";
import type { UpdateTrouble } from "./updateView.ts";

type Key = Parameters<Translate>[0];

/**
 * As a Record over the whole union, it stops compiling when a code is added without a text; the
 * same holds for the reasons.
 */
const BY_CODE: Record<UpdateErrorCode, Key> = {
  network: "updateErrorNetwork",
  server: "updateErrorServer",
  integrity: "updateErrorIntegrity",
  "manifest-invalid": "updateErrorManifest",
  download: "updateErrorDownload",
  install: "updateErrorInstall",
  unconfirmed: "updateErrorUnconfirmed",
  unknown: "updateErrorUnknown",
};
const BY_REASON: Record<UpdateInstallReason, Key> = {
  "restart-required": "updateInstallRestartRequired",
  "handoff-pending": "updateInstallHandoffPending",
  busy: "updateCheckBusy",
};

/** What went wrong, and what the user can do. */
export function getUpdateErrorMessage(t: Translate, { code, reason }: Pick<UpdateTrouble, "code" | "reason">): string {
  // The code "unknown" with the reason "busy" gives "updateCheckBusy", not "updateErrorUnknown".
  return t(reason ? BY_REASON[reason] : BY_CODE[code]);
}

/** In the order in which the links are offered. */
export const DOWNLOAD_LINK_KEYS: [keyof UpdateDownloadLinks, Key][] = [
  ["dmg", "updateDownloadDmg"],
  ["pkg", "updateDownloadPkg"],
  ["exe", "updateDownloadInstaller"],
  ["website", "updateOfficialDownloadPage"],
];
