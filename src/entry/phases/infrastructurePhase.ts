import { join } from "node:path";
import { createDefaultSetupConfig } from "@korvane/agent-core";
import { ensureAgentConfig } from "../../main/app/bootstrap/ensureAgentConfig.ts";
import { settleInterruptedImport } from "../../main/app/bootstrap/settleInterruptedImport.ts";
import { registerFilePreviewProtocol } from "../../main/app/files/filePreviewProtocol.ts";
import { openMainDatabase } from "../../main/storage/mainDatabase.ts";
import type { MainCore } from "../mainCore.ts";

export type InfrastructureServices = Awaited<ReturnType<typeof runInfrastructurePhase>>;

/** Settles what the last launch left unfinished, then opens the profile. */
export async function runInfrastructurePhase(core: MainCore) {
  const { shell, paths, log, updates, urlScheme } = core;
  log.info("[bootstrap:infra] paths:", paths);
  const { pendingDataTransferCommitError } = await settleInterruptedImport(paths, core);
  const { pendingImmediateUpdateCheck } = await updates.verifyPendingUpdate();

  const sqlite = openMainDatabase(paths.dbPath);
  ensureAgentConfig(paths.korvaneHome, createDefaultSetupConfig, log);
  registerFilePreviewProtocol(shell);
  if (!shell.app.isPackaged) {
    shell.macOnly?.setDockIcon(shell.images.fromFile(join(shell.app.path("resources"), "icons/korvane-icon.png")));
  }
  await urlScheme.register();
  return { sqlite, pendingImmediateUpdateCheck, pendingDataTransferCommitError };
}
