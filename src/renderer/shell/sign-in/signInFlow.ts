/*
 * Keeps the state of the latest sign-in attempt and moves it from the click to its end.
 * `startSignIn` marks the attempt pending and has the browser opened; once that is accepted it
 * returns with the state still pending, and the listeners from `followSignIn` end it later. Both
 * paths finish through `endSignIn`, which also clears `signingIn` in the app state.
 */
import { create } from "zustand";
import { captureLoginBrowserFailure } from "#shared/auth/captureLoginBrowserFailure.ts";
import { textLookup } from "#shared/i18n/textLookup.ts";
import { RELEASE_CHANNEL } from "#shared/release.ts";
import { currentLanguage, translate } from "../../i18n/i18n.ts";
import { errorReportingHub } from "../../telemetry/pageReporter.ts";
import { toast } from "../../ui-kit/feedback/toast.ts";
import { appShellTexts } from "../appShellTexts.ts";
import { hasBridge } from "../hasBridge.ts";
import { getAppState, onDidChangeAppState, useAppStateStore } from "../state/useAppStateStore.ts";
import { stopAll } from "../stopAll.ts";
import { isOnline } from "../useOnlineStatus.ts";
import { DesktopLoginError, desktopLoginUrl, openDesktopLogin } from "./openDesktopLogin.ts";

/**
 * The optional `attemptId` lets code read it without looking at `kind` first; outside "pending" it
 * is undefined and matches no attempt.
 */
export type SignInState = { kind: "idle" | "failed"; attemptId?: undefined } | { kind: "pending"; attemptId: string };

const FAILURE_STAGES = {
  AUTH_LOGIN_BRIDGE_UNAVAILABLE: "bridge",
  AUTH_LOGIN_URL_INVALID: "request-validation",
  AUTH_LOGIN_IPC_FAILED: "ipc",
};

/** Outside the page: the starting screen replaces it while the browser's answer is handled, and that may fail. */
export const useSignInStore = create<SignInState>(() => ({ kind: "idle" }));

/** Follows a sign-in from the browser's call back to its end. */
export function followSignIn(): () => void {
  return stopAll(
    window.authAPI.onLoginActivating(() => {
      if (!getAppState().session.authenticated) useAppStateStore.getState().setSigningIn(true);
    }),
    window.authAPI.onLoginFailed(onLinkFailed),
    onDidChangeAppState(
      ({ access }) => access.status === "ready" || access.status === "error",
      (hasAnswer) => hasAnswer && endSignIn("idle"),
    ),
    // The service may end the new session at its first request, and then no word on access comes.
    onDidChangeAppState(
      ({ session }) => session.authenticated,
      (authenticated) => !authenticated && getAppState().signingIn && endSignIn("failed"),
    ),
  );
}

/**
 * With a session still there, only the link has failed: the state goes back to idle and a warning
 * says so. Without one, the sign-in itself has failed.
 */
function onLinkFailed(): void {
  const { authenticated } = getAppState().session;
  endSignIn(authenticated ? "idle" : "failed");
  if (authenticated) toast.warning(textLookup(appShellTexts, currentLanguage())("linkNotFollowed"));
}

export function endSignIn(kind: "idle" | "failed"): void {
  // `true` replaces the whole state. A merge would leave the pending attempt's id behind, and a
  // late answer could still match it.
  useSignInStore.setState({ kind }, true);
  useAppStateStore.getState().setSigningIn(false);
}

export async function startSignIn(inputMethod: "keyboard" | "pointer"): Promise<void> {
  const attemptId = crypto.randomUUID();
  // Only an idle state makes it a first try. After a failure, or while another attempt is still
  // pending, it is a retry.
  const trigger = useSignInStore.getState().kind === "idle" ? "initial" : "retry";
  const request = {
    attemptId,
    url: desktopLoginUrl(),
    trigger,
    uiContext: captureLoginUiContext(inputMethod),
  } as const;
  const diagnostic = { ...request, diagnosticId: attemptId };
  const startedAt = Date.now();
  useSignInStore.setState({ kind: "pending", attemptId }, true);
  addLoginBrowserBreadcrumb({ ...diagnostic, stage: "renderer-requested" });
  try {
    const result = await openDesktopLogin(request);
    addLoginBrowserBreadcrumb({ ...diagnostic, stage: "renderer-response", result });
    if (result.status === "accepted") return;
  } catch (error) {
    if (!(error instanceof DesktopLoginError)) throw error;
    reportRendererLoginFailure(error, { ...diagnostic, durationMs: Date.now() - startedAt });
  }
  // Only the latest attempt may touch the screen. If A is pending, B is started and then A fails,
  // the store holds B's id, so A neither ends B nor shows a toast. The same goes for an attempt
  // that has already ended, as the id is then undefined.
  if (useSignInStore.getState().attemptId !== attemptId) return;
  endSignIn("idle");
  toast.error(translate("loginBrowserLaunchFailed"));
}

function captureLoginUiContext(inputMethod: string) {
  return { visibilityState: document.visibilityState, hasFocus: document.hasFocus(), online: isOnline(), inputMethod };
}

function addLoginBrowserBreadcrumb(diagnostic: { stage: string; [field: string]: unknown }): void {
  errorReportingHub()?.addBreadcrumb({ category: "auth.login-browser", message: diagnostic.stage, data: diagnostic });
}

function reportRendererLoginFailure(error: DesktopLoginError, diagnostic: { attemptId: string; durationMs: number }) {
  const { code, cause } = error;
  // A rejected call has the underlying error as its cause, which tells more than the wrapper, so
  // that is captured. An answer that didn't fit has a plain object there, so the wrapper is
  // captured itself. `classificationError` is the wrapper either way.
  const reported = code === "AUTH_LOGIN_IPC_FAILED" && cause instanceof Error ? cause : error;
  captureLoginBrowserFailure(errorReportingHub(), reported, {
    ...diagnostic,
    code,
    stage: FAILURE_STAGES[code],
    classificationError: error,
    userAgent: navigator.userAgent,
    pageUrl: location.href,
    platform: hasBridge() ? window.desktopAPI.platform : navigator.platform,
    channel: RELEASE_CHANNEL,
  });
}
