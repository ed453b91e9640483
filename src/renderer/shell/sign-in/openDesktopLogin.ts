/*
 * Builds the sign-in address and carries a login request across `window.authAPI`, checking the
 * data on both sides of the call. A bad request, a missing bridge, a rejected call and an answer
 * that doesn't fit each become a `DesktopLoginError`. A launch that the main process itself
 * reports as failed is no error here: it comes back as a result with the status "failed".
 */
import { CheckError, check, keepingRecord, nonNegativeNumber, openRecord, taggedBy, z } from "@korvane/protocol";
import { DesktopLoginRequest, type LoginBrowserResult } from "#shared/auth/loginBrowser.ts";
import { RELEASE_CHANNEL } from "#shared/release.ts";
import { hasBridge } from "../hasBridge.ts";
import { pageSettings } from "../pageSettings.ts";

const answered = { attemptId: z.string(), diagnosticId: z.string(), durationMs: nonNegativeNumber };
const LoginBrowserLaunchResult: z.ZodType<LoginBrowserResult> = taggedBy("status", [
  openRecord({ ...answered, status: z.literal("accepted") }),
  openRecord({
    ...answered,
    status: z.literal("failed"),
    reportingOwner: z.literal("main"),
    code: z.enum(["AUTH_BROWSER_LAUNCH_FAILED", "AUTH_LOGIN_URL_INVALID"]),
    error: keepingRecord({ name: z.string(), message: z.string(), stack: z.string().optional() }),
    capture: openRecord({ status: z.enum(["requested", "disabled", "failed"]), eventId: z.string().nullable() }),
  }),
]);

export class DesktopLoginError extends Error {
  override readonly name = "DesktopLoginError";

  constructor(
    readonly code: "AUTH_LOGIN_URL_INVALID" | "AUTH_LOGIN_BRIDGE_UNAVAILABLE" | "AUTH_LOGIN_IPC_FAILED",
    message: string,
    cause?: unknown,
  ) {
    super(message, { cause });
  }
}

/** The web console's sign-in page, which calls the application back through a link. */
export function desktopLoginUrl(): string {
  const query = new URLSearchParams({ source: "desktop", app: "korvane", channel: RELEASE_CHANNEL });
  // The path starts with a slash, so it replaces whatever path the configured address has and
  // keeps only its origin.
  return new URL(`/auth/login?${query}`, pageSettings().webAdmin.url).href;
}

/** Asks the main process to open the system's browser. Fails with a `DesktopLoginError`. */
export async function openDesktopLogin(given: DesktopLoginRequest): Promise<LoginBrowserResult> {
  const request = check(DesktopLoginRequest, given);
  if (!request.ok) {
    throw new DesktopLoginError("AUTH_LOGIN_URL_INVALID", "Invalid desktop login URL", new CheckError(request.issues));
  }
  if (!hasBridge()) throw new DesktopLoginError("AUTH_LOGIN_BRIDGE_UNAVAILABLE", "Desktop login bridge is unavailable");

  const answer = await window.authAPI.openLoginBrowser(request.value).catch((cause: unknown) => {
    throw new DesktopLoginError("AUTH_LOGIN_IPC_FAILED", "Desktop login IPC failed", cause);
  });
  const result = check(LoginBrowserLaunchResult, answer);
  // An answer counts only for the attempt that asked: a well-formed one with another `attemptId`
  // is refused like a malformed one. In both cases `cause` is a plain object with the answer and
  // the problem, not an `Error`.
  if (result.ok && result.value.attemptId === given.attemptId) return result.value;
  const cause = { answer, problem: result.ok ? "attemptId mismatch" : result.issues };
  throw new DesktopLoginError("AUTH_LOGIN_IPC_FAILED", "Invalid desktop login IPC response", cause);
}
