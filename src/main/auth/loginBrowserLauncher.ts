/*
 * Opens the sign-in page in the system's browser and answers with a plain result in both cases. A
 * request is checked first, then announced to the session, then handed to the shell; breadcrumbs
 * mark the request and its acceptance. A refused request and a failed launch both end in `fail`,
 * which reports the error, logs it and builds the answer. The diagnostic ID ties answer, log and
 * report together.
 */
import { randomUUID } from "node:crypto";
import { arch, release, version } from "node:os";
import { CheckError, check, type ErrorReportIdentity } from "@korvane/protocol";
import type { AppWindow, Shell } from "@korvane/shell";
import { captureLoginBrowserFailure, type LoginDiagnostic } from "#shared/auth/captureLoginBrowserFailure.ts";
import {
  DesktopLoginRequest,
  type LoginBrowserFailureCode,
  type LoginBrowserResult,
} from "#shared/auth/loginBrowser.ts";
import { serializeDiagnostic, toPlainValue } from "#shared/auth/serializeDiagnostic.ts";
import type { ErrorReportClient } from "#shared/failures/ErrorReportClient.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { RELEASE_CHANNEL } from "#shared/release.ts";

export interface LoginBrowserOptions {
  shell: Pick<Shell, "app" | "desktop" | "platform">;
  /** Null while error reports are off. */
  errorReportClient: Pick<ErrorReportClient, "capture" | "addBreadcrumb"> | null;
  log: Logger & { sessionId: string };
  getIdentity(): ErrorReportIdentity | null;
  /** Before the browser opens: its link may be back before the opening is confirmed. */
  onWillOpen(): void;
  /** Whether nobody has signed in since. */
  isAwaited(): boolean;
  now(): number;
}

/**
 * What the two failing paths must supply on top of the environment: the code, the IDs and the time
 * taken.
 */
type FailedLaunch = LoginDiagnostic & { code: LoginBrowserFailureCode; diagnosticId: string; durationMs: number };

/** Opens the sign-in page in the system's browser. A failure is reported and answered, never raised. */
export function createLoginBrowserLauncher(options: LoginBrowserOptions) {
  const { shell, errorReportClient, log, now } = options;

  function addBreadcrumb(nativeResult: "requested" | "accepted", fields: object): void {
    const data = { ...fields, nativeResult };
    errorReportClient?.addBreadcrumb({ category: "auth.login-browser", message: nativeResult, data });
    log.info("[auth] login browser", data);
  }

  function fail(error: unknown, window: AppWindow, failure: FailedLaunch): LoginBrowserResult {
    // The failure's own fields come last and win over environment fields of the same name.
    const diagnostic = { ...describeEnvironment(options, window), ...failure };
    const capture = captureLoginBrowserFailure(errorReportClient, error, diagnostic);
    log.error("[auth] login browser failure", serializeDiagnostic(error, diagnostic), capture);
    const { attemptId, diagnosticId, durationMs, code } = failure;
    // Anything can be thrown, so the answer starts from a default name and message that the
    // error's own fields may replace. A thrown string has no such fields and becomes the message;
    // for a null result `Object()` gives an empty object to spread.
    const ownFields = typeof error === "object" ? Object(toPlainValue(error, "$.error")) : {};
    const plainError = { name: "Error", message: String(error), ...ownFields };
    return {
      status: "failed",
      reportingOwner: "main",
      attemptId,
      diagnosticId,
      durationMs,
      code,
      capture,
      error: plainError,
    };
  }

  async function launch(window: AppWindow, given: unknown): Promise<LoginBrowserResult> {
    const startedAt = now();
    // The clock may be set back between two readings, so a negative duration becomes 0.
    const duration = () => ({ durationMs: Math.max(0, now() - startedAt) });
    const ids = { diagnosticId: randomUUID(), windowId: window.id };
    const request = check(DesktopLoginRequest, given);
    if (!request.ok) {
      // `Object()` makes this lookup work for any input: undefined gives "invalid-request", while
      // an `attemptId` of "7" beside a bad URL is kept, so the page can match the answer to its
      // attempt.
      const attemptId = String(Object(given).attemptId ?? "invalid-request");
      const refusal = { ...ids, ...duration(), attemptId, request: given, stage: "request-validation" };
      return fail(new CheckError(request.issues), window, { ...refusal, code: "AUTH_LOGIN_URL_INVALID" });
    }

    const opening = { ...request.value, ...ids, stage: "native-launch" };
    addBreadcrumb("requested", opening);
    // Comes after the check, so a refused request does not make sign-in links expected.
    options.onWillOpen();
    try {
      // `isAwaited` is passed as a function, so that it reads the state at the time of the call
      // and not the state at the start.
      await shell.desktop.openExternal(opening.url, options.isAwaited);
    } catch (error) {
      return fail(error, window, {
        ...opening,
        ...duration(),
        nativeResult: "failed",
        code: "AUTH_BROWSER_LAUNCH_FAILED",
      });
    }
    addBreadcrumb("accepted", { ...opening, ...duration() });
    return { status: "accepted", attemptId: opening.attemptId, diagnosticId: ids.diagnosticId, ...duration() };
  }

  return { launch };
}

function describeEnvironment({ shell: { app, platform }, log, getIdentity }: LoginBrowserOptions, window: AppWindow) {
  try {
    return {
      appVersion: app.version,
      isPackaged: app.isPackaged,
      platform,
      architecture: arch(),
      osRelease: release(),
      osVersion: version(),
      shellVersion: app.versions.shell,
      engineVersion: app.versions.engine,
      runtimeVersion: app.versions.runtime,
      channel: RELEASE_CHANNEL,
      sessionId: log.sessionId,
      identity: getIdentity(),
      senderUrl: window.url(),
      senderDestroyed: window.isDestroyed(),
    };
  } catch (environmentCollectionError) {
    // Trouble while collecting these details, for instance from the window, must not hide the
    // launch failure, so it becomes a field of the same report.
    return { environmentCollectionError };
  }
}
