import labelsByProvider from "./remoteToolLabels.json";

/** The short names of the tools that "tool_action" reaches, by keys such as "dunmere:keepa#get_products". */
export const TOOL_DISPLAY_LABELS: ReadonlyMap<string, string> = new Map(
  Object.entries(labelsByProvider).flatMap(([provider, labels]) =>
    Object.entries(labels).map(([tool, label]) => [`${provider}#${tool}`, label] as const),
  ),
);

/** The agent writes a key with or without its leading "dunmere:". */
export function lookupToolDisplayLabel(key: string): string | undefined {
  const shortKey = key.replace(/^dunmere:/, "");
  return TOOL_DISPLAY_LABELS.get(shortKey) ?? TOOL_DISPLAY_LABELS.get(`dunmere:${shortKey}`);
}
