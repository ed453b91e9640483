/*
 * Gives whatever was thrown a fixed code, so that callers needn't parse the message.
 */
import { errorMessage } from "#shared/errorMessage.ts";

export class CdpUnavailableError extends Error {
  override readonly name = "CdpUnavailableError";
  readonly code = "CDP_UNAVAILABLE";

  constructor(reason: unknown) {
    super(`native browser CDP unavailable: ${errorMessage(reason)}`);
  }
}
