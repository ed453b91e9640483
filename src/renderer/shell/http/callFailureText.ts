import { translate } from "../../i18n/i18n.ts";
import { getErrorMessageText } from "../getErrorMessageText.ts";
import { AuthRefreshError, HttpError, NetworkError } from "./apiErrors.ts";
import { serviceReasonOf } from "./serviceReasonOf.ts";

/** Why a call of a service failed, for the user to read; "" when all that is known is that it did. */
export function callFailureText(error: unknown): string {
  if (error instanceof AuthRefreshError) return callFailureText(error.refreshError);
  // The browser's own words for a lost connection are "Failed to fetch", in every language.
  if (error instanceof NetworkError) return translate("pleaseCheckYourNetworkSettings");
  return error instanceof HttpError ? serviceReasonOf(error) : getErrorMessageText(error);
}
