import type { CdpSender } from "./CdpConnection.ts";
import { CdpError } from "./CdpError.ts";
import { type CdpFields, fieldsOf } from "./cdpFields.ts";

/** Waits for a promise and gives the value as JSON; what JSON can't hold comes as its description. */
export async function evaluateInSession(
  sender: CdpSender,
  sessionId: string,
  script: { expression: string; userGesture?: boolean; throwOnSideEffect?: boolean },
  limit?: { timeoutMs: number },
): Promise<unknown> {
  const params = { ...script, awaitPromise: true, returnByValue: true };
  const { result, exceptionDetails } = await sender.send("Runtime.evaluate", params, sessionId, limit);
  if (exceptionDetails) throw new CdpError("EVALUATE_FAILED", describeException(fieldsOf(exceptionDetails)));
  const remoteObject = fieldsOf(result);
  if (remoteObject.type === "undefined") return undefined;
  return "value" in remoteObject ? remoteObject.value : remoteObject.description;
}

function describeException({ exception, text }: CdpFields): string {
  const { description } = fieldsOf(exception);
  if (typeof description === "string") return description;
  return typeof text === "string" ? text : "Page evaluation failed";
}
