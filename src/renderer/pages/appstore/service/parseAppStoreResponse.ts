/*
 * Opens the envelope around an App Store answer and checks what it holds. Refusals are looked for
 * first, so that the service's own message and code reach the caller; what remains must fit the
 * success envelope, then the caller's record.
 */
import { type Check, check, openRecord, z } from "@korvane/protocol";
import { BusinessError } from "../../../shell/http/apiErrors.ts";
import { annotateError } from "../../../shell/operations/errorObservations.ts";
import { parseWithContract } from "../../../shell/operations/parseWithContract.ts";

const SUCCESS = 200;
const CONTEXT = { source: "http" };
const SuccessEnvelope = openRecord({ code: z.literal(SUCCESS), message: z.string().optional(), data: z.unknown() });
const AppStoreErrorEnvelope = openRecord({ code: z.number(), message: z.string().optional() });

/** What is in the envelope. This service refuses with HTTP status 200 and a code of its own. */
export function parseAppStoreResponse<Value>(body: unknown, record: Check<Value>, name = "AppStoreResponse"): Value {
  // A body without a numeric `code` isn't taken for a refusal; it fails below as a broken
  // contract.
  const refusal = check(AppStoreErrorEnvelope, body);
  if (refusal.ok && refusal.value.code !== SUCCESS) {
    const { code, message } = refusal.value;
    const error = new BusinessError({ code, message: message?.trim() || "App Store request failed" }, SUCCESS);
    annotateError(error, { stage: "response", context: { ...CONTEXT, businessCode: code } });
    throw error;
  }
  const { data } = parseWithContract(SuccessEnvelope, body, "AppStoreSuccessEnvelope", CONTEXT);
  return parseWithContract(record, data, name, CONTEXT);
}
