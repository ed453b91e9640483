/*
 * Builds the orchestrator that takes start-up through its phases, from infrastructure over auth,
 * agent and window to deferred work. The later phases receive services as an argument, while the
 * shared core reaches all of them by closure. Two gates get follow-up work here: data transfer is
 * offered once the agent phase is through, and a first window that fails to load is passed back as
 * a window failure.
 */
import { BootstrapOrchestrator } from "../main/app/bootstrap/BootstrapOrchestrator.ts";
import { relaunchIntoRecoveryProfile } from "../main/app/bootstrap/recoveryProfile.ts";
import { DataTransferRecoveryFailure } from "../main/app/bootstrap/settleInterruptedImport.ts";
import { showStartupFailedDialog } from "../main/app/bootstrap/startupFailedDialog.ts";
import type { MainCore } from "./mainCore.ts";
import { type AgentServices, runAgentPhase } from "./phases/agentPhase.ts";
import { type AuthServices, deliverDeepLink, runAuthPhase } from "./phases/authPhase.ts";
import { runDeferredStartup } from "./phases/deferredPhase.ts";
import { type InfrastructureServices, runInfrastructurePhase } from "./phases/infrastructurePhase.ts";
import { runWindowPhase, type WindowServices } from "./phases/windowPhase.ts";

export type Bootstrap = BootstrapOrchestrator<InfrastructureServices, AuthServices, AgentServices, WindowServices>;

/** The second half of start-up: the table of phases, and what happens when one of them fails. */
export function createBootstrap(core: MainCore, initialLink: string | undefined): Bootstrap {
  const { shell, log, reporter, profile, life } = core;
  const bootstrap: Bootstrap = new BootstrapOrchestrator(
    {
      infrastructure: () => runInfrastructurePhase(core),
      auth: (services) => runAuthPhase(core, services),
      agent: (services) => runAgentPhase(core, services),
      window: (services) => runWindowPhase(core, services),
      deferred: (services) => runDeferredStartup(core, services, initialLink),
    },
    {
      log,
      reporter,
      flushReports: reporter.flush,
      isQuitting: () => life.isQuitting,
      deliverDeepLink: (url, services) => deliverDeepLink(core, url, services),
      // Relaunches only if recovering a data transfer failed or the profile still has restored
      // data to verify. An ordinary error under a profile without verifyRestoredData gives a falsy
      // value and no relaunch. The slice(1) leaves out the executable's path, so only the real
      // arguments are handed on.
      onStartupFailure: (failure) =>
        (failure instanceof DataTransferRecoveryFailure || profile.verifyRestoredData) &&
        relaunchIntoRecoveryProfile(failure, { app: shell.app, args: process.argv.slice(1), profile, log }),
      showStartupFailure: (failure) => showStartupFailedDialog(failure, shell, log),
    },
  );
  // A gate that fails has been told of by the orchestrator.
  bootstrap.whenAgentReady.then(
    () => offerDataTransfer(core, bootstrap),
    () => {},
  );
  // The gate and the first load are separate events, so a load that fails is handed to failWindow
  // here. The empty second handler keeps a rejected gate from surfacing again as an unhandled
  // rejection.
  bootstrap.whenWindowReady.then(
    ({ windowManager }) => windowManager.whenFirstLoaded().catch((failure) => bootstrap.failWindow(failure)),
    () => {},
  );
  return bootstrap;
}

/** Export and import stop and restart the agent, so they can't be offered before it runs. */
function offerDataTransfer({ dataTransfer, ipcRegistry }: MainCore, { currentServices }: Bootstrap): void {
  // The notice isn't awaited, so the channels are registered without waiting for it to be
  // dismissed.
  const commitError = currentServices.pendingDataTransferCommitError;
  if (commitError) void dataTransfer.showPendingImportNotice(commitError);
  dataTransfer.registerDataTransferIpc(ipcRegistry);
}
