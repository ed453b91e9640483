import type { ScenarioField } from "./catalogRecords.ts";

/** A {{token}} of a prompt template; its name is the first group, trimmed. For `matchAll` and `replaceAll`. */
export const PROMPT_TOKEN = /\{\{([^{}]+)\}\}/g;

/** The token names in order of appearance, repeats included. */
export function extractPromptTokens(promptTemplate: string): string[] {
  return Array.from(promptTemplate.matchAll(PROMPT_TOKEN), ([, name = ""]) => name.trim());
}

/** The tokens that a field fills. */
export function bindingNames(field: ScenarioField): string[] {
  return [field.templateKey || field.id, ...(field.promptAliases ?? [])];
}

/** The first token that none of the fields fills. */
export function findUnboundToken(promptTemplate: string, fields: readonly ScenarioField[]): string | undefined {
  const bound = new Set(fields.flatMap(bindingNames));
  return extractPromptTokens(promptTemplate).find((token) => !bound.has(token));
}
