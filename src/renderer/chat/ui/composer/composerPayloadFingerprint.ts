import type { ChatSendPayload } from "../../runtime/requests/ChatSendPayload.ts";

/** Equal for two payloads that would look the same in the composer. */
export function composerPayloadFingerprint(payload: ChatSendPayload): string {
  const { text, contentParts, requestedSkills, references, data, sessionMode } = payload;
  return JSON.stringify({ text, contentParts, requestedSkills, references, files: data.context?.files, sessionMode });
}
