import { PROMPT_TOKEN } from "../templates/promptTokens.ts";
import { asText, type FieldValue } from "./fieldValues.ts";

/** A token without a value, or with the empty text, stays as it is written. Values go in as they are. */
export function fillPromptTokens(template: string, values: ReadonlyMap<string, FieldValue>) {
  const unresolved = new Set<string>();
  const text = template.replaceAll(PROMPT_TOKEN, (token, name: string) => {
    const value = values.get(name.trim());
    if (value) return asText(value);
    unresolved.add(name.trim());
    return token;
  });
  return { text, unresolvedTokens: [...unresolved] };
}
