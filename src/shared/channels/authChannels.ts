/*
 * Types what pages and the main process exchange about sign-in, the current company, deep links
 * and the identity used in error reports. Several states come in two forms: a request that reads
 * the present value, and an event that carries the same type when main pushes one. A page can thus
 * read the value first and then follow the events without converting between shapes.
 */
import type { AppContext, AuthSnapshot, EnsureFreshSessionInput, SwitchContextResult } from "@korvane/protocol";
import type {
  DeepLinkSwitchDecision,
  DeepLinkSwitchResolution,
  PendingDeepLinkRequest,
} from "../auth/deepLinkRequests.ts";
import type { DesktopLoginRequest, LoginBrowserResult } from "../auth/loginBrowser.ts";
import type {
  AuthExpiredReason,
  ErrorReportIdentityUpdate,
  ReportedProfile,
  SwitchCompanyRequest,
} from "../auth/sessionRecords.ts";
import type { CompanySwitchAcknowledgement, CompanySwitchAttempt } from "../failures/companySwitchRecords.ts";
import type { Event, OneWay, Request } from "./channelKinds.ts";

/**
 * A pending deep link is read by request or pushed by event, and the user's decision goes back
 * through the resolve request, which has an answer of its own. The company-switch diagnostics
 * follow the same pattern, with a boolean as the answer to the acknowledgement. Null is a regular
 * value for the app context, the refresh token and a pending link, so callers have to handle it.
 */
export interface AuthChannels {
  "auth:open-login-browser": Request<[request: DesktopLoginRequest], LoginBrowserResult>;
  "auth:getSnapshot": Request<[], AuthSnapshot>;
  "auth:getAppContext": Request<[], AppContext | null>;
  "auth:getRefreshToken": Request<[], string | null>;
  "auth:getPendingDeepLinkRequest": Request<[], PendingDeepLinkRequest | null>;
  "auth:resolvePendingDeepLinkRequest": Request<[decision: DeepLinkSwitchDecision], DeepLinkSwitchResolution>;
  "auth:ensureFreshSession": Request<[input?: EnsureFreshSessionInput], AuthSnapshot>;
  "auth:switchCompany": Request<[request: SwitchCompanyRequest], SwitchContextResult>;
  /** A packaged build has no handler for it. */
  "auth:debugLogin": Request;
  "auth:logout": Request;
  "auth:report-profile": OneWay<[profile: ReportedProfile | null]>;
  "diagnostics:company-switch:get": Request<[], CompanySwitchAttempt | null>;
  "diagnostics:company-switch:ack": Request<[acknowledgement: CompanySwitchAcknowledgement], boolean>;
  "diagnostics:company-switch": Event<CompanySwitchAttempt | null>;
  "error-report:get-identity": Request<[], ErrorReportIdentityUpdate>;
  "error-report:identity": Event<ErrorReportIdentityUpdate>;
  /** After a sign-in, a restore and each refresh; a switch, a logout and an expiry have events of their own. */
  "auth:changed": Event<AuthSnapshot>;
  "auth:expired": Event<{ reason: AuthExpiredReason }>;
  "auth:login-failed": Event<{ reason: "authentication-failed" }>;
  "auth:login-activating": Event;
  "auth:logout-complete": Event;
  "auth:pending-deep-link-request": Event<PendingDeepLinkRequest | null>;
  "appContext:switch": Event<AppContext>;
  "deep-link": Event<string>;
}
