import type { MainCore } from "../mainCore.ts";
import { startDevTestHarness } from "../startDevTestHarness.ts";
import { type AuthServices, deliverDeepLink } from "./authPhase.ts";
import type { InfrastructureServices } from "./infrastructurePhase.ts";
import type { WindowServices } from "./windowPhase.ts";

/** Long enough for the first screen to have the machine to itself. */
const BACKGROUND_WORK_DELAY_MS = 3000;

type Services = InfrastructureServices & AuthServices & WindowServices;

/** What can wait until the window is up. Each item may fail without the others. */
export async function runDeferredStartup(core: MainCore, services: Services, initialLink: string | undefined) {
  const { log, ipcRegistry } = core;
  async function attempt(name: string, work: () => unknown): Promise<void> {
    try {
      await work();
    } catch (error) {
      log.warn(`[bootstrap:deferred] ${name} failed:`, error);
    }
  }
  function attemptLater(name: string, work: () => unknown): void {
    const timer = setTimeout(attempt, BACKGROUND_WORK_DELAY_MS, name, work);
    ipcRegistry.addCleanup(() => clearTimeout(timer));
  }

  // Not awaited: a sign-in link waits for the user's answer.
  if (initialLink) void attempt("initial deep link", () => deliverDeepLink(core, initialLink, services));
  void attempt("async protocol patch", () => core.urlScheme.patchDevBundle());
  attemptLater("auto updater init", () => startUpdater(core, services));
  attemptLater("log shipper init", () => core.diagnostics.startLogShipper(core.settings));
  void attempt("failed update notice", () => core.updates.tellOfFailedVersion());
  core.watchdogs.threadpoolProbe.start();
  if (!core.shell.app.isPackaged) void attempt("test run", () => startDevTestHarness(core, services.auth.coordinator));
}

function startUpdater({ updates, ipcRegistry, drafts, getMainWindow, log }: MainCore, services: Services): void {
  const { triggerImmediateCheck } = updates.registerAutoUpdater({
    ipcRegistry,
    withDraftSaveProtectionForUpdate: drafts.withDraftSaveProtectionForUpdate,
    hasMainWindow: () => getMainWindow() !== null,
  });
  if (!services.pendingImmediateUpdateCheck || !triggerImmediateCheck) return;
  log.info("[bootstrap:deferred] triggering immediate update check (user requested retry)");
  triggerImmediateCheck();
}
