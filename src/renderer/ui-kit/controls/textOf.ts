export type TextValue = string | number | readonly string[] | null;

/** What a text control shows for a value: a list joined with commas, nothing as the empty text. */
export function textOf(value: TextValue | undefined): string {
  return String(value ?? "");
}
