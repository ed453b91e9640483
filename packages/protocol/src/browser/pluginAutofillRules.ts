import {
  isPlainObject,
  nonBlankText,
  nonEmptyText,
  nonNegativeInteger,
  type ReportIssue,
  repeatedIndexes,
  strictRecord,
  taggedBy,
  withRules,
} from "../checkKit.ts";
import * as z from "../z.ts";

const HttpsOrigin = z
  .string()
  .refine((text) => text.startsWith("https://") && URL.canParse(text) && new URL(text).origin === text, {
    message: "Expected an exact HTTPS origin",
  });
const OriginPattern = z.string().refine(isOriginPattern, {
  message: "Origin patterns must be valid, anchored HTTPS regular expressions",
});
const Path = z.string().startsWith("/");

const someOrigins = z.array(HttpsOrigin).min(1).optional();
const somePatterns = z.array(OriginPattern).min(1).optional();
const place = {
  originPatterns: somePatterns,
  paths: z.array(Path).min(1),
  pathPrefixes: z.array(Path).optional(),
  parentOrigins: someOrigins,
  parentOriginPatterns: somePatterns,
};

const Surface = strictRecord({
  id: nonEmptyText,
  frame: z.enum(["top", "iframe"]),
  origins: someOrigins,
  ...place,
  regionSelector: nonBlankText,
});
const PasswordSurface = Surface.extend({ selectors: strictRecord({ username: nonBlankText, password: nonBlankText }) });

/** A page or frame on which a plugin asks for its login. Only those of a password login have selectors. */
export type PluginLoginSurface = z.infer<typeof Surface> & Partial<z.infer<typeof PasswordSurface>>;

const ruleFileHead = { schemaVersion: z.literal(1), pluginId: z.string().regex(/^[a-z0-9]+(-[a-z0-9]+)*$/) };

/** The reviewed login rules of one plugin. */
export const PluginAutofillRuleFile = z.preprocess(
  withoutVersionKeys,
  withRules(
    taggedBy("loginMode", [
      strictRecord({
        ...ruleFileHead,
        enabled: z.boolean(),
        loginMode: z.literal("password"),
        surfaces: z.array(withRules(PasswordSurface, surfaceRule)).min(1),
      }),
      strictRecord({
        ...ruleFileHead,
        enabled: z.literal(false),
        loginMode: z.literal("sms"),
        manualReason: nonEmptyText,
        surfaces: z.array(withRules(Surface, surfaceRule)).min(1),
      }),
    ]),
    ({ surfaces }, report) => {
      for (const index of repeatedIndexes(surfaces, ({ id }) => id)) {
        report(["surfaces", index, "id"], "Duplicate surface id");
      }
    },
  ),
);
export type PluginAutofillRuleFile = z.infer<typeof PluginAutofillRuleFile>;

export const PluginAutofillRuleFiles = withRules(z.array(PluginAutofillRuleFile), (files, report) => {
  for (const index of repeatedIndexes(files, ({ pluginId }) => pluginId)) {
    report([index, "pluginId"], "Duplicate plugin identity");
  }
});

/** What a surface is compiled to, and what a request for a fill is held against. */
export const ReviewedPluginAutofillRule = z.preprocess(
  withoutVersionKeys,
  withRules(
    strictRecord({
      pluginId: nonEmptyText,
      origin: HttpsOrigin.optional(),
      additionalOrigins: z.array(HttpsOrigin).optional(),
      ...place,
      frameIds: z.array(nonNegativeInteger),
      selectors: strictRecord({ username: nonBlankText.optional(), password: nonBlankText.optional() }),
    }),
    (rule, report) => {
      if (!rule.origin && !rule.originPatterns) report([], "At least one exact origin or origin pattern is required");
      if (rule.frameIds.length === 0 && !rule.parentOrigins && !rule.parentOriginPatterns) {
        report([], "Frame ids or parent origins are required");
      }
    },
  ),
);
export type ReviewedPluginAutofillRule = z.infer<typeof ReviewedPluginAutofillRule>;

function surfaceRule(surface: z.infer<typeof Surface>, report: ReportIssue): void {
  if (!surface.origins && !surface.originPatterns) {
    report([], "At least one exact origin or origin pattern is required");
  }
  const namesParents = Boolean(surface.parentOrigins || surface.parentOriginPatterns);
  if (namesParents !== (surface.frame === "iframe")) report([], "Only iframe surfaces require parentOrigins");
}

function isOriginPattern(text: string): boolean {
  if (text.length > 2048 || !text.startsWith("^https://") || !text.endsWith("$")) return false;
  try {
    return Boolean(new RegExp(text));
  } catch {
    return false;
  }
}

/** The service may tie rules to a plugin's builds. They hold for the build that it delivers with them. */
function withoutVersionKeys(given: unknown): unknown {
  if (!isPlainObject(given)) return given;
  const { extensionId, supportedVersions, versions, ...rest } = given;
  return rest;
}
