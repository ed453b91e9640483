/*
 * Plays a page that asks for exports and imports through the registered handlers, with the real
 * token store and a faked service. The fakes write to one shared list of steps, so the tests can
 * check the order of draft saving, packing and restart. The clock is a plain object that a test
 * moves forward by hand.
 */
import { expect, test, vi } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { createRegistryWithPage } from "../app/registryWithPage.fixture.ts";
import { BackupPathTokens } from "./backupPathTokens.ts";
import type { DataTransferService, ExportOrder } from "./createDataTransferService.ts";
import { logDataTransfer } from "./logDataTransfer.ts";
import { registerBackupPickerIpc } from "./registerBackupPickerIpc.ts";
import { registerDataTransferIpc } from "./registerDataTransferIpc.ts";

/**
 * The seconds show up in the suggested file name as 120005, while the 678 milliseconds are
 * dropped.
 */
const NOON = Date.parse("2027-02-03T12:00:05.678Z");
const SHA256 = "a".repeat(64);
const PREFERENCES = { language: {}, workbenchLayout: {} };

async function openPage() {
  const { shell, registry, ask } = await createRegistryWithPage();
  const steps: string[] = [];
  const clock = { now: NOON };
  const tokens = new BackupPathTokens(() => clock.now);
  const service = {
    scanExport: vi.fn(),
    exportData: vi.fn(async ({ onCopied }: ExportOrder) => {
      // Reported before the 20 ms of packing, so a handler that held the drafts until the export
      // ended would put "packed" ahead of "drafts released".
      onCopied();
      await new Promise((resolve) => setTimeout(resolve, 20));
      steps.push("packed");
      return { backupId: "id", sha256: SHA256, skippedFileCount: 2, skippedCompanyCount: 0, skippedLinkTargets: [] };
    }),
    preflightImport: vi.fn(),
    importData: vi.fn(async () => ({ rendererPreferences: PREFERENCES })),
    readPendingRendererPreferences: vi.fn(async () => null),
    acknowledgePendingRendererPreferences: vi.fn(),
    stopPacking: vi.fn(),
  } satisfies DataTransferService;
  const log = createRecordingLogger();
  registerBackupPickerIpc(registry, shell, tokens, () => clock.now);
  registerDataTransferIpc(registry, {
    service,
    tokens,
    backups: { make: (backup) => backup() },
    // An import records no release: on success the application restarts with the drafts still
    // protected.
    withDraftSaveProtection: async (work, isImport) => {
      steps.push(isImport ? "drafts saved for good" : "drafts saved");
      const result = await work(() => {}, new AbortController().signal);
      if (!isImport) steps.push("drafts released");
      return result;
    },
    afterImport: () => steps.push("restart"),
    logEvent: (event) => logDataTransfer(log, event),
  });
  return { shell, ask, clock, service, steps, log };
}

test("a page gets an id for the file that the user picks, which opens that file only, and not for ever", async () => {
  const { shell, ask, clock, service, steps } = await openPage();
  await shell.test.answer("save", "/backups/mine");
  const picked = await ask("data-transfer:pick-export");
  // The page sees an id and a bare file name, with the missing ending added, but not the folder.
  expect(picked).toEqual({ id: expect.any(String), displayName: "mine.quorell-backup.zip" });
  expect((await shell.test.recorded()).at(-1)?.data.defaultPath).toMatch(
    /\/Korvane-export-20270203T120005\.quorell-backup\.zip$/,
  );

  const request = { backupPathId: picked.id, includeDownloads: true, rendererPreferences: PREFERENCES };
  expect(await ask("data-transfer:export", request)).toMatchObject({ skippedFileCount: 2 });
  expect(service.exportData.mock.lastCall).toMatchObject([
    { backupPath: "/backups/mine.quorell-backup.zip", includeDownloads: true, rendererPreferences: PREFERENCES },
  ]);
  // The drafts are free again while the backup is still being packed.
  expect(steps).toEqual(["drafts saved", "drafts released", "packed"]);

  const invalid = "Selected backup location is invalid";
  // The id was picked for an export, so an import may not use it.
  await expect(ask("data-transfer:preflight-import", { backupPathId: picked.id })).rejects.toThrow(invalid);
  // A page can't name a path itself: the extra field is refused, and the error says which one.
  await expect(ask("data-transfer:export", { ...request, backupPath: "/etc/passwd" })).rejects.toThrow("backupPath");
  // The same request went through a moment ago, so it is the age that fails it. At exactly 30
  // minutes the id is already refused.
  clock.now += 30 * 60_000;
  await expect(ask("data-transfer:export", request)).rejects.toThrow(invalid);

  // An empty answer stands for a dialog that was closed without a choice.
  await shell.test.answer("open", []);
  expect(await ask("data-transfer:pick-import")).toBeNull();
});

test("an import restarts the application, a failed one doesn't, and the log names no folder", async () => {
  const { shell, ask, service, steps, log } = await openPage();
  await shell.test.answer("open", ["/home/ann/backup.zip"]);
  const { id: backupPathId } = await ask("data-transfer:pick-import");
  const request = { backupPathId, expectedBackupSha256: SHA256 };
  const path = "/home/ann/backup.zip";
  // Fails the first call alone. The second falls back to the fake's success.
  service.importData.mockRejectedValueOnce(
    Object.assign(new Error("EACCES"), { code: "EACCES", syscall: "open", path }),
  );
  await expect(ask("data-transfer:import", request)).rejects.toThrow("EACCES");
  expect(steps).toEqual(["drafts saved for good"]);
  // The id survives the failed attempt, so the user can try again without picking the file anew.
  expect(await ask("data-transfer:import", request)).toEqual({ rendererPreferences: PREFERENCES });
  // The first step belongs to the failed attempt, which was followed by no restart.
  expect(steps.slice(1)).toEqual(["drafts saved for good", "restart"]);

  await ask("data-transfer:ack-pending-renderer-preferences");
  expect(service.acknowledgePendingRendererPreferences).toHaveBeenCalledTimes(1);
  // Searches the whole log, as the folder could come in through the error's path as well as its
  // message.
  expect(JSON.stringify(log.lines)).not.toContain("ann");
  // The file name and the error code remain, which is enough to tell what failed without showing
  // where the file lies.
  expect(log.lines[1]).toMatchObject({
    message: "[data-transfer] import failed",
    details: [{ code: "EACCES", syscall: "open", failureLocation: "backup-destination", failedFileName: "backup.zip" }],
  });
});
