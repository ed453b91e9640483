import { isPlainObject } from "@korvane/protocol";
import { mapValues, pick } from "es-toolkit";
import type { ModelInput } from "../TurnModel.ts";
import { wireNameOf } from "./historyOf.ts";

/**
 * The tools in the words that every service knows. One that finds another in a single tool refuses each message. What more
 * their schemas ask for, they tell when they are called.
 */
export function wireToolsOf(tools: ModelInput["tools"], model: string) {
  const isGemini = /gemini/i.test(model);

  function plain(schema: unknown): unknown {
    if (!isPlainObject(schema)) return undefined;
    const meant: Record<string, unknown> = { ...schema, ...Object(oneOf(schema.anyOf)) };
    const type = oneOf(meant.type);
    // It leaves an object empty when it isn't told what may stand in it, such as the arguments of an MCP server's tool.
    if (isGemini && type === "object" && !meant.properties) {
      return { type: "string", description: `${meant.description ?? ""} (an object, as its JSON text)`.trim() };
    }
    return {
      ...pick(meant, ["description", "enum", "required"]),
      type,
      items: plain(meant.items),
      properties: isPlainObject(meant.properties) ? mapValues(meant.properties, plain) : undefined,
    };
  }

  return tools.map(({ name, description, parameters }) => ({
    type: "function",
    function: { name: wireNameOf(name), description, parameters: plain(parameters) },
  }));
}

/** What may be null may be left out as well, or written as "null". */
const oneOf = (types: unknown) =>
  Array.isArray(types) ? types.find((type) => type !== "null" && type.type !== "null") : types;
