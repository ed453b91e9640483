import type { StoredCookies } from "../../../network/management/storeCookies.ts";
import type { Cookie } from "../../launcher/cookies/cookieDomain.ts";
import type { CookieSnapshot } from "./CookieSnapshot.ts";

/** What the service should have, given what it has. Nothing when its own are the newer ones. */
export function settleCookies(stored: StoredCookies | null, snapshot: CookieSnapshot): Cookie[] | undefined {
  const { cookies, takenAt, basedOn, isPartial } = snapshot;
  if (!stored) return cookies;
  // Somebody else's browser has been closed since.
  const isOutdated = stored.updatedAt !== basedOn && Date.parse(stored.updatedAt ?? "") > takenAt;
  if (isOutdated) return undefined;
  const storedCookies = stored.cookies.map((cookie): Cookie => ({ ...cookie }));
  return isPartial ? completeCookies(cookies, storedCookies, takenAt) : cookies;
}

/** Adds the stored cookies that the browser never had. */
function completeCookies(cookies: Cookie[], stored: Cookie[], takenAt: number): Cookie[] {
  const missing = without(stored, cookies).filter(
    ({ expires }) => !(Number(expires) > 0 && Number(expires) * 1000 < takenAt),
  );
  // Sites hide what signs a person in from their scripts. A browser without that is a visitor's, and with a visitor's
  // session id the sign-in would be worth nothing.
  const isVisitor = missing.some(({ httpOnly }) => httpOnly);
  return isVisitor ? [...stored, ...without(cookies, stored)] : [...missing, ...cookies];
}

function without(cookies: Cookie[], others: Cookie[]): Cookie[] {
  const places = new Set(others.map(placeOf));
  return cookies.filter((cookie) => !places.has(placeOf(cookie)));
}

function placeOf({ name, domain, path = "/", url }: Cookie): string {
  return JSON.stringify([name, domain ?? new URL(String(url)).hostname, path]);
}
