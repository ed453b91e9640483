/*
 * Maps the sign-in, company switch and deep link functions offered to a page onto channels of the
 * main process. It keeps no state and looks at no payload: each entry is simply what request, send
 * or listen returns for its channel, so arguments, results and failures are whatever MainChannels
 * makes of them.
 */
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import type { MainChannels } from "./mainChannels.ts";

/**
 * These functions are taken off their object, so MainChannels must not rely on "this" inside them.
 */
export function createAuthApi({ request, send, listen }: MainChannels) {
  return {
    getCompanySwitchDiagnostic: request(IpcChannels.COMPANY_SWITCH_DIAGNOSTIC_GET),
    onCompanySwitchDiagnostic: listen(IpcChannels.COMPANY_SWITCH_DIAGNOSTIC),
    acknowledgeCompanySwitch: request(IpcChannels.COMPANY_SWITCH_DIAGNOSTIC_ACK),
    openLoginBrowser: request(IpcChannels.AUTH_OPEN_LOGIN_BROWSER),
    getSnapshot: request(IpcChannels.AUTH_GET_SNAPSHOT),
    getAppContext: request(IpcChannels.AUTH_GET_APP_CONTEXT),
    getRefreshToken: request(IpcChannels.AUTH_GET_REFRESH_TOKEN),
    getPendingDeepLinkRequest: request(IpcChannels.AUTH_GET_PENDING_DEEP_LINK_REQUEST),
    resolvePendingDeepLinkRequest: request(IpcChannels.AUTH_RESOLVE_PENDING_DEEP_LINK_REQUEST),
    ensureFreshSession: request(IpcChannels.AUTH_ENSURE_FRESH_SESSION),
    switchCompany: request(IpcChannels.AUTH_SWITCH_COMPANY),
    debugLogin: request(IpcChannels.AUTH_DEBUG_LOGIN),
    logout: request(IpcChannels.AUTH_LOGOUT),
    reportProfile: send(IpcChannels.AUTH_REPORT_PROFILE),
    onChanged: listen(IpcChannels.AUTH_CHANGED),
    onExpired: listen(IpcChannels.AUTH_EXPIRED),
    onLoginFailed: listen(IpcChannels.AUTH_LOGIN_FAILED),
    onLoginActivating: listen(IpcChannels.AUTH_LOGIN_ACTIVATING),
    onLogoutComplete: listen(IpcChannels.AUTH_LOGOUT_COMPLETE),
    onAppContext: listen(IpcChannels.APP_CONTEXT_SWITCH),
    onPendingDeepLinkRequest: listen(IpcChannels.AUTH_PENDING_DEEP_LINK_REQUEST),
  };
}
