/*
 * Connects the page's auth channels to the session, the links, the sign-in launcher and the
 * diagnostics. Input from the page is unknown data and is checked before use: requests that change
 * something throw on bad input, while acknowledgements and profiles are turned down without an
 * error. The handlers keep no state of their own and read the current context at the time of each
 * call. Acknowledgements and profiles count only if they name the context that is ready now.
 */
import { check, checked, EnsureFreshSessionInput, isSameContext } from "@korvane/protocol";
import type { Shell } from "@korvane/shell";
import { DeepLinkSwitchDecision } from "#shared/auth/deepLinkRequests.ts";
import { ReportedProfile, SwitchCompanyRequest } from "#shared/auth/sessionRecords.ts";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import { CompanySwitchAcknowledgement } from "#shared/failures/companySwitchRecords.ts";
import type { IpcRegistry } from "../app/IpcRegistry.ts";
import type { AuthRuntime, AuthRuntimeParts } from "./buildAuthRuntime.ts";
import { createLoginBrowserLauncher } from "./loginBrowserLauncher.ts";

export interface AuthIpcParts extends Pick<AuthRuntimeParts, "diagnostics" | "broadcast" | "writeGate" | "now"> {
  shell: Pick<Shell, "app" | "desktop" | "platform">;
  /** "" when none is set. */
  devLoginSession: string;
}

export function registerAuthIpc(registry: IpcRegistry, auth: AuthRuntime, parts: AuthIpcParts): void {
  registerSessionChannels(registry, auth, parts);
  registerSignInChannels(registry, auth, parts);
  registerDiagnosticChannels(registry, auth, parts);
}

function registerSessionChannels(registry: IpcRegistry, { coordinator }: AuthRuntime, parts: AuthIpcParts): void {
  registry
    .handle(IpcChannels.AUTH_GET_SNAPSHOT, () => coordinator.getSnapshot())
    .handle(IpcChannels.AUTH_GET_APP_CONTEXT, () => coordinator.getAppContext())
    .handle(IpcChannels.AUTH_GET_REFRESH_TOKEN, () => coordinator.getRefreshToken())
    .handle(IpcChannels.AUTH_LOGOUT, () => coordinator.logout())
    .handle(IpcChannels.AUTH_SWITCH_COMPANY, (_sender, request) => {
      // Bad input throws here, which rejects the page's request before the coordinator is
      // involved.
      const { companyId, force } = checked(SwitchCompanyRequest, request);
      return coordinator.switchCompany(companyId, { force });
    })
    .handle(IpcChannels.AUTH_ENSURE_FRESH_SESSION, (_sender, given) => {
      const input = checked(EnsureFreshSessionInput, given ?? {});
      // The nulls are for the log entry; the coordinator gets `input` as it was given, so its own
      // defaults still apply.
      const { reason = null, forceRefresh = null, minValidForMs = null } = input;
      const fields = { source: "renderer-ipc", reason, forceRefresh, minValidForMs };
      parts.diagnostics.log.info("[auth] auth.ensure_fresh_session.requested", fields);
      // Run inside the write gate, so that a refresh is refused while a backup holds the stores.
      return parts.writeGate.runWrite(() => coordinator.ensureFreshSession(input));
    });
}

function registerSignInChannels(registry: IpcRegistry, auth: AuthRuntime, parts: AuthIpcParts): void {
  const { shell, diagnostics, devLoginSession, now } = parts;
  const loginBrowser = createLoginBrowserLauncher({
    shell,
    errorReportClient: diagnostics.reporter.errorReportClient,
    log: diagnostics.log,
    // These three are functions because the identity and the expected sign-in change after
    // registration.
    getIdentity: () => auth.errorReportIdentity.getCurrent().identity,
    onWillOpen: () => auth.links.expectSignIn(),
    isAwaited: () => auth.links.isSignInExpected(),
    now,
  });
  registry
    .handle(IpcChannels.AUTH_OPEN_LOGIN_BROWSER, ({ window }, request) => loginBrowser.launch(window, request))
    .handle(IpcChannels.AUTH_GET_PENDING_DEEP_LINK_REQUEST, () => auth.links.getPendingDeepLinkRequest())
    .handle(IpcChannels.AUTH_RESOLVE_PENDING_DEEP_LINK_REQUEST, (_sender, decision) =>
      auth.links.resolvePendingDeepLinkRequest(checked(DeepLinkSwitchDecision, decision)),
    );

  // In a packaged app the development login has no handler at all, so everything registered from
  // here on exists only in unpackaged runs.
  if (shell.app.isPackaged) return;
  registry.handle(IpcChannels.AUTH_DEBUG_LOGIN, async () => {
    // An unset session is "", which is caught here instead of being sent off for an exchange.
    if (!devLoginSession) throw new Error("KORVANE_DEV_LOGIN_SESSION is not set");
    await auth.coordinator.acceptDesktopSession(devLoginSession);
  });
}

function registerDiagnosticChannels(registry: IpcRegistry, auth: AuthRuntime, parts: AuthIpcParts): void {
  const { log, companySwitchDiagnostics: switches } = parts.diagnostics;
  // The subscription returns its own undo, which the registry keeps as a cleanup; without it,
  // attempts would go on being broadcast after the channels are gone.
  registry
    .addCleanup(switches.subscribe((attempt) => parts.broadcast(IpcChannels.COMPANY_SWITCH_DIAGNOSTIC, attempt)))
    .handle(IpcChannels.COMPANY_SWITCH_DIAGNOSTIC_GET, () => switches.current())
    .handle(IpcChannels.COMPANY_SWITCH_DIAGNOSTIC_ACK, (_sender, given) => {
      const acknowledgement = check(CompanySwitchAcknowledgement, given);
      // The page names just the company, so the account is taken from the current attempt. With no
      // attempt there is nothing to acknowledge and the answer is false.
      const accountId = switches.current()?.accountId;
      if (!acknowledgement.ok || !accountId) return false;
      const { companyId } = acknowledgement.value;
      // The comparison comes first, so `ack` is not called for a company that is not the ready
      // one. With c2 committed, an acknowledgement for c1 gives false and the attempt stays open.
      return isSameContext({ accountId, companyId }, auth.getReadyContext()) && switches.ack(acknowledgement.value);
    })
    .handle(IpcChannels.ERROR_REPORT_GET_IDENTITY, () => auth.errorReportIdentity.getCurrent())
    .on(IpcChannels.AUTH_REPORT_PROFILE, (_sender, given) => {
      // Null clears the profile in the log; the one for error reports is left alone.
      if (given === null) return log.setLogProfile(null);
      const profile = check(ReportedProfile, given);
      // A profile may arrive late, after a switch or logout. It would then label the new context
      // with the wrong person, so it is dropped.
      if (!profile.ok || !isSameContext(profile.value, auth.getReadyContext())) return;
      const { accountId, companyId, displayName = null, email = null, phone = null } = profile.value;
      log.setLogProfile({ displayName, email, phone });
      // The phone number goes to the log profile only and is left out of the error report
      // identity.
      auth.errorReportIdentity.setProfile({ accountId, companyId, email, name: displayName });
    });
}
