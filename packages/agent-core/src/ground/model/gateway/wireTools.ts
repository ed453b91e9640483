import { isPlainObject } from "@korvane/protocol";
import { mapValues, pick } from "es-toolkit";
import type { ModelInput } from "../TurnModel.ts";
import { wireNameOf } from "./historyOf.ts";

/**
 * The tools in the words that every service knows. One that finds another in a single tool refuses each message. What more
 * their schemas ask for, they tell when they are called.
 */
export const wireToolsOf = (tools: ModelInput["tools"]) =>
  tools.map(({ name, description, parameters }) => ({
    type: "function",
    function: { name: wireNameOf(name), description, parameters: plain(parameters) },
  }));

function plain(schema: unknown): unknown {
  if (!isPlainObject(schema)) return undefined;
  const meant = { ...schema, ...Object(oneOf(schema.anyOf)) };
  return {
    ...pick(meant, ["description", "enum", "required"]),
    type: oneOf(meant.type),
    items: plain(meant.items),
    properties: isPlainObject(meant.properties) ? mapValues(meant.properties, plain) : undefined,
  };
}

/** What may be null may be left out as well, or written as "null". */
const oneOf = (types: unknown) =>
  Array.isArray(types) ? types.find((type) => type !== "null" && type.type !== "null") : types;
