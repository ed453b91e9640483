/** Ends a `switch` over a union: a case that is added later doesn't compile until it is handled. */
export function assertNever(value: never): never {
  throw new Error(`Unhandled case: ${JSON.stringify(value)}`);
}
