const DEEPEST = 64;

/** For what a server sends. A value nested thousands deep could be stored, but its chat never sent to a window again. */
export function fitsIn(characters: number, value: unknown): boolean {
  return isShallow(value, DEEPEST) && JSON.stringify(value ?? null).length <= characters;
}

function isShallow(value: unknown, levels: number): boolean {
  if (typeof value !== "object" || value === null) return true;
  return levels > 0 && Object.values(value).every((inner) => isShallow(inner, levels - 1));
}
