import { firstNumber } from "#shared/looseRecords.ts";

const ASSUMED_LIFETIME_MS = 50 * 60_000;

/** As ISO 8601. It only schedules the token's renewal, so the token's signature isn't checked. */
export function resolveProxyTokenExpiry(token: string, explicitExpiry: string | undefined, now: number): string {
  const told = [new Date(explicitExpiry ?? ""), new Date(expiryClaimOf(token) * 1000)];
  return (told.find((date) => !Number.isNaN(date.getTime())) ?? new Date(now + ASSUMED_LIFETIME_MS)).toISOString();
}

/** In seconds; not a number for a token that has none. */
function expiryClaimOf(token: string): number {
  try {
    const [, claims = ""] = token.split(".");
    return firstNumber(JSON.parse(Buffer.from(claims, "base64url").toString()), "exp") ?? Number.NaN;
  } catch {
    return Number.NaN;
  }
}
