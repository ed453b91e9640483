const REDACTED = "[redacted]";
const BEFORE_AN_ID = ["shops", "envs", "environments", "runtime-sessions", "passkeys"];

export function redactPath(pathname: string): string {
  const segments = pathname.split("/");
  return segments
    .map((segment, index) => (BEFORE_AN_ID.includes(segments[index - 1] ?? "") ? ":id" : segment))
    .join("/");
}

export function redactQuery(query: URLSearchParams): string {
  const parameters = [...query].map(([key, value]) => [
    /^[A-Za-z][\w-]{0,63}$/.test(key) ? key : REDACTED,
    isHarmless(key, value) ? value : REDACTED,
  ]);
  return parameters.length > 0 ? `?${parameters.map((pair) => pair.map(encodeURIComponent).join("=")).join("&")}` : "";
}

export function redactRequestHeaders(headers: Record<string, string>): Record<string, string> {
  return redactHeaders(headers, ["content-type", "x-app-code"], ["authorization", "x-korvane-company-id"]);
}

export function redactResponseHeaders(headers: Record<string, string>): Record<string, string> {
  return redactHeaders(headers, ["content-type", "content-length", "retry-after"], ["set-cookie"]);
}

function isHarmless(key: string, value: string): boolean {
  if (/^assignedToMe$/i.test(key)) return /^(true|false)$/i.test(value);
  return /^(page|limit|offset)$/i.test(key) && /^\d{1,8}$/.test(value);
}

/** Headers on neither list are left out. */
function redactHeaders(headers: Record<string, string>, shown: string[], masked: string[]): Record<string, string> {
  return Object.fromEntries(
    Object.entries(headers).flatMap(([name, value]) => {
      if (masked.includes(name.toLowerCase())) return [[name, REDACTED]];
      return shown.includes(name.toLowerCase()) ? [[name, value]] : [];
    }),
  );
}
