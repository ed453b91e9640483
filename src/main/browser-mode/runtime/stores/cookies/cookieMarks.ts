import { createHash } from "node:crypto";
import { type Cookie, hostOfCookie } from "../../launcher/cookies/cookieDomain.ts";

/** The same for cookies of the same values, however long they last. */
export function markOfValues(cookies: readonly Cookie[]): string {
  // The service keeps no cookie without a value.
  const values = cookies.flatMap((cookie) => (cookie.value ? JSON.stringify([...placeOf(cookie), cookie.value]) : []));
  return markOf(values.sort());
}

export function markOfPlace(cookie: Cookie): string {
  return markOf(placeOf(cookie));
}

function placeOf(cookie: Cookie): unknown[] {
  return [cookie.name, hostOfCookie(cookie), cookie.path ?? "/"];
}

function markOf(secret: unknown): string {
  return createHash("sha256").update(JSON.stringify(secret)).digest("base64url");
}
