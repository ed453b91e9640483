import { nonEmptyText, openRecord, z } from "@korvane/protocol";

export const DesktopLoginRequest = openRecord({
  attemptId: nonEmptyText,
  url: z.url().regex(/^https?:\/\//i),
  trigger: z.enum(["initial", "retry"]).default("initial"),
  uiContext: openRecord({
    visibilityState: z.string(),
    hasFocus: z.boolean(),
    online: z.boolean(),
    inputMethod: z.string(),
  })
    .partial()
    .optional(),
});
/** As a page writes it, without the default. */
export type DesktopLoginRequest = z.input<typeof DesktopLoginRequest>;

export interface LoginFailureCapture {
  status: "requested" | "disabled" | "failed";
  eventId: string | null;
}

export type LoginBrowserFailureCode = "AUTH_LOGIN_URL_INVALID" | "AUTH_BROWSER_LAUNCH_FAILED";

export type LoginBrowserResult = { attemptId: string; diagnosticId: string; durationMs: number } & (
  | { status: "accepted" }
  | {
      status: "failed";
      /** The page need not report this failure again. */
      reportingOwner: "main";
      code: LoginBrowserFailureCode;
      capture: LoginFailureCapture;
      error: { name: string; message: string; stack?: string; [field: string]: unknown };
    }
);
