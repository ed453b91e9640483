/**
 * Builds the cache keys of the plugin queries. Each begins with the three parts of `all`, so
 * invalidating that one reaches the others.
 */
const keyOf = (part: string) => (accountId: string, companyId: string, pluginName: string) =>
  ["plugins", accountId, companyId, part, pluginName] as const;

export const pluginQueryKeys = {
  all: (accountId: string, companyId: string) => ["plugins", accountId, companyId] as const,
  list: (accountId: string, companyId: string) => ["plugins", accountId, companyId, "list"] as const,
  health: keyOf("health"),
  update: keyOf("update"),
  skills: keyOf("skills"),
  userProfile: keyOf("userProfile"),
};
