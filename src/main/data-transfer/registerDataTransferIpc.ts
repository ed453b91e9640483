/*
 * Answers the renderer's requests to scan, export, preflight and import profile data. Each request
 * with a body is checked against a strict schema, and the renderer names a backup only by an id
 * that the path tokens turn into a path. Export, preflight and import are then logged from start
 * to end, while the service does the work. Export and import also run under draft-save protection,
 * which an export leaves as soon as its data is copied.
 */
import { anyFields, checked, strictRecord, z } from "@korvane/protocol";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import type { IpcRegistry } from "../app/IpcRegistry.ts";
import type { WithDraftSaveProtection } from "../app/lifecycle/draftProtections.ts";
import type { BackupPathTokens } from "./backupPathTokens.ts";
import type { DataTransferService } from "./createDataTransferService.ts";
import type { DataTransferEvent } from "./logDataTransfer.ts";
import type { RunningBackups } from "./RunningBackups.ts";

const ScanRequest = strictRecord({ includeDownloads: z.boolean() });
const ExportRequest = strictRecord({
  backupPathId: z.uuid(),
  includeDownloads: z.boolean(),
  rendererPreferences: strictRecord({ language: z.record(z.string(), z.string()), workbenchLayout: anyFields }),
});
const PreflightRequest = strictRecord({ backupPathId: z.uuid() });
/**
 * The hash must be 64 lowercase hex digits; uppercase ones are refused here, before any path is
 * resolved.
 */
const ImportRequest = strictRecord({
  backupPathId: z.uuid(),
  expectedBackupSha256: z.string().regex(/^[0-9a-f]{64}$/),
});

export interface DataTransferIpcParts {
  service: DataTransferService;
  tokens: BackupPathTokens;
  backups: Pick<RunningBackups, "make">;
  withDraftSaveProtection: WithDraftSaveProtection;
  /** The imported profile waits for the next start. */
  afterImport(): void;
  logEvent(event: DataTransferEvent): void;
}

export function registerDataTransferIpc(registry: IpcRegistry, parts: DataTransferIpcParts): void {
  const { service, tokens, backups, withDraftSaveProtection } = parts;

  /** Tells the log how the operation went. */
  async function logged<Result>(
    event: Omit<DataTransferEvent, "status">,
    work: () => Promise<Result>,
    describe: (result: Result) => Partial<DataTransferEvent> = () => ({}),
  ): Promise<Result> {
    // Written before the work begins, so an operation that the process doesn't survive still
    // leaves its start in the log.
    parts.logEvent({ ...event, status: "started" });
    try {
      const result = await work();
      parts.logEvent({ ...event, status: "completed", ...describe(result) });
      return result;
    } catch (error) {
      parts.logEvent({ ...event, status: "failed", error });
      // Thrown on, so that the caller gets the same failure that the log does.
      throw error;
    }
  }

  registry
    .handle(IpcChannels.DATA_TRANSFER_SCAN_EXPORT, (_sender, request) =>
      service.scanExport(checked(ScanRequest, request)),
    )
    .handle(IpcChannels.DATA_TRANSFER_EXPORT, (_sender, request) => {
      // Checked outside of logged, so a request of the wrong shape is refused without a log entry.
      const { backupPathId, includeDownloads, rendererPreferences } = checked(ExportRequest, request);
      const backupPath = tokens.resolve("export", backupPathId);
      return logged(
        { operation: "export", backupPath, includeDownloads },
        () =>
          backups.make(async () => {
            // Whoever waits in the queue, such as a company switch, doesn't wait for the packing.
            const { exporting } = await withDraftSaveProtection(async () => {
              // A promise's executor runs at once, so onCopied is already the real resolve when
              // exportData receives it.
              let onCopied = () => {};
              const copied = new Promise<void>((resolve) => {
                onCopied = resolve;
              });
              const exporting = service.exportData({ backupPath, includeDownloads, rendererPreferences, onCopied });
              // An export that fails before it has copied anything never calls onCopied. Racing
              // with the export itself ends the protection then, too, with the export's error.
              await Promise.race([copied, exporting]);
              // Wrapped in an object because an async function that returns a bare promise waits
              // for it, which would hold the protection until the packing is done.
              return { exporting };
            });
            // Protection is over here, but the backup counts as running until this promise
            // settles, and a failure while packing still reaches the log.
            return exporting;
          }),
        ({ skippedFileCount }) => ({ skippedFileCount }),
      );
    })
    .handle(IpcChannels.DATA_TRANSFER_PREFLIGHT_IMPORT, (_sender, request) => {
      const backupPath = tokens.resolve("import", checked(PreflightRequest, request).backupPathId);
      return logged(
        { operation: "preflight-import", backupPath },
        () => service.preflightImport(backupPath),
        (preview) => ({ preview }),
      );
    })
    .handle(IpcChannels.DATA_TRANSFER_IMPORT, async (_sender, request) => {
      const { backupPathId, expectedBackupSha256 } = checked(ImportRequest, request);
      const backupPath = tokens.resolve("import", backupPathId);
      const result = await logged({ operation: "import", backupPath }, () =>
        withDraftSaveProtection((_release, isAwaited) => {
          return service.importData({ backupPath, expectedBackupSha256 }, isAwaited);
        }, true),
      );
      // Reached only when the import succeeded; a failure has been thrown on by then.
      parts.afterImport();
      return result;
    })
    .handle(IpcChannels.DATA_TRANSFER_GET_PENDING_RENDERER_PREFERENCES, () => service.readPendingRendererPreferences())
    .handle(IpcChannels.DATA_TRANSFER_ACK_PENDING_RENDERER_PREFERENCES, () =>
      service.acknowledgePendingRendererPreferences(),
    );
}
