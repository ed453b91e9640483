/*
 * Yields an empty feature, so boards bring no tools or handlers.
 */
import type { Feature } from "../context/Feature.ts";
import type { TurnServices } from "../turn/Run.ts";

/** Not built yet. */
export function boardsFeature(_services: TurnServices): Feature {
  return {};
}
