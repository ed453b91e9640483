import { isPlainObject } from "@korvane/protocol";
import { mapValues } from "es-toolkit";
import type { ModelInput } from "../TurnModel.ts";
import { wireNameOf } from "./historyOf.ts";
import type { ModelHabits } from "./ModelHabits.ts";

/** In a schema under these stand names of the tool's own, not keywords. */
const NAMING = ["properties", "patternProperties", "$defs", "definitions"];
const SOMETIMES_REFUSED = ["additionalProperties", "default"];

/** The tools as this model takes them, and the keywords that it might refuse. */
export function wireToolsOf(tools: ModelInput["tools"], habits: ModelHabits) {
  const keywords = new Set<string>();
  function schemaOf(schema: unknown): unknown {
    if (Array.isArray(schema)) return schema.map(schemaOf);
    if (!isPlainObject(schema)) return schema;
    const kept = Object.entries(schema).filter(([name]) => name !== "$schema" && habits.takesField(name));
    return Object.fromEntries(
      kept.map(([name, value]) => {
        if (SOMETIMES_REFUSED.includes(name)) keywords.add(name);
        if (name === "default" || name === "enum" || name === "const") return [name, value];
        return [name, NAMING.includes(name) && isPlainObject(value) ? mapValues(value, schemaOf) : schemaOf(value)];
      }),
    );
  }
  const functions = tools.map(({ name, description, parameters }) => ({
    type: "function",
    function: { name: wireNameOf(name), description, parameters: schemaOf(parameters) },
  }));
  return { functions, keywords };
}
