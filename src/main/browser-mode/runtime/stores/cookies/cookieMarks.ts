import { createHash } from "node:crypto";
import { type Cookie, hostOfCookie } from "../../launcher/cookies/cookieDomain.ts";
import type { CookieMark } from "./UnsentCookies.ts";

/** The service keeps no cookie without a value. */
export function marksOf(cookies: readonly Cookie[]): CookieMark[] {
  return cookies.flatMap((cookie) => {
    const { value, expires } = cookie;
    if (!value) return [];
    const lasting = typeof expires === "number" && expires > 0 && { expires };
    return { place: markOfPlace(cookie), value: markOf(value), ...lasting };
  });
}

export function markOfPlace(cookie: Cookie): string {
  return markOf([cookie.name, hostOfCookie(cookie), cookie.path ?? "/"]);
}

/** Those that are in none of the others, however long they last. What has expired is nobody's change. */
export function marksMissingIn(others: readonly CookieMark[], marks: readonly CookieMark[], now: number): CookieMark[] {
  const known = new Set(others.map(({ place, value }) => place + value));
  return marks.filter(({ place, value, expires = Infinity }) => expires * 1000 > now && !known.has(place + value));
}

export function areSame(some: readonly CookieMark[], others: readonly CookieMark[], now: number): boolean {
  return marksMissingIn(some, others, now).length + marksMissingIn(others, some, now).length === 0;
}

function markOf(secret: unknown): string {
  return createHash("sha256").update(JSON.stringify(secret)).digest("base64url");
}
