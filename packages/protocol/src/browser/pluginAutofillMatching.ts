import { parsePageAddress } from "./parsePageAddress.ts";
import type { PluginAutofillRuleFile, PluginLoginSurface, ReviewedPluginAutofillRule } from "./pluginAutofillRules.ts";

/** A rule for each surface of the enabled files, in their order. */
export function compilePluginAutofillRules(files: readonly PluginAutofillRuleFile[]): ReviewedPluginAutofillRule[] {
  return files.flatMap((file) => {
    if (!file.enabled) return [];
    return file.surfaces.map(
      ({ id, frame, regionSelector, origins: [origin, ...additionalOrigins] = [], ...rest }) => ({
        pluginId: file.pluginId,
        ...(origin && { origin, additionalOrigins }),
        // A frame's id differs with every page: it is admitted by its parent.
        frameIds: frame === "top" ? [0] : [],
        ...rest,
      }),
    );
  });
}

export function matchesReviewedPluginAutofillOrigin(rule: ReviewedPluginAutofillRule, origin: string): boolean {
  return admitsOrigin([rule.origin, ...(rule.additionalOrigins ?? [])], rule.originPatterns, origin);
}

/** Whether a page of this origin may hold the rule's or surface's frame. */
export function matchesPluginParentOrigin(
  { parentOrigins, parentOriginPatterns }: Pick<PluginLoginSurface, "parentOrigins" | "parentOriginPatterns">,
  origin: string,
): boolean {
  return admitsOrigin(parentOrigins, parentOriginPatterns, origin);
}

export function matchesPluginLoginPath(
  { paths, pathPrefixes = [] }: Pick<PluginLoginSurface, "paths" | "pathPrefixes">,
  pathname: string,
): boolean {
  return paths.includes(pathname) || pathPrefixes.some((prefix) => pathname.startsWith(prefix));
}

export function matchesPluginLoginSurfaceUrl(surface: PluginLoginSurface, url: string): boolean {
  const address = parsePageAddress(url);
  return (
    address?.protocol === "https:" &&
    admitsOrigin(surface.origins, surface.originPatterns, address.origin) &&
    matchesPluginLoginPath(surface, address.pathname)
  );
}

function admitsOrigin(origins: (string | undefined)[] = [], patterns: string[] = [], origin: string): boolean {
  if (!origin.startsWith("https://") || parsePageAddress(origin)?.origin !== origin) return false;
  // The group keeps the anchors around every alternative: "^https://a|b$" alone would admit any host that begins with "a".
  return origins.includes(origin) || patterns.some((pattern) => new RegExp(`^(?:${pattern})$`).test(origin));
}
