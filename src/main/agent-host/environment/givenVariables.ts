import type { Variables } from "@korvane/settings";

/** The variables that have a value; with `keep`, only those of them that it picks. */
export function givenVariables(
  variables: Variables,
  keep: (name: string, value: string) => boolean = () => true,
): Record<string, string> {
  const isKept = (entry: [string, string | undefined]): entry is [string, string] =>
    entry[1] !== undefined && keep(entry[0], entry[1]);
  return Object.fromEntries(Object.entries(variables).filter(isKept));
}

/** The variables that aren't blank, trimmed. */
export function nonBlankVariables(variables: Variables): Record<string, string> {
  const trimmed = Object.entries(givenVariables(variables)).map(([name, value]) => [name, value.trim()]);
  return Object.fromEntries(trimmed.filter(([, value]) => value));
}
