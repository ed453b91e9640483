import type { Feature } from "../context/Feature.ts";
import type { TurnServices } from "../turn/Run.ts";

/** Not built yet. */
export function browserFeature(_services: TurnServices): Feature {
  return {};
}
