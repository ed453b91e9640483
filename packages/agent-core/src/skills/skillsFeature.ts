/*
 * Answers the request to list skills: `skills` narrows by scope, then the query is matched,
 * ignoring case, against the name and, in `full` mode, also the description.
 */
import type { Feature } from "../context/Feature.ts";
import type { TurnServices } from "../turn/Run.ts";

export function skillsFeature({ skills }: TurnServices): Feature {
  return {
    handlers: {
      skill: {
        list: ({ scope, query = "", queryMode }) =>
          skills.list(scope).filter(({ name, description }) => {
            const searched = queryMode === "full" ? `${name} ${description}` : name;
            return searched.toLowerCase().includes(query.toLowerCase());
          }),
      },
    },
  };
}
