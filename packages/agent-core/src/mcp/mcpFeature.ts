/*
 * Answers a request for toolPresentation with an empty list and makes no use of the services.
 */
import type { Feature } from "../context/Feature.ts";
import type { TurnServices } from "../turn/Run.ts";

/** Not built yet. */
export function mcpFeature(_services: TurnServices): Feature {
  return { handlers: { toolPresentation: { get: () => ({ schemaVersion: 1, entries: [], snapshotGeneration: 0 }) } } };
}
