import { translate } from "../../i18n/i18n.ts";
import { toast } from "../../ui-kit/feedback/toast.ts";
import { HttpError } from "../http/apiErrors.ts";
import { callFailureText } from "../http/callFailureText.ts";
import { openWebAdminHandoff } from "./webAdminHandoff.ts";

/** Opens a page of the console in the system's browser, signed in. Never rejects: a failure is told in a toast. */
export async function openWebAdminPage(path: string, failureTitle?: string): Promise<void> {
  await openWebAdminHandoff(path).catch((error) => showOpenFailure(error, failureTitle));
}

/** Tells that the console, or another web page, couldn't be opened. */
export function showOpenFailure(error: unknown, title = translate("loginBrowserLaunchFailed")): void {
  const isForbidden = error instanceof HttpError && error.status === 403;
  toast.error({ title, description: isForbidden ? translate("accessForbidden") : callFailureText(error) });
}
