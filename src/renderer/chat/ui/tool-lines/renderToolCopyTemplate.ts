/*
 * Turns a sentence with {name} placeholders into text, using a tool call's arguments. Each name is
 * looked up in the bindings, whose path leads to a value in the arguments and whose formatter, if
 * there is one, makes it text.
 */
import {
  isPlainObject,
  type PresentationBinding,
  type PresentationPath,
  TOOL_NAME_VARIABLE,
  type ToolPresentationEntry,
} from "@korvane/protocol";
import { asList } from "#shared/looseRecords.ts";
import type { ToolArguments } from "../../runtime/tools/toolArguments.ts";
import { formatTargetExpressions } from "./arguments/adsSummarizers.ts";
import { basenameOf, hostAndPathOf, LIST_SEPARATOR, presentTexts } from "./arguments/summarizers.ts";
import { formatScalar } from "./arguments/summarizeToolArguments.ts";

type Formatter = NonNullable<PresentationBinding["formatter"]>;

const FORMATTERS: Record<Formatter, (value: unknown) => string> = {
  urlHostPath: hostAndPathOf,
  basename: basenameOf,
  join: (value) => presentTexts(asList(value)).join(LIST_SEPARATOR),
  amazonAdsTargetExpression: formatTargetExpressions,
};

/** Fills every placeholder of a sentence that the agent supplied; one without a value stays empty. */
export function renderToolCopyTemplate(
  template: string,
  args: ToolArguments,
  displayName: string,
  bindings: ToolPresentationEntry["bindings"] = {},
): string {
  // The replacement is a function, so "$&" in a value is inserted as it is. Replaced text isn't
  // scanned again, so braces in a value stay.
  return template.replace(/\{([^{}]+)\}/g, (_, inner: string) => {
    const name = inner.trim();
    if (name === TOOL_NAME_VARIABLE) return displayName;
    // The own-key check keeps a name such as "constructor" from finding something on the
    // prototype.
    const binding = Object.hasOwn(bindings, name) ? bindings[name] : undefined;
    return binding ? applyBindingFormatter(readArgumentPath(args, binding.path), binding.formatter) : "";
  });
}

export function readArgumentPath(args: unknown, path: PresentationPath): unknown {
  // An empty path gives the arguments themselves. A missing key gives undefined instead of
  // throwing.
  return path.reduce((value, segment) => {
    if (typeof segment === "number") return asList(value)[segment];
    return isPlainObject(value) && Object.hasOwn(value, segment) ? value[segment] : undefined;
  }, args);
}

export function applyBindingFormatter(value: unknown, formatter?: Formatter): string {
  return formatter ? FORMATTERS[formatter](value) : formatBindingScalar(value);
}

export function formatBindingScalar(value: unknown): string {
  return formatScalar(value, 4000);
}
