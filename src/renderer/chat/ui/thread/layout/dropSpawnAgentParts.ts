/*
 * Takes the spawn tool's parts out of the messages, and drops a message altogether when nothing
 * else was in it.
 */
import type { UiMessage } from "../../../runtime/messages/UiMessage.ts";
import { SPAWN_TOOL, toolNameOf, withChangedParts } from "./messageParts.ts";

/** A child session doesn't show children of its own. */
export function dropSpawnAgentParts(messages: readonly UiMessage[]): UiMessage[] {
  return messages.flatMap((message) => {
    const kept = withChangedParts(message, (part) => (toolNameOf(part) === SPAWN_TOOL ? [] : part));
    // A message that comes back as the same object stays, even without parts.
    return kept !== message && kept.parts.length === 0 ? [] : kept;
  });
}
