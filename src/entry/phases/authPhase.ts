/*
 * Starts the session on the database that the infrastructure phase supplies, and routes deep links
 * to that session's links. The type of the services is taken from what runAuthPhase returns, so a
 * field added there reaches the later phases without a second declaration.
 */
import type { AppWindow } from "@korvane/shell";
import { routeDeepLinkToAuth } from "../../main/auth/links/routeDeepLinkToAuth.ts";
import { startSession } from "../../main/auth/startSession.ts";
import type { MainCore } from "../mainCore.ts";
import type { InfrastructureServices } from "./infrastructurePhase.ts";

export type AuthServices = Awaited<ReturnType<typeof runAuthPhase>>;

export async function runAuthPhase(core: MainCore, { sqlite }: InfrastructureServices) {
  const { shell, settings, paths, diagnostics, broadcast, writeGate, browserMode, ipcRegistry } = core;
  const { language, drafts, agentRef } = core;
  const auth = await startSession({
    shell,
    paths,
    diagnostics,
    broadcast,
    writeGate,
    browserMode,
    ipcRegistry,
    database: sqlite,
    identityBaseUrl: settings.identity.url,
    devLoginSession: settings.devLoginSession,
    withDraftSaveProtection: drafts.withDraftSaveProtection,
    // The agent starts in a later phase, so it is looked up on each call; a value read now would
    // miss it.
    getAgent: () => agentRef.current,
    getLanguage: language.selectShellLanguage,
    fetch,
    now: Date.now,
  });
  return { auth };
}

export function deliverDeepLink(
  { log }: MainCore,
  url: string,
  { auth, windowManager }: AuthServices & { windowManager: { ensureMain(): AppWindow } },
): Promise<void> {
  // The window is passed as a function, so it is asked for only if the router calls it.
  return routeDeepLinkToAuth(url, auth.links, () => windowManager.ensureMain(), log);
}
