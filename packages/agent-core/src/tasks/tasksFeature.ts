/*
 * Supplies a feature with nothing in it, and reads neither the services nor the conversations.
 */
import type { Feature } from "../context/Feature.ts";
import type { Conversations } from "../turn/Conversations.ts";
import type { TurnServices } from "../turn/Run.ts";

/** Not built yet. */
export function tasksFeature(_services: TurnServices, _conversations: Conversations): Feature {
  return {};
}
