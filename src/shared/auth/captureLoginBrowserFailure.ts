import type { ErrorReportClient } from "../failures/ErrorReportClient.ts";
import type { LoginFailureCapture } from "./loginBrowser.ts";
import { serializeDiagnostic } from "./serializeDiagnostic.ts";

export interface LoginDiagnostic {
  code: string;
  stage: string;
  attemptId: string;
  diagnosticId?: string;
  platform?: string;
  [field: string]: unknown;
}

/** A sign-in that never comes back from the browser leaves no other trace, so everything known goes into the report. */
export function captureLoginBrowserFailure(
  client: Pick<ErrorReportClient, "capture"> | null,
  error: unknown,
  diagnostic: LoginDiagnostic,
): LoginFailureCapture {
  if (!client) return { status: "disabled", eventId: null };
  const { code, stage, attemptId, diagnosticId, platform = "unknown" } = diagnostic;
  try {
    const eventId = client.capture(error, {
      level: "error",
      tags: {
        component: "auth-login-browser",
        auth_login_code: code,
        auth_login_stage: stage,
        auth_login_attempt_id: attemptId,
        ...(diagnosticId && { auth_login_diagnostic_id: diagnosticId }),
      },
      fingerprint: ["auth-login-browser", code, stage, platform],
      contexts: { auth_login: diagnostic },
      extra: { raw_diagnostic_json: serializeDiagnostic(error, diagnostic) },
    });
    return { status: "requested", eventId };
  } catch {
    return { status: "failed", eventId: null };
  }
}
