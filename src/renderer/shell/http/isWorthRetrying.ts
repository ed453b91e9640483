import { AuthRefreshError, HttpError } from "./apiErrors.ts";

const TRY_LATER = [408, 429];

/** A service that has said no would say it again, and who has waited for one that is silent has waited long enough. */
export function isWorthRetrying(error: unknown): boolean {
  if (error instanceof AuthRefreshError) return isWorthRetrying(error.refreshError);
  if (!(error instanceof HttpError)) return Object(error).code !== "TIMEOUT";
  return error.status < 400 || error.status >= 500 || TRY_LATER.includes(error.status);
}
