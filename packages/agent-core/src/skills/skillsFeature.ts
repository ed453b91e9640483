import type { Feature } from "../context/Feature.ts";
import type { TurnServices } from "../turn/Run.ts";

export function skillsFeature({ skills }: TurnServices): Feature {
  return { handlers: { skill: { list: (params) => skills.list(params) } } };
}
