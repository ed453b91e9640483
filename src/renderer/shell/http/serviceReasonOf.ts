import { isPlainObject } from "@korvane/protocol";
import { HttpError } from "./apiErrors.ts";

/** Why a service refused, in its own words; "" when it gave none. The error's `message` only names the status. */
export function serviceReasonOf(error: unknown): string {
  if (!(error instanceof HttpError) || !isPlainObject(error.responseData)) return "";
  const { message } = error.responseData;
  return typeof message === "string" ? message.trim() : "";
}
