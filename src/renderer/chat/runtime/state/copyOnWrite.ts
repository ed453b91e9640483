// Each of these gives back the very collection it got when there is nothing to change.

export function withEntry<Value>(
  map: ReadonlyMap<string, Value>,
  key: string,
  value: Value,
): ReadonlyMap<string, Value> {
  return map.get(key) === value ? map : new Map(map).set(key, value);
}

export function withoutEntry<Value>(map: ReadonlyMap<string, Value>, key: string): ReadonlyMap<string, Value> {
  return map.has(key) ? new Map([...map].filter(([held]) => held !== key)) : map;
}

export function withId(ids: ReadonlySet<string>, id: string | null | undefined): ReadonlySet<string> {
  return !id || ids.has(id) ? ids : new Set(ids).add(id);
}

export function withoutId(ids: ReadonlySet<string>, id: string | undefined): ReadonlySet<string> {
  return id && ids.has(id) ? new Set([...ids].filter((held) => held !== id)) : ids;
}
