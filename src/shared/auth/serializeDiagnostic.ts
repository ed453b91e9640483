/** A failure and its circumstances as JSON in which nothing is lost and nothing loops. */
export function serializeDiagnostic(error: unknown, diagnostic: unknown): string {
  const firstMetAt = new Map<object, string>();
  return JSON.stringify({
    diagnostic: toPlainValue(diagnostic, "$.diagnostic", firstMetAt),
    error: toPlainValue(error, "$.error", firstMetAt),
  });
}

export function toPlainValue(value: unknown, path: string, firstMetAt = new Map<object, string>()): unknown {
  if (value === undefined) return { $type: "undefined" };
  if (typeof value === "bigint" || typeof value === "symbol" || typeof value === "function") return String(value);
  if (typeof value !== "object" || value === null) return value;
  if (firstMetAt.has(value)) return { $ref: firstMetAt.get(value) };
  firstMetAt.set(value, path);

  if (Array.isArray(value)) return value.map((item, index) => toPlainValue(item, `${path}[${index}]`, firstMetAt));
  if (value instanceof Date) return value.toJSON();
  const keys = new Set([...(value instanceof Error ? ["name", "message", "stack"] : []), ...Reflect.ownKeys(value)]);
  const fields = [...keys].map((key) => {
    const name = String(key);
    try {
      return [name, toPlainValue(Reflect.get(value, key), `${path}.${name}`, firstMetAt)];
    } catch (error) {
      return [name, { $propertyReadError: String(error) }];
    }
  });
  return Object.fromEntries(fields);
}
