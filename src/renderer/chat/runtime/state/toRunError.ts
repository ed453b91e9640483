import type { ChatRunEventOf } from "@korvane/protocol";
import type { ChatRunError } from "./ChatRuntimeState.ts";

type Failure = Pick<ChatRunEventOf<"RUN_ERROR">, "message" | "retryable" | "errorType" | "errorCode" | "suggestion">;

/** Leaves out what the agent gives as null. */
export function toRunError({ message, retryable, errorType, errorCode, suggestion }: Failure): ChatRunError {
  return {
    message,
    retryable,
    ...(typeof errorType === "string" && { errorType }),
    ...(typeof errorCode === "string" && { errorCode }),
    ...(typeof suggestion === "string" && { suggestion }),
  };
}
