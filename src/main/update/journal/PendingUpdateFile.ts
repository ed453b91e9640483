/*
 * Keeps the marker of a pending installation in one JSON file, so that the next launch can judge
 * how it went. Problems with the file go through `tell` to the recorder, as a log line and as a
 * failure. Reading and clearing never pass an error of the file on to the caller; writing does.
 */
import { randomUUID } from "node:crypto";
import { readFileSync, rmSync } from "node:fs";
import { basename, dirname } from "node:path";
import { isMissingFileError, replaceFile, systemErrorCode } from "@korvane/files";
import { check, openRecord, z } from "@korvane/protocol";
import { errorName } from "#shared/errorName.ts";
import type { UpdateRecorder } from "./UpdateRecorder.ts";

/** A value of another type counts as absent. */
const lenientText = z.string().optional().catch(undefined);

/** One installation, on its way from the launch that started it to the one that judges it. */
export const PendingUpdateMarker = openRecord({
  /** The version that should run after the installation. */
  expectedVersion: z.string(),
  currentVersion: lenientText,
  mandatory: z.boolean(),
  attempt: z.number(),
  channel: z.string(),
  firstAttemptAt: z.string(),
  attemptId: lenientText,
  releaseRevision: lenientText,
  artifactSha512: lenientText,
  artifactSize: z.number().positive().optional(),
  platform: lenientText,
  arch: lenientText,
  diagnosticSchemaVersion: z.number().optional(),
  installTriggeredAt: lenientText,
  phaseTimestamps: z.record(z.string(), z.string()).optional(),
  updateSessionId: lenientText,
  /** By which the Windows helper and the application know each other's files. */
  helperNonce: lenientText,
});
export type PendingUpdateMarker = z.infer<typeof PendingUpdateMarker>;

export class PendingUpdateFile {
  constructor(
    readonly path: string,
    private readonly recorder: UpdateRecorder,
  ) {}

  /** Null also for a file that makes no sense. It is reported, and stays where it is. */
  read(): PendingUpdateMarker | null {
    let text: string;
    try {
      text = readFileSync(this.path, "utf8");
    } catch (error) {
      // No marker is the normal state between updates, so a missing file gives null without a
      // report.
      if (!isMissingFileError(error)) this.tell("marker_read", "READ_FAILED", { errno: systemErrorCode(error) });
      return null;
    }
    try {
      const result = check(PendingUpdateMarker, JSON.parse(text));
      if (result.ok) return result.value;
      const facts = { schema: "PendingUpdateMarker", issues: result.issues };
      // Valid JSON of the wrong shape is reported with the schema's issues; text that isn't JSON
      // at all ends in the catch below, with just the error's name.
      this.tell("marker_read", "INVALID", facts, "contract_failure");
    } catch (error) {
      this.tell("marker_read", "INVALID", { reason: errorName(error) });
    }
    return null;
  }

  async write(marker: PendingUpdateMarker): Promise<void> {
    // Process id and UUID keep two writers from using the same temporary file.
    const temporaryName = `.${basename(this.path)}.${process.pid}.${randomUUID()}.tmp`;
    try {
      await replaceFile(this.path, JSON.stringify(marker), { temporaryName });
    } catch (error) {
      const { attemptId, updateSessionId, channel, expectedVersion, mandatory, attempt } = marker;
      const ids = { attemptId, updateSessionId, channel, version: expectedVersion, mandatory };
      this.tell("marker_write", "WRITE_FAILED", { ...ids, expectedVersion, attempt, errno: systemErrorCode(error) });
      // The caller has to learn that no marker was stored, since the next launch would have
      // nothing to judge by.
      throw error;
    }
  }

  /**
   * A missing file is fine. After any other error the marker may still be there, and the caller
   * isn't told.
   */
  clear(): void {
    try {
      rmSync(this.path, { force: true });
    } catch (error) {
      this.tell("marker_clear", "CLEAR_FAILED", { errno: systemErrorCode(error) });
    }
  }

  get folder(): string {
    return dirname(this.path);
  }

  private tell(stage: string, problem: string, facts: object, kind?: string): void {
    // "READ_FAILED" becomes the code PENDING_UPDATE_MARKER_READ_FAILED and the log text "read
    // failed". Only the first underscore is replaced, which is enough for the problems named in
    // this class.
    const code = `PENDING_UPDATE_MARKER_${problem}`;
    this.recorder.note("warn", `pending-update marker: ${problem.toLowerCase().replace("_", " ")}`, { ...facts });
    this.recorder.failure(stage, code, { status: "failed", ...facts }, { kind });
  }
}
