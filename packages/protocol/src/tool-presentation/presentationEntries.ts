/*
 * Validates how one tool's calls are shown on one surface. The field schemas settle the form of
 * each value, and a shared check then compares the fields with one another, which no single field
 * schema can do. That check gathers the templates from the copy and from the rules, reads the
 * placeholders of each, and holds their names against the bindings in both directions. Both
 * versions of an entry go through it and differ only in whether rules are accepted.
 */
import { check, type ReportIssue, repeatedIndexes, strictRecord, withRules } from "../checkKit.ts";
import * as z from "../z.ts";
import {
  isRemoteTargetKey,
  PresentationBinding,
  PresentationCopy,
  PresentationRule,
  PresentationSurface,
  PresentationTargetKey,
  PresentationText,
  TemplateVariableName,
  ToolPresentationIconKey,
} from "./presentationFields.ts";

/** The one placeholder without a binding: a remote tool's display name. */
export const TOOL_NAME_VARIABLE = "工具名称";

/**
 * Matches innermost braces only. In "{a{file}" it finds "{file}" and leaves "{a" over, which is
 * how an unbalanced brace shows.
 */
const PLACEHOLDER = /\{([^{}]*)\}/g;

const entryWithoutRules = strictRecord({
  targetKey: PresentationTargetKey,
  surface: PresentationSurface,
  displayName: PresentationText.optional(),
  iconKey: ToolPresentationIconKey.optional(),
  copy: PresentationCopy.optional(),
  bindings: z.record(TemplateVariableName, PresentationBinding).optional(),
});
const entryWithRules = entryWithoutRules.extend({ rules: z.array(PresentationRule).min(1).max(100).optional() });
type Entry = z.infer<typeof entryWithRules>;

/** How the calls of one tool are shown on one surface. */
export const ToolPresentationEntry = withRules(entryWithRules, entryIsConsistent);
export type ToolPresentationEntry = z.infer<typeof ToolPresentationEntry>;

/** Snapshots of version 1 know no conditional copy. */
export const ToolPresentationEntryV1 = withRules(entryWithoutRules, entryIsConsistent);
export type ToolPresentationEntryV1 = z.infer<typeof ToolPresentationEntryV1>;

/**
 * Has to stay a function declaration: the schemas above refer to it while the module loads, before
 * a const down here would have a value.
 */
function entryIsConsistent(entry: Entry, report: ReportIssue): void {
  const { targetKey, displayName, iconKey, copy, bindings = {}, rules = [] } = entry;
  if (!displayName && !iconKey && !copy && rules.length === 0)
    report([], "An entry must configure displayName, iconKey, or copy");
  if (displayName && !isRemoteTargetKey(targetKey))
    report(["displayName"], "displayName is only supported for remote Tool targets");

  // Collecting the names also reports the faults of each template. A name counts as used even when
  // no binding exists for it.
  const used = new Set(
    templatesOf(entry).flatMap(({ path, template }) =>
      checkTemplate(entry, template, (message) => report(path, message)),
    ),
  );
  // As JSON, the segments 0 and "0" stay different, and no character within a segment can make two
  // conditions look alike.
  for (const index of repeatedIndexes(rules, ({ when }) => JSON.stringify([when.path, when.equals]))) {
    report(["rules", index, "when"], "Duplicate condition");
  }
  // A malformed template yields no names, so a binding that only it mentions is reported here as
  // well.
  for (const name of Object.keys(bindings)) {
    if (name === TOOL_NAME_VARIABLE) report(["bindings", name], `{${name}} is a reserved system variable`);
    else if (!used.has(name)) report(["bindings", name], "A binding must be used by configured copy");
  }
}

function templatesOf({ copy = {}, rules = [] }: Entry) {
  // Each copy keeps its place in the entry, so an issue points at, say, rules.0.copy.failed.
  const copies = [
    { at: ["copy"], copy },
    ...rules.map((rule, index) => ({ at: ["rules", index, "copy"], copy: rule.copy })),
  ];
  return copies.flatMap(({ at, copy }) =>
    Object.entries(copy).flatMap(([state, template]) => (template ? { path: [...at, state], template } : [])),
  );
}

/** Returns the variables that the template uses; none when it is malformed. */
function checkTemplate(
  { targetKey, bindings = {} }: Entry,
  template: string,
  fail: (message: string) => void,
): string[] {
  const names = Array.from(template.matchAll(PLACEHOLDER), ([, name = ""]) => name.trim());
  // Any brace left once the placeholders are taken out has no partner.
  if (/[{}]/.test(template.replace(PLACEHOLDER, "")) || names.some((name) => !check(TemplateVariableName, name).ok)) {
    fail("Template contains an invalid placeholder");
    return [];
  }
  // Only own keys count as bindings, or "{toString}" would pass by way of what every object
  // inherits.
  for (const name of names) {
    if (name === TOOL_NAME_VARIABLE) {
      if (!isRemoteTargetKey(targetKey)) fail(`{${name}} is only supported for remote Tool targets`);
    } else if (!Object.hasOwn(bindings, name)) fail(`No binding exists for ${name}`);
  }
  return names;
}
