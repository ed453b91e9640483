/*
 * Copies a helper program out of the application's resources, starts it detached, and from then on
 * exchanges JSON files with it in one folder. `launch` clears what earlier runs left, spawns the
 * copy and polls for its ready file. A later run of the application reads the stages and the
 * outcome, and writes the receipt. What is read must fit a schema and then match the version and
 * nonce of the pending-update marker, so the marker has to outlive the restart.
 */
import { execFile, spawn } from "node:child_process";
import { copyFileSync, mkdirSync, readdirSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { promisify } from "node:util";
import { isMissingFileError, readJsonFile, replaceFile } from "@korvane/files";
import { check, dateTime, ifValid, nonEmptyText, openRecord, positiveInteger, z } from "@korvane/protocol";
import type { UpdateDownloadLinks } from "#shared/update/updateRecords.ts";
import type { PendingUpdateMarker } from "../journal/PendingUpdateFile.ts";

const HELPER = "KorvaneUpdateHelper.exe";
const HELPER_BY_CHANNEL: Record<string, string> = {
  test: "KorvaneTestUpdateHelper.exe",
  dev: "KorvaneDevUpdateHelper.exe",
};
const READY_POLL_MS = 25;
/**
 * At one read every 25 ms this allows about 60 reads before `launch` answers false.
 */
const READY_TIMEOUT_MS = 1_500;
/**
 * This limit and the next are only handed to the helper as arguments; nothing here measures them.
 */
const DELAYED_AFTER_MS = 90_000;
const TIMEOUT_AFTER_MS = 600_000;

const HelperStage = z.enum(["preparing", "closing_app", "installing", "finalizing", "launching"]);
export type HelperStage = z.infer<typeof HelperStage>;
const Ready = openRecord({ nonce: nonEmptyText });
/**
 * One bad entry, an empty list or a ninth stage makes the whole file invalid, and `stages` then
 * gives an empty list.
 */
const Stages = openRecord({
  expectedVersion: nonEmptyText,
  diagnosticId: nonEmptyText,
  nonce: nonEmptyText,
  stages: z
    .array(openRecord({ stage: HelperStage, at: dateTime }))
    .min(1)
    .max(8),
});
export type UpdateHelperStages = z.infer<typeof Stages>["stages"];
const Outcome = openRecord({
  outcome: z.literal("launch-unconfirmed"),
  expectedVersion: nonEmptyText,
  stage: HelperStage,
  waitedMinutes: positiveInteger,
  diagnosticId: nonEmptyText,
  nonce: nonEmptyText,
});
export type UpdateHelperOutcome = z.infer<typeof Outcome>;
const Receipt = openRecord({
  expectedVersion: z.string(),
  actualVersion: z.string(),
  nonce: z.string(),
  verifiedAt: z.string(),
});

/**
 * `receipt` itself never gives "not-applicable"; that is for callers that have no helper to ask
 * about.
 */
export type ReceiptStatus =
  | { status: "verified"; expectedVersion: string; actualVersion: string; verifiedAt: string }
  | { status: "invalid" | "absent" | "not-applicable" };

interface HelperOrder {
  marker: PendingUpdateMarker;
  resourcesDir: string;
  links: UpdateDownloadLinks;
}

/**
 * The program that outlives this one while the Windows installer runs, and shows how far it is. The two talk through
 * files beside the pending-update marker; those of another installation have another nonce, and count for nothing.
 */
export class WindowsUpdateHelper {
  constructor(private readonly folder: string) {}

  /** Whether it has said that it is ready. Rejects when it can't be put into place or started. */
  async launch({ marker, resourcesDir, links }: HelperOrder): Promise<boolean> {
    const { helperNonce = "", expectedVersion, attemptId } = marker;
    // This has to finish before the spawn: it deletes the old ready file, and running later it
    // could delete the new helper's answer.
    const program = await this.prepare(resourcesDir, marker);
    // An option without a value is left out together with its name, so the helper never takes the
    // next option's name for a value.
    const optional = {
      "--manual-installer-url": links.exe,
      "--website-url": links.website,
      "--diagnostic-id": attemptId,
    };
    const args = [
      ...["--progress", this.file("progress"), "--version", expectedVersion, "--nonce", helperNonce],
      ...["--delayed-after-ms", String(DELAYED_AFTER_MS), "--timeout-after-ms", String(TIMEOUT_AFTER_MS)],
      ...Object.entries(optional).flatMap(([name, value]) => (value ? [name, value] : [])),
    ];
    const child = spawn(program, args, { detached: true, stdio: "ignore", windowsHide: false });
    // A failed spawn is told by an event, which would end this process if nobody listened. The
    // race turns it into a rejection, and it also absorbs one that comes after the wait is over.
    const failed = new Promise<never>((_, reject) => child.on("error", reject));
    child.unref();
    return Promise.race([this.waitUntilReady(helperNonce), failed]);
  }

  stages({ expectedVersion, helperNonce, attemptId }: PendingUpdateMarker): UpdateHelperStages {
    // The marker must have both a nonce and an attempt id, and all three ids in the file must
    // agree with it. Otherwise the list is empty.
    const result = check(Stages, readJsonFile(this.file("helper-stages")));
    if (!result.ok || !helperNonce || !attemptId) return [];
    const { value } = result;
    const isOurs =
      value.expectedVersion === expectedVersion && value.nonce === helperNonce && value.diagnosticId === attemptId;
    return isOurs ? value.stages : [];
  }

  forgetStages(): void {
    try {
      rmSync(this.file("helper-stages"), { force: true });
    } catch {
      // They would only be told a second time.
    }
  }

  outcome({ expectedVersion, helperNonce }: PendingUpdateMarker): UpdateHelperOutcome | undefined {
    const outcome = ifValid(Outcome, readJsonFile(this.file("helper-outcome")));
    return outcome?.expectedVersion === expectedVersion && outcome.nonce === helperNonce ? outcome : undefined;
  }

  /** Tells the helper that the expected version has started. */
  async writeReceipt({ expectedVersion, helperNonce }: PendingUpdateMarker, now: number): Promise<void> {
    // The actual version is copied from the marker, not looked up, so call this only once the
    // running version is known to be the expected one.
    const receipt = { expectedVersion, actualVersion: expectedVersion, nonce: helperNonce };
    const text = JSON.stringify({ ...receipt, verifiedAt: new Date(now).toISOString() });
    await replaceFile(this.file("helper-receipt"), text);
  }

  receipt({ expectedVersion, helperNonce }: PendingUpdateMarker): ReceiptStatus {
    const path = this.file("helper-receipt");
    const result = check(Receipt, readJsonFile(path));
    // A failed check doesn't tell a missing file from a damaged one, so the file system is asked
    // again.
    if (!result.ok) return { status: isMissing(path) ? "absent" : "invalid" };
    const { nonce, actualVersion, verifiedAt } = result.value;
    const isOurs = [result.value.expectedVersion, actualVersion].every((version) => version === expectedVersion);
    if (!isOurs || nonce !== helperNonce) return { status: "invalid" };
    return { status: "verified", expectedVersion, actualVersion, verifiedAt };
  }

  private async prepare(resourcesDir: string, { channel, updateSessionId }: PendingUpdateMarker): Promise<string> {
    // The channel changes only the name of the copy; the source is the same file. For "test" it
    // becomes KorvaneTestUpdateHelper.exe, so that ending it by name leaves the helpers of other
    // channels running.
    const name = HELPER_BY_CHANNEL[channel] ?? HELPER;
    // Windows doesn't let the file of a running program be deleted, so an old helper has to end
    // before its folder is removed.
    await promisify(execFile)("taskkill", ["/F", "/T", "/IM", name]).catch(() => {
      // None was running.
    });
    // Program folders and some of the JSON files share this prefix. The files are left out here
    // and deleted by name below.
    const earlier = readdirSync(this.folder).filter(
      (entry) => entry.startsWith("update-helper-") && !/\.json$/.test(entry),
    );
    for (const folder of earlier) rmSync(join(this.folder, folder), { recursive: true, force: true });
    for (const file of ["progress", "helper-ready", "helper-stages", "helper-outcome", "helper-receipt"]) {
      rmSync(this.file(file), { force: true });
    }
    const target = join(this.folder, `update-helper-${updateSessionId ?? "current"}`);
    mkdirSync(target, { recursive: true });
    copyFileSync(join(resourcesDir, HELPER), join(target, name));
    return join(target, name);
  }

  private async waitUntilReady(nonce: string): Promise<boolean> {
    const deadline = performance.now() + READY_TIMEOUT_MS;
    // The file is read before the deadline is checked, so there is at least one read, and one more
    // after the last sleep. False means only that no matching answer came in time; the helper may
    // still be running.
    for (;;) {
      const ready = check(Ready, readJsonFile(this.file("helper-ready")));
      if (ready.ok && ready.value.nonce === nonce) return true;
      if (performance.now() >= deadline) return false;
      await sleep(READY_POLL_MS);
    }
  }

  private file(name: string): string {
    return join(this.folder, `update-${name}-current.json`);
  }
}

/**
 * Any other error, such as denied access, counts as present, which makes the receipt "invalid"
 * rather than "absent".
 */
function isMissing(path: string): boolean {
  try {
    statSync(path);
    return false;
  } catch (error) {
    return isMissingFileError(error);
  }
}
