/*
 * Gathers the pending marker, the matching journal entries and, on Windows, the helper's files
 * into one JSON record, and writes it to a path that the user picks. The marker and the journal
 * are linked through the attempt id or the session id. Nothing is written when the user cancels.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { replaceFile } from "@korvane/files";
import type { AppWindow, Shell } from "@korvane/shell";
import type { UpdateDiagnosticsExportResult } from "#shared/update/updateRecords.ts";
import type { WindowsUpdateHelper } from "../install/WindowsUpdateHelper.ts";
import { updateDialogTexts } from "../updateDialogTexts.ts";
import type { PendingUpdateFile } from "./PendingUpdateFile.ts";
import type { UpdateDiagnosticEntry, UpdateJournal } from "./UpdateJournal.ts";

const MAX_EVENTS = 500;

interface ExportParts {
  shell: Pick<Shell, "app" | "dialogs" | "platform">;
  channel: string;
  arch: string;
  journal: UpdateJournal;
  pendingUpdate: PendingUpdateFile;
  helper: WindowsUpdateHelper;
  now(): number;
}

/** Saves, where the user wants it, what is known of the latest update attempt. */
export async function exportUpdateDiagnostics(
  parts: ExportParts,
  parent: AppWindow,
): Promise<UpdateDiagnosticsExportResult> {
  const { app, dialogs } = parts.shell;
  const exportedAt = new Date(parts.now()).toISOString();
  // Collected before the dialog opens, so the content belongs to the time in `exportedAt` however
  // long the user takes.
  const record = collectDiagnostics(parts, exportedAt);
  // Colons can't stand in a Windows file name, so 03:04:05.678Z is suggested as 03-04-05-678Z.
  const filePath = await dialogs.save(parent, {
    title: updateDialogTexts(app.systemLocale())("exportTitle"),
    defaultPath: join(app.path("downloads"), `Korvane-update-diagnostics-${exportedAt.replace(/[:.]/g, "-")}.json`),
    filters: [{ name: "JSON", extensions: ["json"] }],
  });
  if (!filePath) return { status: "canceled" };
  await replaceFile(filePath, `${JSON.stringify(record, null, 2)}\n`);
  return { status: "saved", filePath };
}

function collectDiagnostics({ shell, channel, arch, journal, pendingUpdate, helper }: ExportParts, exportedAt: string) {
  const { app, platform } = shell;
  const pending = pendingUpdate.read();
  const entries = journal.read();
  const last = entries.at(-1);
  // The pending attempt goes before the latest journal entry. With neither, a random id still
  // gives the file a reference.
  const ids = [pending?.attemptId, last?.attemptId, last?.updateSessionId];
  const diagnosticId = ids.find((id) => typeof id === "string") ?? randomUUID();
  const session = pending?.updateSessionId;
  // Without the check of `session`, a missing session id would equal the missing one of unrelated
  // entries. The negative slice keeps the newest 500.
  const updateEvents = entries
    .filter((entry) => entry.attemptId === diagnosticId || (session && entry.updateSessionId === session))
    .slice(-MAX_EVENTS);
  // The helper's nonce is a secret between it and the application.
  const { helperNonce, ...told } = pending ?? {};
  // The helper's methods get the whole marker, because they compare its nonce; the exported copy
  // goes without it.
  const spokeToHelper = platform === "win32" && pending && helperNonce;
  return {
    schemaVersion: 1,
    diagnosticId,
    exportedAt,
    app: { version: app.version, runtimeVersion: app.versions.shell, channel, platform, arch },
    pendingUpdate: pending && told,
    manifest: manifestIn(updateEvents),
    helperReceipt: spokeToHelper ? helper.receipt(pending) : { status: "not-applicable" },
    helperStages: spokeToHelper ? helper.stages(pending) : [],
    updateEvents,
  };
}

/**
 * Takes the newest event that has version, hash and size together, since many events carry only
 * some of them. Gives null when there is none.
 */
function manifestIn(events: UpdateDiagnosticEntry[]) {
  const event = events.findLast(
    ({ version, artifactSha512, artifactSize }) =>
      typeof version === "string" && typeof artifactSha512 === "string" && typeof artifactSize === "number",
  );
  if (!event) return null;
  const { version, releaseRevision, mandatory, channel, platform, arch } = event;
  const artifact = { sha512: event.artifactSha512, size: event.artifactSize };
  return { version, releaseRevision, mandatory, channel, platform, arch, artifact };
}
