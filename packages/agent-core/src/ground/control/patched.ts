import { isUndefined, omitBy } from "es-toolkit";

/** A page may send a field as undefined, and that must not clear it. */
export function patched<Whole extends object>(whole: Whole, patch: Partial<NoInfer<Whole>> = {}): Whole {
  return { ...whole, ...omitBy(patch, isUndefined) };
}
