import { HttpError } from "./apiErrors.ts";

const TRY_LATER = [408, 429];

/** The service has understood and said no: asking again would only make the user wait for the same answer. */
export function isFinalRefusal(error: unknown): boolean {
  return error instanceof HttpError && error.status >= 400 && error.status < 500 && !TRY_LATER.includes(error.status);
}
