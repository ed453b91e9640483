/** Undefined for a text that is no JSON: whoever asks checks the value, and that passes no check. */
export function parsed(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    return undefined;
  }
}
