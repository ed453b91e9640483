import { type Check, check } from "../checkKit.ts";

/** The issues of a check as "path: message" lines; none when it passes. */
export function issuesOf(record: Check, given: unknown): string[] {
  const result = check(record, given);
  return result.ok ? [] : result.issues.map(({ path, message }) => `${path.join(".")}: ${message}`);
}

/** Where a check fails, for issues whose wording is the checking library's. */
export const failingPathsOf = (record: Check, given: unknown) =>
  issuesOf(record, given).map((issue) => issue.slice(0, issue.indexOf(": ")));
